/*
 * Plays scripted event streams from a real HTTP server on this computer and checks what
 * `openGenerateStream` makes of their ends. Each row of the table becomes a test: the server
 * writes its pieces in order, and the client reads until its generator returns or throws. The
 * server must be listening before its address is set, since the port is known only then.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import { openGenerateStream } from '../stream.ts'
import { setAiBaseUrl } from './keys.ts'

const request = { model: 'm', system: 'Be brief.', user: 'Hello', maxTokens: 50 }
const event = (piece: unknown) => `data: ${JSON.stringify(piece)}\n\n`
/**
 * `JSON.stringify` drops an undefined `finish_reason`, so such a piece carries no sign of an end.
 */
const words = (content: string, finish_reason?: string | null) =>
  event({ choices: [{ index: 0, delta: { content }, finish_reason }] })
const usage = { prompt_tokens: 7, completion_tokens: 2 }
const DONE = 'data: [DONE]\n\n'
/** For longer than a line may be silent behind the end. */
const THINKS = 2100
const BROKEN_OFF = /broke off before the answer was complete/

// In the second member, a string is written as it stands, a number is a pause in milliseconds, and
// null leaves the response open. The third is the whole answer, or a pattern for the error's
// message.
for (const [what, sent, expected] of [
  ['no reason, then its last word', [words('Good '), words('day'), DONE], 'Good day'],
  ['counts before its last word', [words('Good day'), event({ usage }), DONE], 'Good day'],
  ['counts without choices', [words('Good day', 'stop'), event({ usage })], 'Good day'],
  ['no choices', [words('Good day', 'stop'), event({ choices: null, usage }), DONE], 'Good day'],
  ['an error behind the end', [words('Good day', 'stop'), event({ error: 'Late' })], 'Good day'],
  ['no JSON behind the end', [words('Good day', 'stop'), 'data: bye\n\n'], 'Good day'],
  ['an end at every piece', [words('Good ', 'stop'), words('day', 'stop')], 'Good day'],
  [
    'Windows line ends',
    [words('Good day').replaceAll('\n', '\r\n'), 'data:[DONE]\r\n'],
    'Good day',
  ],
  ['a line that stays open', [words('Good day'), DONE, null], 'Good day'],
  ['such a line, without a last word', [words('Good day', 'stop'), null], 'Good day'],
  [
    'an end at every piece, and thinks behind the first, empty one',
    [words('', 'stop'), THINKS, words('Good ', 'stop'), words('day', 'stop')],
    'Good day',
  ],
  [
    'an end before it thinks, and no more',
    [words('', 'stop'), words('\n', 'stop'), DONE],
    /returned an empty response/,
  ],
  ['nothing', [words('Good ')], BROKEN_OFF],
  ['an error', [words('Good '), event({ error: { message: 'No memory' } }), DONE], /No memory/],
  ['an error of its own form', [words('Good '), event({ detail: 'No memory' }), DONE], /No memory/],
] as [string, (string | number | null)[], string | RegExp][]) {
  test(`an own server ends its stream with ${what}`, async (t) => {
    openTestLibrary(t)
    const server = createServer(async (_request, response) => {
      response.writeHead(200, { 'Content-Type': 'text/event-stream' })
      for (const piece of sent) {
        // This pause outlasts the 2000 ms of silence allowed behind an end. If the empty first
        // piece with `stop` counted as the end, the answer would be over 100 ms before `Good `
        // arrives.
        if (typeof piece === 'number') await wait(piece)
        else if (piece !== null) response.write(piece)
      }
      if (!sent.includes(null)) response.end()
    })
    await once(server.listen(0, '127.0.0.1'), 'listening')
    t.after(() => {
      server.close()
      // `close` alone leaves a response that null kept open, and its connection, as they are.
      server.closeAllConnections()
    })
    setAiBaseUrl(`http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`)

    const answer = async () => {
      const stream = openGenerateStream({ ...request, provider: 'openai-compatible' }).run()
      for (;;) {
        const { done, value } = await stream.next()
        if (done) return value
      }
    }
    if (typeof expected !== 'string') return assert.rejects(answer, { message: expected })
    const { text, end, usage: counted } = await answer()
    assert.deepEqual([text, end], [expected, 'whole'])
    // The counts must arrive even from behind the end, as in the row whose `choices` is null.
    if (sent.join('').includes('prompt_tokens')) assert.equal(counted.inputTokens, 7)
  })
}
