import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { startModelServer } from '../../../tests/support/modelServer.ts'
import type { AiAssistReply } from '../../shared/ai/assistEvents.ts'
import type { AiActivitySummary, AiRun } from '../../shared/ai/runs.ts'
import type { AiStatus } from '../../shared/ai/status.ts'
import { API_BASE_PATH } from '../../shared/apiAddress.ts'
import { localModel, setLocalModel } from '../ai/localModel.ts'
import { clearAiKey, setAiKey } from '../ai/providers/keys.ts'
import { startLocalModelIfDefault } from '../ai/status.ts'
import { setUpTestProviders, TEST_KEY } from '../ai/testProviders.ts'
import { listAiRuns } from '../library/aiRuns.ts'
import { createBlock } from '../library/blocks/blocks.ts'
import { createPrompt } from '../library/prompts/prompts.ts'
import { createVariable } from '../library/variables/variables.ts'
import { diagnosticsLog, installDiagnosticsLog } from '../log/log.ts'
import { getDb } from '../storage/database.ts'
import { getSettings, updateSettings } from '../storage/settings.ts'
import { stopLiveAnswers } from './liveAnswer.ts'
import { openTestApi, type TestApi, tokenOf } from './testApi.ts'

const logFolder = mkdtempSync(join(tmpdir(), 'brindlewick-log-'))
installDiagnosticsLog({ dir: logFolder, redaction: () => ({}) })
process.on('exit', () => rmSync(logFolder, { recursive: true, force: true }))
const logText = () => diagnosticsLog()?.files()[0]?.text ?? ''
const lastAiLine = () => logText().trimEnd().split('\n').at(-1)?.split(/ ai +/)[1]

function stream({ port }: TestApi, body: object, signal?: AbortSignal): Promise<Response> {
  return fetch(`http://127.0.0.1:${port}${API_BASE_PATH}/ai/assist`, {
    method: 'POST',
    headers: {
      Authorization: `Bearer ${tokenOf('renderer')}`,
      'Content-Type': 'application/json',
    },
    body: JSON.stringify({ ...body, stream: true }),
    signal,
  })
}

const rewrite = {
  target: 'block',
  provider: 'openai',
  text: 'Write to {{name}}.',
  blockType: 'Task',
}

test('keys are saved, shown by their end, and stay out of answers and rows', async (t) => {
  const api = await openTestApi(t)
  const save = (provider: string, body: object) =>
    api.call<AiStatus>('renderer', `PUT /ai/keys/${provider}`, body)

  for (const [provider, body, status, message] of [
    ['nosuch', { key: 7 }, 404, 'Unknown AI provider'],
    ['openai', { key: 7 }, 400, 'key: Invalid input: expected string, received number'],
    ['local', {}, 400, 'The local model needs no key or server address.'],
    ['openai', { key: ' ' }, 400, 'Enter an API key.'],
    [
      'openai',
      { key: 'x', baseUrl: '' },
      400,
      'A server address applies only to an OpenAI-compatible server.',
    ],
    [
      'openai-compatible',
      { key: 'x' },
      400,
      'Enter the server address, for example http://localhost:11434/v1.',
    ],
    [
      'openai-compatible',
      { baseUrl: 'localhost:11434' },
      400,
      'The server address must be a full web address starting with http:// or https://.',
    ],
    [
      'openai-compatible',
      { baseUrl: 'http://me:secret@localhost' },
      400,
      'Leave the user name and password out of the server address. It can have an API key.',
    ],
    ...['xai-…12', 'Bearer xai-12', 'XAI_API_KEY="xai-12"'].map(
      (key) =>
        [
          ...(['xai', { key }, 400] as const),
          'This holds characters that no API key has. Copy the key again.',
        ] as const,
    ),
  ] as const) {
    assert.partialDeepStrictEqual(await save(provider, body), { status, message })
  }

  await save('openai', { key: ` ${TEST_KEY} ` })
  await save('xai', { key: 'short' })
  const { body } = await save('openai-compatible', {
    baseUrl: 'http://models.example/v1/chat/completions/',
  })
  assert.deepEqual(
    Object.entries(body.providers).map(([id, each]) => [id, each.configured, each.keyHint]),
    [
      ['openai', true, 'cdef'],
      ['anthropic', false, undefined],
      ['google', false, undefined],
      ['xai', true, undefined],
      ['openai-compatible', true, undefined],
      ['local', false, undefined],
    ],
  )
  assert.equal(body.providers['openai-compatible'].baseUrl, 'http://models.example/v1')
  await save('openai-compatible', { baseUrl: 'http://a.example///', key: TEST_KEY })
  const moved = await save('openai-compatible', { baseUrl: 'http://b.example' })
  assert.equal(moved.body.providers['openai-compatible'].keyHint, 'cdef', 'the key stays')
  const settings = await api.call('renderer', 'GET /settings')
  const rows = getDb().prepare('SELECT * FROM settings').all()
  assert.doesNotMatch(JSON.stringify([body, settings, rows]), /sk-test/)

  const removed = await api.call<AiStatus>('renderer', 'DELETE /ai/keys/openai-compatible')
  assert.deepEqual(removed.body.providers['openai-compatible'], {
    configured: false,
    model: '',
    models: [],
  })
})

test('a connection test shows the reply, or the provider’s reason', async (t) => {
  const api = await openTestApi(t)
  const server = await setUpTestProviders(t)
  server.play(' OK \n', { says: [] }, { status: 401, message: `Bad key ${TEST_KEY}` })
  const ask = (body?: object) => api.call('renderer', 'POST /ai/test/xai', body)
  assert.deepEqual((await ask()).body, { ok: true, model: 'grok-4.3', reply: 'OK' })
  assert.deepEqual((await ask({ model: 'other' })).body, { ok: true, model: 'other', reply: '' })
  assert.partialDeepStrictEqual(await ask(), { status: 400, message: 'Bad key [your key]' })
  assert.equal((await api.call('renderer', 'POST /ai/test/nosuch')).status, 404)
  assert.doesNotMatch(logText(), /sk-test/)
})

test('a whole answer is logged as a run that waits for the person', async (t) => {
  const api = await openTestApi(t)
  const server = await setUpTestProviders(t)
  server.play('```\nWrite to the reader.\n```')
  const { body } = await api.call<AiAssistReply>('renderer', 'POST /ai/assist', rewrite)
  const [run] = listAiRuns()
  assert.deepEqual(body, {
    text: 'Write to the reader.',
    provider: 'openai',
    model: 'gpt-5.4-mini',
    missingTokens: ['{{name}}'],
    runId: run.id,
  })
  assert.partialDeepStrictEqual(run, { target: 'block', outcome: 'pending', inputTokens: 12 })
  assert.match(lastAiLine() ?? '', /^AI request: openai, gpt-5.4-mini, for a block, done, \d+ ms$/)

  const decide = (outcome: string) =>
    api.call<AiRun>('renderer', `POST /ai/runs/${run.id}/outcome`, { outcome })
  assert.equal((await decide('accepted')).body.outcome, 'accepted')
  assert.partialDeepStrictEqual(await decide('accepted'), {
    status: 409,
    message: 'This AI assist run already has an outcome.',
  })
  const since = '2020-01-01T00:00:00%2B02:00'
  const activity = await api.call<AiActivitySummary>('renderer', `GET /ai/activity?since=${since}`)
  assert.partialDeepStrictEqual(activity.body, { since: '2019-12-31T22:00:00.000Z', runs: 1 })
  assert.deepEqual((await api.call('renderer', 'DELETE /ai/runs')).body, { deleted: 1 })
  assert.equal((await decide('accepted')).message, 'AI assist run not found')
})

test('half a document is refused, and what it cost is counted', async (t) => {
  const api = await openTestApi(t)
  const server = await setUpTestProviders(t)
  server.play({ says: ['# Half'], finish: 'length' }, '# Better')
  const ask = () =>
    api.call<AiAssistReply>('renderer', 'POST /ai/assist', {
      target: 'markdownDoc',
      provider: 'openai',
      text: '# Whole\n',
    })
  assert.match((await ask()).message ?? '', /^OpenAI ran out of room .* nothing was changed/)
  assert.partialDeepStrictEqual(listAiRuns()[0], { outcome: 'failed', inputTokens: 12 })
  assert.equal((await ask()).body.text, '# Better\n')
})

test('a streamed answer tells its start, its pieces and its end', async (t) => {
  const api = await openTestApi(t)
  const server = await setUpTestProviders(t)
  server.play({ says: ['Dear\n', '{{ name }}'], finish: 'length' })
  const response = await stream(api, rewrite)
  assert.equal(response.status, 200)
  assert.equal(response.headers.get('content-type'), 'text/event-stream; charset=utf-8')
  const [run] = listAiRuns()
  const events = (await response.text()).split('\n\n')
  assert.deepEqual(events.slice(0, 3), [
    `event: start\ndata: {"runId":"${run.id}","provider":"openai","model":"gpt-5.4-mini"}`,
    'event: delta\ndata: {"text":"Dear\\n"}',
    'event: delta\ndata: {"text":"{{ name }}"}',
  ])
  assert.match(
    events[3],
    /^event: done\ndata: \{"text":"Dear\\n\{\{ name \}\}",.*"cutOff":true,"timeToFirstTokenMs":\d+,"totalMs":\d+\}$/,
  )
  assert.equal(events[4], '')
  assert.partialDeepStrictEqual(listAiRuns()[0], { outcome: 'pending', outputTokens: 5 })
})

test('an answer arrives also where its end can’t be logged', async (t) => {
  const api = await openTestApi(t)
  const server = await setUpTestProviders(t)
  t.mock.method(console, 'error', () => {})
  getDb().exec(`CREATE TEMP TRIGGER held BEFORE UPDATE ON ai_runs
    BEGIN SELECT raise(FAIL, 'database is locked'); END`)
  server.play('Dear {{name}}')
  assert.match(await (await stream(api, rewrite)).text(), /event: done\ndata: \{"text":"Dear/)
})

test('a failure while it writes is the last event, and ends the run', async (t) => {
  const api = await openTestApi(t)
  const server = await setUpTestProviders(t)
  server.play({ says: ['Half a text'], ends: 'dropped' })
  const events = (await (await stream(api, rewrite)).text()).split('\n\n')
  assert.match(
    events.at(-2) ?? '',
    /^event: error\ndata: \{"status":400,"message":"The connection to/,
  )
  assert.partialDeepStrictEqual(listAiRuns()[0], {
    outcome: 'failed',
    outputTokens: 3,
    tokensEstimated: true,
  })
  assert.match(lastAiLine() ?? '', /for a block, failed, HTTP 400, \d+ ms$/)

  // The person reads the model's words, and the log keeps none of them.
  server.play({ says: ['Not about Falcon.'], finish: 'refusal' })
  assert.match(
    await (await stream(api, rewrite)).text(),
    /declined this text: “Not about Falcon\.”/,
  )
  assert.equal(listAiRuns().at(-1)?.errorMessage, 'OpenAI declined this text.')
})

test('what can’t be sent is answered as JSON, and is no run', async (t) => {
  const api = await openTestApi(t)
  assert.partialDeepStrictEqual(await api.call('renderer', 'POST /ai/assist', rewrite), {
    status: 400,
    message:
      'Set up AI assist first: download the local model, or add an API key, in Settings → AI & connected apps.',
  })
  await api.call('renderer', 'PUT /ai/keys/google', { key: TEST_KEY })
  const before = logText()
  const response = await stream(api, rewrite)
  assert.equal(response.status, 409)
  assert.match(await response.text(), /Add an API key for OpenAI/)
  assert.equal(logText(), before)
  await api.call('renderer', 'POST /ai/assist', rewrite)
  assert.match(lastAiLine() ?? '', /failed, HTTP 409/)
  assert.deepEqual(listAiRuns(), [])
})

for (const [who, stop] of [
  ['the window', (reading: AbortController) => reading.abort()],
  [
    'quitting',
    async () => {
      await stopLiveAnswers()
      assert.ok(listAiRuns()[0].outputTokens, 'the library is closed next')
    },
  ],
] as const) {
  test(`${who} stops an answer, and what had come is counted`, async (t) => {
    const api = await openTestApi(t)
    const server = await setUpTestProviders(t)
    server.play({ says: ['So far'], ends: 'never' })
    const reading = new AbortController()
    const response = await stream(api, rewrite, reading.signal)
    const reader = response.body!.pipeThrough(new TextDecoderStream()).getReader()
    for (let text = ''; !text.includes('So far'); ) text += (await reader.read()).value ?? ''
    await stop(reading)
    await server.requests[0].closed
    await stopLiveAnswers()
    // Half a text must not look like a whole one.
    const rest = await reader.read().catch(() => null)
    assert.equal(rest?.value, undefined)
    assert.partialDeepStrictEqual(listAiRuns()[0], {
      outcome: 'pending',
      outputTokens: 2,
      tokensEstimated: true,
    })
    assert.match(lastAiLine() ?? '', /stopped, \d+ ms$/)
  })
}

for (const [route, body] of [
  ['POST /ai/assist', rewrite],
  ['POST /ai/test/openai', {}],
] as const) {
  test(`quitting doesn’t wait for the model: ${route}`, async (t) => {
    t.mock.method(console, 'error', () => {})
    const api = await openTestApi(t)
    const server = await setUpTestProviders(t)
    server.play({ ends: 'never' })
    const answer = api.call('renderer', route, body)
    while (server.requests.length === 0) await new Promise(setImmediate)
    await stopLiveAnswers()
    assert.equal((await answer).message, 'Brindlewick is closing.')
  })
}

test('an evaluation reads the saved item, and nobody is asked about its answer', async (t) => {
  const api = await openTestApi(t)
  const server = await setUpTestProviders(t)
  const block = createBlock({ name: 'Tone', type: 'Format', content: 'Be {{tone}}.{{! why }}' })
  server.play('Good.')
  const grade = { target: 'grade', itemKind: 'block', itemId: block.id, provider: 'google' }
  const { body } = await api.call<AiAssistReply>('renderer', 'POST /ai/assist', grade)
  assert.equal(body.text, 'Good.')
  assert.equal('missingTokens' in body, false)
  const sent = (request: number) => JSON.stringify(server.requests[request].body)
  assert.match(sent(0), /Be \{\{tone\}\}\."/)
  // What is private may stand in a value: a copy has it.
  createVariable({ name: 'tone', value: 'like {{boss}}' })
  createVariable({ name: 'boss', value: 'Ann Lee' })
  const text = { saveMode: 'static' as const, staticText: 'Be {{Tone}}.' }
  const prompt = createPrompt({ name: 'Mail', description: '', tags: [], ...text })
  for (const [itemKind, { id }] of Object.entries({ block, prompt })) {
    await api.call('renderer', 'POST /ai/assist', {
      ...{ ...grade, target: 'privacy', itemKind, itemId: id },
    })
  }
  for (const request of [1, 2]) assert.match(sent(request), /Be like Ann Lee\."/)
  // A long value is no reason not to grade a text that only names it.
  const { id: itemId } = createBlock({ name: 'Long', type: 'Format', content: 'By {{rules}}' })
  createVariable({ name: 'rules', value: 'a'.repeat(20_000) })
  const evaluate = (target: string) =>
    api.call('renderer', 'POST /ai/assist', { ...grade, target, itemId })
  assert.deepEqual(
    [(await evaluate('grade')).status, (await evaluate('privacy')).status],
    [200, 400],
  )
  const missing = { ...grade, itemKind: 'prompt' }
  assert.partialDeepStrictEqual(await api.call('renderer', 'POST /ai/assist', missing), {
    status: 404,
    message: 'Prompt not found',
  })
})

test('the local model answers where no other is set up', async (t) => {
  const api = await openTestApi(t)
  const server = await startModelServer()
  t.after(() => server.close())
  const noted: unknown[] = []
  const lease = {
    baseUrl: server.address,
    token: 'x',
    model: 'small',
    release() {},
    stoppedUnexpectedly: () => false,
  }
  setLocalModel({
    ...localModel(),
    installed: () => ({ name: 'small', contextSize: 4096, toolLevel: 'small' }),
    check() {},
    acquire: async () => lease,
    warmUp: () => noted.push('warmed up'),
    recordRun: (timings) => noted.push(Object.keys(timings)),
  })
  t.after(() => setLocalModel(null))

  const { features } = getSettings()
  updateSettings({ features: { ...features, aiAssist: false, chat: false } })
  startLocalModelIfDefault()
  assert.deepEqual(noted, [], 'nothing can use it')
  updateSettings({ features })
  startLocalModelIfDefault()
  const block = createBlock({ name: 'Tone', type: 'Format', content: 'Be kind.' })
  const body = { target: 'block', text: 'Hello', model: 'another' }
  assert.match(await (await stream(api, body)).text(), /"provider":"local","model":"small"/)
  await (await stream(api, { target: 'grade', itemKind: 'block', itemId: block.id })).text()
  // An evaluation is no rewrite, and doesn't count as the last one.
  setAiKey('openai', TEST_KEY)
  startLocalModelIfDefault()
  assert.deepEqual(noted, ['warmed up', ['timeToFirstTokenMs', 'totalMs']])
  clearAiKey('openai')
  assert.partialDeepStrictEqual(server.requests[0].body, { max_tokens: 400, temperature: 0.2 })

  const long = { target: 'staticPrompt', text: 'x'.repeat(8000) }
  assert.partialDeepStrictEqual(await api.call('renderer', 'POST /ai/assist', long), {
    status: 400,
    message:
      'This is too long for the local model. Shorten it, or choose a cloud provider in Settings → AI.',
  })
})
