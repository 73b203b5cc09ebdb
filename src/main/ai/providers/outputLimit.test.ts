import assert from 'node:assert/strict'
import { test } from 'node:test'
import { outputLimitIn, withinOutputLimit } from './outputLimit.ts'

for (const [refusal, limit] of [
  ['Invalid max_tokens value, the valid range of max_tokens is [1, 8192]', 8192],
  [
    'max_tokens is too large: 16000. This model supports at most 4096 completion tokens, whereas you provided 16000.',
    4096,
  ],
  [
    'max_tokens: 64000 > 32000, which is the maximum allowed number of output tokens for a-model-20260101',
    32000,
  ],
  ['`max_tokens` must be less than or equal to `8192`, the maximum value for this model', 8192],
  [
    "'max_tokens' is too large: 16000. This model's maximum context length is 4096 tokens and your request has 1000 input tokens (16000 > 4096 - 1000).",
    null,
  ],
  ["Unsupported parameter: 'max_tokens'. Use 'max_completion_tokens' instead. (code 400)", null],
  ['You can send at most 1000 requests a day.', null],
] as const) {
  test(`how much a model may write: ${refusal}`, () => assert.equal(outputLimitIn(refusal), limit))
}

test('a model that writes less at once is asked for that much, and from then on at once', async () => {
  const asked: unknown[] = []
  const send = (model: string) =>
    withinOutputLimit(
      'http://server/v1',
      JSON.stringify({ model, max_tokens: 16000 }),
      async (body) => {
        asked.push(JSON.parse(String(body)).max_tokens)
        if (asked.at(-1) !== 16000 || model === 'large') return new Response('OK')
        return new Response('the valid range of max_tokens is [1, 8192]', { status: 400 })
      },
    )
  for (const model of ['small', 'small', 'large']) {
    assert.equal(await (await send(model)).text(), 'OK')
  }
  assert.deepEqual(asked, [16000, 8192, 8192, 16000])
})
