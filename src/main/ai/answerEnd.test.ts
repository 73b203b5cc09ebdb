/*
 * Checks what a person gets to read when a model's answer is cut short, filtered or refused, and
 * how much room a request asks for. The first loop plays a scripted answer on a test server and
 * requests it once as a rewrite and once as a chat, because the same end can read differently in
 * the two. The next table passes reasons straight to `answerEnd`, without a server. The last test
 * looks at the request body that the server received, not at the answer.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ModelAnswer } from '../../../tests/support/modelServer.ts'
import { AI_PROVIDERS, KEYED_AI_PROVIDER_IDS } from '../../shared/ai/providers.ts'
import { answerEnd } from './answerEnd.ts'
import type { StreamRequest } from './requests.ts'
import { openGenerateStream } from './stream.ts'
import { openTestProviders } from './testProviders.ts'

const rewrite = { model: 'a-model', system: 'Be brief.', user: 'Hello', maxTokens: 50 }
/**
 * The chat must lack the `user` key altogether: `checkAnswer` tells a rewrite by `'user' in
 * request`, which would still hold for a key set to undefined.
 */
const { user: _, ...rest } = rewrite
const chat = { ...rest, messages: [{ role: 'user' as const, content: 'Hello' }] }

/** The text, or why there is none. */
async function outcomeOf(request: StreamRequest): Promise<string> {
  const answer = openGenerateStream(request).run()
  try {
    for (;;) {
      // The deltas are dropped. Only the generator's return value has the whole text, including a
      // note that was added to a chat's reply.
      const { done, value } = await answer.next()
      if (done) return value.text
    }
  } catch (error) {
    return (error as Error).message
  }
}

for (const provider of KEYED_AI_PROVIDER_IDS) {
  const { label } = AI_PROVIDERS[provider]
  const change = 'Change what it may object to, or choose another model.'
  const declined = `${label} declined to answer this text. ${change}`
  // Providers that aren't listed here fall back to the sentence that quotes the refusal.
  const refusal = {
    anthropic: 'I won’t.', // it says so only by the reason
    google: declined,
  }
  // Each row has the expected outcome of the rewrite, then of the chat. A string must equal the
  // whole outcome, a pattern need only match. A rewrite cut off after "Part" still gives "Part",
  // as it doesn't set `rejectCutOff`.
  for (const [what, answer, inRewrite, inChat] of [
    [
      'no room for a first word',
      { says: [], finish: 'length' },
      /ran out of room before its first word, perhaps by thinking\. Try a shorter text/,
      /ran out of room before its first word/,
    ],
    ['a filter before the first word', { says: [], finish: 'filter' }, declined, declined],
    [
      'no room for the rest',
      { says: ['Part'], finish: 'length' },
      'Part',
      /^Part\n\nMy reply ran out of room .* Say "continue"/,
    ],
    [
      'a filter within the answer',
      { says: ['Part'], finish: 'filter' },
      'Part',
      `Part\n\nThe filter of ${label} stopped this reply. Ask in other words, or choose another model.`,
    ],
    [
      'a refusal in words',
      { says: ['I won’t.'], finish: 'refusal' },
      refusal[provider as keyof typeof refusal] ??
        `${label} declined this text: “I won’t.” ${change}`,
      provider === 'google' ? declined : /^I won’t\./,
    ],
  ] as [string, ModelAnswer, string | RegExp, string | RegExp][]) {
    test(`${label} ends with ${what}, and the person reads what helps`, async (t) => {
      const server = await openTestProviders(t)
      for (const [request, expected] of [
        [rewrite, inRewrite],
        [chat, inChat],
      ] as const) {
        server.play(answer)
        const outcome = await outcomeOf({ ...request, provider })
        if (typeof expected === 'string') assert.equal(outcome, expected)
        else assert.match(outcome, expected)
      }
    })
  }
}

for (const [reason, end] of [
  ['model_length', 'outOfRoom'],
  ['max_tokens', 'outOfRoom'],
  ['insufficient_system_resource', 'brokenOff'],
  ['error', 'brokenOff'],
  ['abort', 'brokenOff'],
  ['eos_token', 'whole'],
  ['', 'whole'],
] as const) {
  // This provider isn't among `KNOWN_REASONS`, so 'other' leads on to the raw name: "model_length"
  // matches `length`, while "eos_token" matches nothing and counts as whole. With 'openai', every
  // row would give 'brokenOff'.
  test(`an answer of one’s own server that ends with "${reason}": ${end}`, () =>
    assert.equal(answerEnd('openai-compatible', 'other', reason), end))
}

test('models that think get room for it, and in a rewrite little to think about', async (t) => {
  const server = await openTestProviders(t)
  // The patterns depend on the order of keys in the JSON: an effort is looked for, or ruled out,
  // only after the number of tokens. Models that think get 32,000 on top of the 50 asked for.
  for (const [provider, model, asked] of [
    ['anthropic', 'claude-sonnet-5', /"max_tokens":32050.*"effort":"low"/],
    ['google', 'gemini-3.8-flash', /"maxOutputTokens":32050.*"thinkingLevel":"low"/],
    ['xai', 'grok-4.3', /"max_tokens":32050.*"reasoning_effort":"low"/],
    ['openai', 'o3', /"max_output_tokens":32050.*"effort":"low"/],
    ['openai', 'gpt-5.4-mini', /"max_output_tokens":32050(?!.*effort)/],
    ['openai', 'gpt-4.1', /"max_output_tokens":50(?!.*effort)/],
    ['anthropic', 'claude-haiku-4-5', /"max_tokens":50(?!.*(?:thinking|effort))/],
    ['google', 'gemini-2.0-flash', /"maxOutputTokens":50(?!.*thinking)/],
    ['openai-compatible', 'gpt-5', /"max_tokens":50(?!.*effort)/],
  ] as const) {
    await outcomeOf({ ...rewrite, provider, model, littleThinking: true })
    assert.match(JSON.stringify(server.requests.at(-1)?.body), asked, model)
  }
  // Without `littleThinking`, the same model gets the extra room but no effort.
  await outcomeOf({ ...chat, provider: 'anthropic', model: 'claude-sonnet-5' })
  assert.match(JSON.stringify(server.requests.at(-1)?.body), /"max_tokens":32050(?!.*effort)/)
})
