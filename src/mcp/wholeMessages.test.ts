import assert from 'node:assert/strict'
import { test } from 'node:test'
import { wholeMessages } from './wholeMessages.ts'

const long = (fields: object) => JSON.stringify({ ...fields, params: { text: 'x'.repeat(99) } })
for (const [what, message, id] of [
  ['at its beginning', long({ jsonrpc: '2.0', id: 7, method: 'tools/call' }), 7],
  ['at its end', `${long({}).slice(0, -1)},"jsonrpc":"2.0","id":"a"}`, 'a'],
  ['not to be told from a text', `${long({}).slice(0, -2)},"end":"\\"id\\":5}"}}`, null],
] as const) {
  for (const size of [1, 7, 1000]) {
    test(`a message that is too long is answered, with its id ${what}, in pieces of ${size}`, async () => {
      const answers: string[] = []
      const whole = Buffer.from(`{"id":1}\n${message}\n{"id":2}\n`)
      async function* pieces() {
        for (let at = 0; at < whole.length; at += size) yield whole.subarray(at, at + size)
      }
      const read = wholeMessages(pieces(), (answer) => answers.push(answer), 50)
      const lines = await Array.fromAsync(read, String)
      assert.deepEqual(lines, ['{"id":1}\n', '{"id":2}\n'])
      assert.deepEqual(
        answers.map((answer) => JSON.parse(answer).id),
        [id],
      )
    })
  }
}
