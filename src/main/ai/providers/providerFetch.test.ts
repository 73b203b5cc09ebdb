/*
 * Runs `providerFetch` against small servers on this machine, to see what it makes of redirects,
 * refusals sent as successes, and bare error statuses. The system picks each port, so a server
 * must be listening before its address can be built.
 */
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
    // A 307 would have the same method repeated at the new address. Nothing needs to answer there,
    // since the redirect is turned into an error instead.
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

test('a refusal that is sent as a success is still one', async (t) => {
  // One is handed out per request, in this order. The filled `error` turns 200 into 400; `null` is
  // falsy and leaves the success alone.
  const answers = [{ error: 'No model is loaded' }, { error: null, choices: [] }]
  const server = createServer((_request, response) => {
    response.setHeader('Content-Type', 'application/json; charset=utf-8')
    response.end(JSON.stringify(answers.shift()))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  t.after(() => server.close())
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`
  const refused = await providerFetch(address)
  assert.deepEqual([refused.status, await refused.json()], [400, { error: 'No model is loaded' }])
  assert.equal((await providerFetch(address)).status, 200)
})

test('a refusal without words keeps the name of its status', async (t) => {
  // Node adds the reason phrase for 404 itself. The response is rebuilt on its way, so the phrase
  // lasts only if `statusText` is copied.
  const server = createServer((_request, response) => response.writeHead(404).end())
  await once(server.listen(0, '127.0.0.1'), 'listening')
  t.after(() => server.close())
  const { port } = server.address() as AddressInfo
  assert.equal((await providerFetch(`http://127.0.0.1:${port}/v1`)).statusText, 'Not Found')
})
