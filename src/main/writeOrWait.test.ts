import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer, get, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { test } from 'node:test'
import { writeOrWait } from './writeOrWait.ts'

test('a long answer waits for its reader and ends when the reader goes', async (t) => {
  const piece = 'x'.repeat(100_000)
  let mostWaiting = 0
  const ended = Promise.withResolvers<unknown>()
  const server = createServer(async (_request, response) => {
    try {
      for (;;) {
        await writeOrWait(response, piece)
        mostWaiting = Math.max(mostWaiting, response.writableLength)
      }
    } catch (error) {
      ended.resolve(error)
    }
  }).listen(0, '127.0.0.1')
  t.after(() => server.close())
  await once(server, 'listening')

  const asked = get({ port: (server.address() as AddressInfo).port, agent: false })
  const [response] = (await once(asked, 'response')) as [IncomingMessage]
  let received = 0
  for await (const bytes of response) {
    received += bytes.length
    if (received > 20_000_000) break // leaving the loop closes the connection
  }
  assert.match(String(await ended.promise), /The reader went away\./)
  assert.ok(mostWaiting < 2 * piece.length, `${mostWaiting} characters waited`)
})
