/*
 * Checks how refusals about the output limit are read, and how the retries built on that reading
 * behave. The table hands sample refusals straight to `wishIn`; the last test runs
 * `withinOutputLimit` against a fake server that records what it is asked. What is learned stays
 * in a map of the module, so the sends there build on one another.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { wishIn, withinOutputLimit } from './outputLimit.ts'

const OTHER_NAME =
  "Unsupported parameter: 'max_tokens' is not supported with this model. Use 'max_completion_tokens' instead."
const LESS = 'Invalid max_tokens value, the valid range of max_tokens is [1, 8192]'

// The last two must yield nothing. The one about context length contains `16000 > 4096`, which the
// limit pattern alone would read as 4096, so `wishIn` has to rule it out as an overlong request
// first. The other never names the field.
for (const [refusal, wish] of [
  [OTHER_NAME, { field: 'max_completion_tokens' }],
  [LESS, { most: 8192 }],
  [
    'max_tokens is too large: 16000. This model supports at most 4096 completion tokens, whereas you provided 16000.',
    { most: 4096 },
  ],
  [
    'max_tokens: 64000 > 32000, which is the maximum allowed number of output tokens for a-model-20260101',
    { most: 32000 },
  ],
  [
    '`max_tokens` must be less than or equal to `8192`, the maximum value for this model',
    { most: 8192 },
  ],
  [
    "'max_tokens' is too large: 16000. This model's maximum context length is 4096 tokens and your request has 1000 input tokens (16000 > 4096 - 1000).",
    {},
  ],
  ['You can send at most 1000 requests a day.', {}],
] as const) {
  test(`how a server wants to be asked: ${refusal}`, () => assert.deepEqual(wishIn(refusal), wish))
}

test('a server is asked as it wants to be, and from then on at once', async () => {
  const asked: string[] = []
  async function send(model: string, tokens: number) {
    const body = JSON.stringify({ model, max_tokens: tokens })
    const answer = await withinOutputLimit('http://server/v1', body, async (body) => {
      const { model: _, ...sent } = JSON.parse(String(body))
      asked.push(JSON.stringify(sent))
      if (model === 'usual') return new Response('OK')
      if (sent.max_tokens) return new Response(OTHER_NAME, { status: 400 })
      const isLess = sent.max_completion_tokens <= 8192
      return isLess ? new Response('OK') : new Response(LESS, { status: 400 })
    })
    assert.equal(await answer.text(), 'OK')
  }
  await send('other', 256)
  // The new name is already known, so 16000 goes out under it, is refused, and is cut to the 8192
  // in the refusal.
  await send('other', 16000)
  await send('other', 16000)
  // Wishes are kept by address and model, so this body goes out unchanged.
  await send('usual', 16000)
  assert.deepEqual(asked, [
    '{"max_tokens":256}',
    '{"max_completion_tokens":256}',
    '{"max_completion_tokens":16000}',
    '{"max_completion_tokens":8192}',
    '{"max_completion_tokens":8192}',
    '{"max_tokens":16000}',
  ])
})
