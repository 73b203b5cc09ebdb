/*
 * Sends answers with thoughts in them through the whole request, from a played server to the text
 * that the caller gets. The table cuts tags into pieces at awkward places and compares both what
 * was shown on the way and the final text. The last test takes thoughts without an opening tag,
 * which can be removed only once the answer is whole.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { generate } from '../generate.ts'
import type { GenerateRequest } from '../requests.ts'
import { openGenerateStream } from '../stream.ts'
import { openTestProviders } from '../testProviders.ts'

const request = { model: 'm', system: 'Be brief.', user: 'Improve', maxTokens: 50 }
const own: GenerateRequest = { ...request, provider: 'openai-compatible' }

async function streamed(asked: GenerateRequest) {
  const answer = openGenerateStream(asked).run()
  let shown = ''
  // `for await` would drop the generator's return value, which holds the final text.
  for (;;) {
    const { done, value } = await answer.next()
    if (done) return { shown, text: value.text }
    shown += value
  }
}

// A row without a request of its own uses `own`. In "another tag", `</think>` doesn't end what
// `[THINK]` began.
for (const [what, pieces, expected, asked = own] of [
  ['thoughts before an answer', ['<think>Hm</think>\n\nGood', ' day'], 'Good day'],
  ['in small pieces', ['\n<', 'thi', 'nk>H', 'm</th', 'ink>', '\n', '\nGood'], 'Good'],
  ['in another tag', ['[THI', 'NK]Hm </think>[/THINK]Good'], 'Good'],
  ['several in a row', ['<think>a</think>\n<thi', 'nk>b</think><thought>c</thought> Go'], 'Go'],
  ['an answer that only begins like them', ['<thi', 'ng>', ' a'], '<thing> a'],
  ['a sign that might have begun them', ['<'], '<'],
  ['the tags within an answer', ['Put it in <think>', '</think>.'], 'Put it in <think></think>.'],
  [
    'a text about the tags',
    ['<think>{{plan}}</think> Go'],
    '<think>{{plan}}</think> Go',
    { ...own, user: 'Improve: <think>{{plan}}</think>' },
  ],
  [
    'a provider that keeps thoughts apart',
    ['<think>a</think>b'],
    '<think>a</think>b',
    { ...request, provider: 'openai' },
  ],
] as [string, string[], string, GenerateRequest?][]) {
  test(`what a model thinks isn’t in its answer: ${what}`, async (t) => {
    const server = await openTestProviders(t)
    server.play({ says: pieces })
    assert.deepEqual(await streamed(asked), { shown: expected, text: expected })
  })
}

test('of thoughts that the server has begun itself, the whole answer is free', async (t) => {
  const server = await openTestProviders(t)
  // Nothing marks the first piece as a thought when it comes, so it's shown. That's why only the
  // final text is compared here.
  const says = ['Hm, a day.</thi', 'nk>\n\nGood day']
  // One answer for the stream, one for `generate`.
  server.play({ says }, { says })
  assert.equal((await streamed(own)).text, 'Good day')
  assert.equal((await generate(own)).text, 'Good day')
})
