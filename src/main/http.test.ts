// Needs a process of its own: the proxy is a setting of the whole one.

import assert from 'node:assert/strict'
import dns from 'node:dns'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { syncBuiltinESMExports } from 'node:module'
import type { AddressInfo } from 'node:net'
import { after, test } from 'node:test'
import { appFetch, loopbackFetch, outsideFetch } from './http.ts'

/** Answers with the address that it was asked for. */
const proxy = createServer((request, response) => response.end(request.url))
// Port 0 lets the system pick a free one; address() can tell which only after "listening".
proxy.listen(0, '127.0.0.1')
await once(proxy, 'listening')
after(() => {
  proxy.close()
  // Connections kept open for reuse would otherwise hold the server and the process.
  proxy.closeAllConnections()
})
const address = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`
// Set before the first request, since http.ts keeps the proxy it has read for a minute.
process.env.http_proxy = address

const ask = async (fetched: Promise<Response>) => (await fetched).text()

test('requests go by the proxy, but never those to this computer', async () => {
  // A proxy is sent the full address, a server asked directly just the path, so the echo shows
  // which way a request went.
  assert.equal(await ask(appFetch('http://models.example/v1')), 'http://models.example/v1')
  assert.equal(await ask(appFetch(`${address}/v1`)), '/v1')
  assert.equal(await ask(loopbackFetch(`${address}/v1`)), '/v1')
})

test('what a web page names leads outside, also behind a proxy', async (t) => {
  const known: Record<string, string> = {
    'site.example': '93.184.216.34',
    'nas.example': '192.168.0.2',
  }
  type Done = (error: Error | null, found?: unknown[]) => void
  t.mock.method(dns, 'lookup', (host: string, _options: object, done: Done) => {
    if (known[host]) done(null, [{ address: known[host], family: 4 }])
    else done(Object.assign(new Error(), { code: 'ENOTFOUND' }))
  })
  // Carries the mock over to modules that import lookup by name.
  syncBuiltinESMExports()
  // The proxy may know names that this computer doesn't.
  for (const host of ['site.example', 'unknown.example']) {
    // The ENOTFOUND error has a code, so leadsInside answers false and the proxy gets the request.
    assert.equal(await ask(outsideFetch(`http://${host}/icon`)), `http://${host}/icon`)
  }
  await assert.rejects(outsideFetch('http://nas.example/icon'), /nas\.example is local/)
})
