// Needs a process of its own: the proxy is a setting of the whole one.

import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { test } from 'node:test'
import { appFetch, loopbackFetch } from './http.ts'

test('requests go by the proxy, but never those to this computer', async (t) => {
  const server = createServer((request, response) => response.end(request.url))
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  t.after(() => {
    server.close()
    server.closeAllConnections()
  })
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  process.env.http_proxy = address

  const ask = async (fetched: Promise<Response>) => (await fetched).text()
  assert.equal(await ask(appFetch('http://models.example/v1')), 'http://models.example/v1')
  assert.equal(await ask(appFetch(`${address}/v1`)), '/v1')
  assert.equal(await ask(loopbackFetch(`${address}/v1`)), '/v1')
})
