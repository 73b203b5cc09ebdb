/*
 * Runs whole requests against a test server that plays prepared answers, and checks both what
 * comes back and what was sent. One test is made for each provider that works with a key; the
 * others cover refusals that aren't retried, a request ended by its signal, and setups that are
 * refused before anything is sent. Each test opens its own server, queues answers with `play`,
 * asks through `generate`, and then reads `server.requests`, which grows in order of arrival. An
 * answer has to be queued before the request that should get it arrives.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ModelAnswer } from '../../../tests/support/modelServer.ts'
import { AI_PROVIDERS, KEYED_AI_PROVIDER_IDS } from '../../shared/ai/providers.ts'
import { generate } from './generate.ts'
import { clearAiKey, getAiBaseUrl } from './providers/keys.ts'
import type { GenerateRequest } from './requests.ts'
import { openTestProviders, TEST_KEY } from './testProviders.ts'

const request = { model: 'a-model', system: 'Be brief.', user: 'Hello', maxTokens: 50 }

for (const provider of KEYED_AI_PROVIDER_IDS) {
  const { label } = AI_PROVIDERS[provider]

  test(`${label} answers whole, and each failure is one sentence`, async (t) => {
    const server = await openTestProviders(t)
    // Queues the answer before it asks, so that each call meets its own. Fields given here win
    // over the shared request, as they are spread last.
    const ask = (answer: ModelAnswer, fields: Partial<GenerateRequest> = {}) => {
      server.play(answer)
      return generate({ ...request, provider, ...fields })
    }

    const { text, usage, cutOff } = await ask({ says: ['Good ', 'day'] }, { temperature: 0 })
    assert.deepEqual([text, cutOff], ['Good day', false])
    assert.partialDeepStrictEqual(usage, { inputTokens: 12, outputTokens: 5 })
    const { headers, body, path } = server.requests[0]
    // Headers and path are searched together, since providers differ in where they take the key.
    assert.ok(JSON.stringify([headers, path]).includes(TEST_KEY))
    for (const sent of ['Be brief.', 'Hello', '50', '"temperature":0']) {
      assert.ok(JSON.stringify(body).includes(sent), sent)
    }
    // OpenAI would keep each answer unless it is told not to.
    if (provider === 'openai') assert.equal(body.store, false)

    assert.equal((await ask({ says: ['Part'], finish: 'length' })).cutOff, true)
    assert.equal((await ask({ says: ['Part'], finish: 'filter' })).cutOff, true)
    // With `allowEmpty` a single space comes back untouched. The same answer without it is the
    // empty response refused among the cases below.
    assert.equal((await ask({ says: [' '] }, { allowEmpty: true })).text, ' ')

    // Each case holds the answer played, the status and sentence expected, and extra fields of the
    // request. The provider's 401 comes out as 400, with the key in its message masked. The limit
    // of 600 ms is told as 1 second.
    const cases: [ModelAnswer, number, string, Partial<GenerateRequest>?][] = [
      [
        { status: 401, message: `Incorrect API key provided: ${TEST_KEY}.` },
        400,
        'Incorrect API key provided: [your key].',
      ],
      [{ says: [' '] }, 400, `${label} returned an empty response. Try again.`],
      [
        { says: ['Part'], finish: 'length' },
        400,
        `${label} ran out of room before it finished the document, so nothing was changed. Try again with a shorter document.`,
        { rejectCutOff: true },
      ],
      [
        { ends: 'never' },
        408,
        `${label} didn't respond within 1 seconds. Try again in a moment.`,
        { timeoutMs: 600 },
      ],
    ]
    for (const [answer, status, message, fields] of cases) {
      await assert.rejects(ask(answer, fields), { name: 'AiProviderError', status, message })
    }

    // A busy provider is asked once more.
    const busy = { status: 529, message: 'Overloaded', headers: { 'retry-after-ms': '1' } }
    server.play(busy, 'At last')
    assert.equal((await generate({ ...request, provider })).text, 'At last')
    // With both tries used up, the second refusal is the one that is told, as status 400 instead
    // of 529.
    server.play(busy, busy)
    await assert.rejects(generate({ ...request, provider }), { status: 400, message: 'Overloaded' })
  })
}

test('what no short wait helps is told at once, and not tried again', async (t) => {
  const server = await openTestProviders(t)
  const refusals: ModelAnswer[] = [
    { status: 429, message: 'Slow down', headers: { 'retry-after': '20' } },
    { status: 429, message: 'Check your plan (insufficient_quota).' },
  ]
  // The first refusal asks for a wait of 20 seconds where the request has 10 in all. The server
  // keeps counting through the loop, so one request for each refusal makes 1, then 2; a retry
  // would make it more.
  for (const [index, refusal] of refusals.entries()) {
    server.play(refusal)
    const answer = generate({ ...request, provider: 'anthropic', timeoutMs: 10_000 })
    await assert.rejects(answer, { message: refusal.message })
    assert.equal(server.requests.length, index + 1)
  }
})

test('a request ends with its signal, for the reason of that', async (t) => {
  const server = await openTestProviders(t)
  const quit = new AbortController()
  const answer = generate({ ...request, provider: 'openai', signal: quit.signal })
  server.play({ ends: 'never' })
  // Aborting earlier could end the request before it was sent, and then there would be no
  // connection to see closed below.
  while (server.requests.length === 0) await new Promise(setImmediate)
  const reason = new Error('Closing')
  quit.abort(reason)
  await assert.rejects(answer, reason)
  // Settles when the server sees the connection close, so a request left open would keep this test
  // waiting.
  await server.requests[0].closed
})

test('nothing is sent before a provider is set up', async (t) => {
  const server = await openTestProviders(t)
  clearAiKey('google')
  clearAiKey('openai-compatible')
  const ask = (fields: Pick<GenerateRequest, 'provider'> & Partial<GenerateRequest>) =>
    generate({ ...request, ...fields })

  await assert.rejects(ask({ provider: 'google' }), {
    status: 409,
    message: 'Add an API key for Google Gemini in Settings → AI & connected apps first.',
    reachedProvider: false,
  })
  // This provider still has its key, so the check gets as far as the model's name. A name of
  // spaces counts as none.
  await assert.rejects(ask({ provider: 'xai', model: ' ' }), {
    status: 400,
    message: 'Enter a model name for xAI (Grok) in Settings → AI & connected apps.',
    reachedProvider: false,
  })
  await assert.rejects(ask({ provider: 'local', model: '' }), {
    status: 409,
    message:
      "The local model isn't downloaded yet. Download it in Settings → AI & connected apps first.",
    reachedProvider: false,
  })
  assert.equal(server.requests.length, 0)

  // A server of the person's own may need no key, and then sees none.
  await ask({ provider: 'openai-compatible' })
  assert.equal('authorization' in server.requests[0].headers, false)
  assert.equal(getAiBaseUrl(), server.address)
})
