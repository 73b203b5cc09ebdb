/*
 * Holds `wishesIn` to what it reads from the wording of a refusal, and `asWished` to what it does
 * with that. The table makes one test for each wording. The last test plays a server that refuses
 * one thing after another and notes what it was asked. What `asWished` has learned stays in memory
 * between its calls, so the sends of that test build on each other and their order matters.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { asWished, wishesIn } from './serverWishes.ts'

const OTHER_NAME =
  "Unsupported parameter: 'max_tokens' is not supported with this model. Use 'max_completion_tokens' instead."
const LESS_ROOM = 'Invalid max_tokens value, the valid range of max_tokens is [1, 8192]'
const NO_USAGE =
  '{"detail":[{"type":"extra_forbidden","loc":["body","stream_options"],"msg":"Extra inputs are not permitted"}]}'

// Two refusals must teach nothing. The one about the context length holds numbers too, but
// `tooLongFrom` claims it first: less room for the answer isn't what it asks for. The one about
// requests a day says "at most 1000" without naming a token field.
for (const [refusal, wishes] of [
  [OTHER_NAME, { roomName: 'max_completion_tokens' }],
  [LESS_ROOM, { mostRoom: 8192 }],
  [
    'max_tokens is too large: 16000. This model supports at most 4096 completion tokens, whereas you provided 16000.',
    { mostRoom: 4096 },
  ],
  [
    'max_tokens: 64000 > 32000, which is the maximum allowed number of output tokens for a-model-20260101',
    { mostRoom: 32000 },
  ],
  [
    '`max_tokens` must be less than or equal to `8192`, the maximum value for this model',
    { mostRoom: 8192 },
  ],
  [
    "'max_tokens' is too large: 16000. This model's maximum context length is 4096 tokens and your request has 1000 input tokens (16000 > 4096 - 1000).",
    {},
  ],
  [NO_USAGE, { withoutUsage: true }],
  ['You can send at most 1000 requests a day.', {}],
] as const) {
  test(`how a server wants to be asked: ${refusal}`, () =>
    assert.deepEqual(wishesIn(refusal), wishes))
}

test('a server is asked as it wants to be, and from then on at once', async () => {
  const asked: string[] = []
  async function send(model: string, room: number) {
    const body = JSON.stringify({ model, max_tokens: room, stream_options: {} })
    const answer = await asWished('http://server/v1', body, async (body) => {
      const sent = JSON.parse(String(body))
      // Leaves out the model's name, then puts the room behind the names of the other fields, as
      // in `max_tokens,stream_options256`.
      asked.push(Object.keys(sent).slice(1).join() + Object.values(sent)[1])
      const refuse = (text: string) => new Response(text, { status: 422 })
      if (model === 'usual') return new Response('OK')
      if (sent.stream_options) return refuse(NO_USAGE)
      if (sent.max_tokens) return refuse(OTHER_NAME)
      return sent.max_completion_tokens > 8192 ? refuse(LESS_ROOM) : new Response('OK')
    })
    assert.equal(await answer.text(), 'OK')
  }
  // The first send takes three requests: one refused for `stream_options`, one for the name of the
  // room, one answered. The second starts with both lessons and only learns the limit of 8192,
  // with which the third starts. `usual` has the same address but another model, so it's asked
  // without any of them.
  await send('other', 256)
  await send('other', 16000)
  await send('other', 16000)
  await send('usual', 16000)
  assert.deepEqual(asked, [
    'max_tokens,stream_options256',
    'max_tokens256',
    'max_completion_tokens256',
    'max_completion_tokens16000',
    'max_completion_tokens8192',
    'max_completion_tokens8192',
    'max_tokens,stream_options16000',
  ])
})
