/** Web sites on this computer, which behave like real ones. */

import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { TestContext } from 'node:test'
import type { Pages } from '../../src/platform/window/pages.ts'

/** By path: a page's HTML, or `null` for one that never ends. */
type Site = Record<string, string | null>

/** Serves the pages until the test ends, beside those of a build; gives the site's address. */
export async function startSite(t: TestContext, site: Site, build?: Pages): Promise<string> {
  const server = createServer((request, response) => {
    const path = request.url ?? '/'
    const file = build?.get(path)
    const html = site[path]
    response.setHeader('Content-Type', file?.type ?? 'text/html; charset=utf-8')
    response.setHeader('X-Frame-Options', 'DENY')
    if (html === null) response.write('<title>Endless</title>')
    else if (html === undefined && !file) response.writeHead(404).end()
    else response.end(html ?? file?.content)
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  t.after(() => {
    server.close()
    server.closeAllConnections()
  })
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}
