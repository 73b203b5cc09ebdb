/*
 * Holds `tooLongFrom` to the words that servers use for a request that is too long. The table
 * gives it messages alone, so the numbers must come from the text. The last test puts them into
 * the fields of the response's body.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { tooLongFrom } from './tooLong.ts'

// A number that isn't told is null: "190000 + 16000 > 200000" gives the room, but no wording that
// introduces what was asked. "64000 > 32000" looks alike and yet gives null, as it never speaks of
// the context or the prompt.
for (const [message, expected] of [
  [
    'request (10413 tokens) exceeds the available context size (8192 tokens), try increasing it',
    { asked: 10413, room: 8192 },
  ],
  [
    "This model's maximum context length is 8192 tokens. However, your messages resulted in 10413 tokens.",
    { asked: 10413, room: 8192 },
  ],
  ['Your input exceeds the context window of this model.', { asked: null, room: null }],
  ['prompt is too long: 210,000 tokens > 200,000 maximum', { asked: 210000, room: 200000 }],
  [
    'input length and `max_tokens` exceed context limit: 190000 + 16000 > 200000',
    { asked: null, room: 200000 },
  ],
  [
    'The input token count (1200000) exceeds the maximum number of tokens allowed (1048576).',
    { asked: 1200000, room: 1048576 },
  ],
  [
    "This model's maximum prompt length is 131072 but the request contains 140000 tokens.",
    { asked: 140000, room: 131072 },
  ],
  [
    "'max_tokens' is too large: 16000. This model's maximum context length is 4096 tokens and your request has 1000 input tokens (16000 > 4096 - 1000).",
    { asked: 1000, room: 4096 },
  ],
  ['max_tokens: 64000 > 32000, which is the maximum allowed number of output tokens', null],
  ['Invalid API key', null],
] as const) {
  test(`too long? ${message}`, () => assert.deepEqual(tooLongFrom({ message }), expected))
}

test('what stands in the refusal’s own fields counts, and a limit for each minute is none', () => {
  // The message is only "x", so the type makes it a refusal for length, and the two counts are
  // taken as they are. With status 429 the same body counts for nothing.
  const error = { type: 'exceed_context_size_error', n_prompt_tokens: 900, n_ctx: 512 }
  const responseBody = JSON.stringify({ error })
  assert.deepEqual(tooLongFrom({ message: 'x', responseBody }), { asked: 900, room: 512 })
  assert.equal(tooLongFrom({ message: 'x', responseBody, statusCode: 429 }), null)
})
