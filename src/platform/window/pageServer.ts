/** Serves the built interface to our own window, on this computer only. It holds nothing secret. */

import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Pages } from './pages.ts'
import {
  DARK,
  FOLLOW_SYSTEM_THEME,
  inTheme,
  LIGHT,
  SYSTEM_THEME_SCRIPT,
  type Theme,
} from './pageTheme.ts'

export interface PageServer {
  /** Without a slash at its end. */
  readonly address: string
  /** The theme in which the pages begin. */
  theme(): Theme
  close(): void
}

/** The empty page that a new window shows first, in the colours of the interface. */
export const START_PAGE = '/start.html'

const ICON_FILE = '/app-icon.svg'

/** Serves the interface on the given port or, for 0, on a free one. */
export async function servePages(pages: Pages, port: number): Promise<PageServer> {
  const served: Pages = new Map([
    ...pages,
    [
      '/.well-known/manifest.webmanifest',
      page('application/manifest+json', JSON.stringify(MANIFEST)),
    ],
    [ICON_FILE, page('image/svg+xml', ICON)],
    [START_PAGE, page(HTML, EMPTY_PAGE)],
    [SYSTEM_THEME_SCRIPT, page('text/javascript; charset=utf-8', FOLLOW_SYSTEM_THEME)],
  ])
  const server = createServer(({ url = '/' }, response) => {
    const path = url.replace(/\?.*/s, '')
    const file = served.get(path)
    if (!file) return response.writeHead(404).end()
    response.writeHead(200, {
      'Content-Type': file.type,
      // The name of a built file changes with its content, so nobody has to ask for it twice.
      'Cache-Control': path.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-cache',
      // An isolated app has this rule of its own; an ordinary window gets it here.
      'Content-Security-Policy': "require-trusted-types-for 'script'",
    })
    const isPage = file.type === HTML
    response.end(isPage ? inTheme(file.content.toString(), pageServer.theme()) : file.content)
  })
  server.listen(port, '127.0.0.1')
  await once(server, 'listening')
  const { port: actualPort } = server.address() as AddressInfo
  const pageServer: PageServer = {
    address: `http://127.0.0.1:${actualPort}`,
    theme: () => 'system',
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
  return pageServer
}

const HTML = 'text/html; charset=utf-8'

function page(type: string, content: string) {
  return { type, content: Buffer.from(content) }
}

const MANIFEST = {
  name: 'Brindlewick',
  short_name: 'Brindlewick',
  version: '1.0.0',
  id: '/',
  start_url: START_PAGE,
  scope: '/',
  display: 'standalone',
  // No colours: they would show before the first page does, whatever the theme.
  icons: [{ src: ICON_FILE, sizes: '256x256', type: 'image/svg+xml', purpose: 'any' }],
  permissions_policy: {
    'cross-origin-isolated': ['self'],
    'controlled-frame': ['self'],
    'clipboard-write': ['self'],
  },
}

const EMPTY_PAGE = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="theme-color" content="${LIGHT}">
<title>Brindlewick</title>
<style>
  html { background: ${LIGHT} }
  html.dark { background: ${DARK} }
</style>
`

const ICON = `<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256" viewBox="0 0 40 40">
  <rect width="40" height="40" rx="9.2" fill="#16211c"/>
  <g transform="translate(8 8)" fill="#f5f7f6">
    <path d="M3 7h5v15H3z"/><path d="M9 11h6.5a5.5 5.5 0 0 1 0 11H9z"/>
    <path fill="#f0a354" d="M3 6V3.5A2.5 2.5 0 0 1 5.5 1H8v2.5A2.5 2.5 0 0 1 5.5 6z"/>
  </g>
</svg>
`
