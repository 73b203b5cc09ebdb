import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { test } from 'node:test'
import { providerFetch } from './providerFetch.ts'

test('a key never follows a redirect', async (t) => {
  const asked: string[] = []
  const server = createServer((request, response) => {
    asked.push(request.url!)
    response.writeHead(307, { Location: 'http://127.0.0.1:1/elsewhere' }).end()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  t.after(() => server.close())
  const { port } = server.address() as AddressInfo
  const headers = { 'x-api-key': 'secret' }
  const answer = await providerFetch(`http://127.0.0.1:${port}/v1`, { method: 'POST', headers })
  assert.equal(answer.status, 307)
  assert.match((await answer.json()).error, /sent the request on to 127\.0\.0\.1:1\./)
  assert.deepEqual(asked, ['/v1'])
})
