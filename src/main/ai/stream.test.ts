/*
 * Runs `openGenerateStream` against a played server and checks what its callers rely on: the
 * pieces, the final result, the errors and the requests that were sent. The first tests run once
 * for each provider that takes a key, since each should behave alike to the caller. The later ones
 * take up how replies end, tools, time limits, stopping, and the lending of the local model.
 * Answers are queued with `play` before the request that uses them, and `read` runs a request to
 * its end.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import type { ModelAnswer } from '../../../tests/support/modelServer.ts'
import { PATIENCE_MS } from '../../../tests/support/patience.ts'
import { AI_PROVIDERS, KEYED_AI_PROVIDER_IDS } from '../../shared/ai/providers.ts'
import { type LocalModel, type LocalRuntimeLease, localModel, setLocalModel } from './localModel.ts'
import type { ModelTool, StreamRequest, StreamResult, ToolAnswer } from './requests.ts'
import { openGenerateStream } from './stream.ts'
import { openTestProviders, TEST_KEY } from './testProviders.ts'
import { TimeoutHold } from './timeouts.ts'

/**
 * Names no provider: each test adds its own.
 */
const request = { model: 'a-model', system: 'Be brief.', user: 'Hello', maxTokens: 50 }

/** Everything that a request hands on, then how it ended. */
async function read(
  request: StreamRequest,
  onPiece?: (piece: string) => void,
): Promise<StreamResult & { pieces: string[] }> {
  const answer = openGenerateStream(request).run()
  const pieces: string[] = []
  // Stepped by hand, since `for await` would lose the returned result. `onPiece` runs before the
  // next piece is asked for, so a test can stop the request or move the clock exactly between two
  // pieces.
  for (;;) {
    const { done, value } = await answer.next()
    if (done) return { pieces, ...value }
    pieces.push(value)
    onPiece?.(value)
  }
}

for (const provider of KEYED_AI_PROVIDER_IDS) {
  const { label } = AI_PROVIDERS[provider]

  test(`${label} answers piece by piece, and each failure is one sentence`, async (t) => {
    const server = await openTestProviders(t)
    const ask = (answer: ModelAnswer, fields: Partial<StreamRequest> = {}) => {
      server.play(answer)
      return read({ ...request, provider, ...fields })
    }

    const whole = await ask({ says: ['Good ', 'day'] })
    assert.partialDeepStrictEqual(whole, {
      pieces: ['Good ', 'day'],
      text: 'Good day',
      usage: { inputTokens: 12, outputTokens: 5 },
      cutOff: false,
      stopped: false,
    })
    // Without `rejectCutOff`, an answer that is cut short is still a result and no error.
    assert.equal((await ask({ says: ['Part'], finish: 'length' })).cutOff, true)
    assert.equal((await ask({ says: ['Part'], finish: 'filter' })).cutOff, true)

    // This answer never ends by itself, so only the signal can end it. What had come until then is
    // kept as the text.
    server.play({ says: ['So ', 'far'], ends: 'never' })
    const stop = new AbortController()
    const stopped = await read({ ...request, provider, signal: stop.signal }, (piece) => {
      if (piece === 'far') stop.abort()
    })
    assert.partialDeepStrictEqual(stopped, { text: 'So far', stopped: true })
    // A stopped request must not stay open at the server; the test waits here until it's closed.
    await server.requests.at(-1)?.closed

    const host = new URL(server.address).host
    const brokenOff = `The connection to ${host} broke off before the answer was complete. Check your internet connection, proxy settings, and the server address.`
    const cases: [ModelAnswer, number, string][] = [
      [{ status: 401, message: `No such key: ${TEST_KEY}` }, 400, 'No such key: [your key]'],
      [{ says: ['Half'], ends: 'dropped' }, 400, brokenOff],
      [{ says: ['Half'], ends: 'early' }, 400, brokenOff],
      [
        { says: ['Half'], ends: 'never' },
        408,
        `${label} didn't respond within 1 seconds. Try again in a moment.`,
      ],
      [{ says: [] }, 400, `${label} returned an empty response. Try again.`],
    ]
    for (const [answer, status, message] of cases) {
      // Only the case about the time limit gets a short one; 600 ms are told as "1 seconds". The
      // others get ample time, so that a slow computer doesn't turn their failure into a 408.
      const timeoutMs = status === 408 ? 600 : PATIENCE_MS
      await assert.rejects(ask(answer, { timeoutMs }), {
        name: 'AiProviderError',
        status,
        message,
      })
    }
  })

  test(`${label} calls tools, reads their answers and goes on`, async (t) => {
    const server = await openTestProviders(t)
    const { tools, calls } = noteTools()
    // Three steps: two good calls, then one with a wrong input beside a good one, then text. The
    // server uses the id `x` again and again, within an answer and across them.
    server.play(
      {
        says: [
          'Let me look.',
          { call: 'find', input: { word: 'a' }, id: 'x' },
          { call: 'save', input: {}, id: 'y' },
        ],
      },
      {
        says: [
          { call: 'find', input: { word: 1 }, id: 'x' },
          { call: 'find', input: { word: 'b' }, id: 'x' },
        ],
      },
      { says: [' ', '\n', 'There ', 'it is.'], finish: 'length' },
    )
    const offered = [['save', 'find'], ['find'], ['find']]
    const answer = await read({
      ...request,
      provider,
      tools,
      maxSteps: 5,
      // Takes one list for each step, so the names offered change while the reply goes on.
      activeTools: () => offered.shift() ?? [],
    })

    // The third answer begins with blank pieces. They aren't shown; a blank line parts its text
    // from that of the first step instead. The note about the room comes as a piece of its own, so
    // that the pieces joined are still the text.
    assert.deepEqual(answer.pieces.slice(0, 3), ['Let me look.', '\n\nThere ', 'it is.'])
    assert.match(answer.pieces[3], /^\n\nMy reply ran out of room/)
    // Usage is summed over the steps: 3 requests of 12 tokens each make 36.
    assert.partialDeepStrictEqual(answer, {
      text: answer.pieces.join(''),
      usage: { inputTokens: 36 },
    })
    // `{ word: 1 }` is missing because `check` turned it down before `run`. The capitals show that
    // `run` gets the value that `check` returns, not the raw input.
    assert.deepEqual(
      calls.map(({ value }) => value),
      [{ word: 'A' }, {}, { word: 'B' }],
    )
    // Two of the three calls that ran came with the id `x`, yet `run` must be given a different
    // one for each.
    assert.equal(new Set(calls.map(({ id }) => id)).size, 3)

    const [first, second, third] = server.requests.map(({ body }) => JSON.stringify(body))
    // `save` stands before `find` here, the other way round than in `tools`: the order is that of
    // `activeTools`. The second request no longer offers `save`.
    assert.match(first, /Saves it.*Finds a word/)
    assert.doesNotMatch(second, /Saves it/)
    // The last request carries the answers of both earlier steps. A failed tool and a refused
    // input are told to the model as well, so that it can go on from them.
    for (const told of ['Found A', 'Not saved', 'word must be a text', 'Found B']) {
      assert.ok(third.includes(told), told)
    }

    // The first step was finished and paid for before the second broke off, so the error still
    // carries its 12 tokens.
    server.play({ says: [{ call: 'save', input: {} }] }, { says: ['Half'], ends: 'dropped' })
    const brokenOff = read({ ...request, provider, tools, maxSteps: 5 })
    await assert.rejects(brokenOff, { usage: { inputTokens: 12 } })
  })
}

const save = { says: [{ call: 'save', input: {} }] }
// Each row has the server's answers and how the text must end. With two steps allowed, the third
// `save` of the second row must never be asked for. Where code breaks off, its fence is closed
// with the same four tildes first, or the note would be read as part of the code.
for (const [what, answers, end] of [
  [
    'no step is left',
    [save, { says: ['Now b.', { call: 'save', input: {} }] }],
    /^Now b\.\n\nI stopped before the work was done.* Say "continue"/,
  ],
  ['no step is left and nothing was said', [save, save, save], /^I stopped before/],
  [
    'code breaks off',
    [{ says: ['Look:\n~~~~js\nrun('], finish: 'length' }],
    /run\(\n~~~~\n\nMy reply ran out of room/,
  ],
  ['all is done', [save, 'Done.'], /^Done\.$/],
] as [string, ModelAnswer[], RegExp][]) {
  test(`a reply says why it ends, when ${what}`, async (t) => {
    const server = await openTestProviders(t)
    server.play(...answers)
    const { tools } = noteTools()
    const { text } = await read({ ...request, provider: 'openai-compatible', tools, maxSteps: 2 })
    assert.match(text, end)
    // Stays within `maxSteps`, also where more answers are waiting.
    assert.ok(server.requests.length <= 2)
  })
}

test('a server may answer in one piece where a stream was asked for', async (t) => {
  const server = await openTestProviders(t)
  const find = (word: string) => ({ call: 'find', input: { word } })
  // The server then sends a whole answer instead of a stream. Text, calls and usage must come out
  // as they would from pieces: two requests of 12 and 5 tokens make 24 and 10.
  const inOnePiece = true
  server.play(
    { says: ['I look.', find('a'), find('b')], inOnePiece },
    { says: ['Both.'], inOnePiece },
  )
  const { tools, calls } = noteTools()
  const answer = await read({ ...request, provider: 'openai-compatible', tools, maxSteps: 2 })
  assert.partialDeepStrictEqual(answer, {
    text: 'I look.\n\nBoth.',
    usage: { inputTokens: 24, outputTokens: 10 },
    cutOff: false,
  })
  assert.deepEqual(
    calls.map(({ value }) => value),
    [{ word: 'A' }, { word: 'B' }],
  )
})

test('a call that ran out of room isn’t made again and again', async (t) => {
  const server = await openTestProviders(t)
  // The number stands for an input that didn't arrive as it should, and `length` says why. Trying
  // again would only run into the same limit.
  const cut = { says: [{ call: 'find', input: { word: 1 } }], finish: 'length' as const }
  // A second answer is ready and five steps are allowed, so the single request at the end shows
  // that the reply stopped by its own decision.
  server.play(cut, cut)
  const { tools } = noteTools()
  const { text } = await read({ ...request, provider: 'openai-compatible', tools, maxSteps: 5 })
  assert.match(
    text,
    /^My reply ran out of room while I was writing to your library, so that was not/,
  )
  assert.equal(server.requests.length, 1)
})

test('Anthropic reads deferred tools once an answer names them', async (t) => {
  const server = await openTestProviders(t)
  const { tools } = noteTools()
  // Made from `save`, but its answer names `find` in `loads`, which is what makes the deferred
  // tool readable.
  const loader: ModelTool = {
    ...tools[1],
    name: 'load',
    run: async () => ({ text: 'Loaded', loads: ['find'] }),
  }
  const deferred: ModelTool = { ...tools[0], deferred: true }
  // OpenAI is asked the same for comparison. That makes four requests, two for each provider, in
  // this order.
  for (const provider of ['anthropic', 'openai'] as const) {
    server.play({ says: [{ call: 'load', input: {} }] }, 'Done')
    await read({ ...request, provider, tools: [loader, deferred], maxSteps: 2 })
  }
  const [ask, answer, otherAsk, otherAnswer] = server.requests.map(({ body }) =>
    JSON.stringify(body),
  )
  assert.match(ask, /"defer_loading":true/)
  assert.match(answer, /"type":"tool_reference","tool_name":"find"/)
  // Elsewhere the mark isn't sent at all, and the loader's answer arrives as its plain text.
  assert.doesNotMatch(otherAsk, /defer/)
  assert.match(otherAnswer, /Loaded/)
})

test('an answer may take as long as its words keep coming', async (t) => {
  const server = await openTestProviders(t)
  // Only `setTimeout` is replaced, so no real minutes pass and the connection to the server works
  // as usual.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const ask = (pauseMs: number) => {
    server.play({ says: ['One ', 'two ', 'three ', 'four'] })
    const slow = { ...request, provider: 'openai-compatible' as const, timeoutMs: 300_000 }
    return read(slow, () => t.mock.timers.tick(pauseMs))
  }
  // Four pauses of 59 seconds pass. Pauses of 61 seconds fail, although even four of them make 244
  // seconds, less than the 300 of `timeoutMs`: what counts is the silence between two pieces.
  assert.equal((await ask(59_000)).text, 'One two three four')
  await assert.rejects(ask(61_000), { status: 408 })
})

test('who waits for the local model’s other answers has its whole time afterwards', async (t) => {
  const server = await openTestProviders(t)
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const lease = { baseUrl: server.address, token: '', model: 'small', release() {} }
  useLocalModel(t, async () => ({ ...lease, stoppedUnexpectedly: () => false }))
  // Holds the first answer open between "Slow" and "ly", so that the other two requests have to
  // wait for their turn.
  const first = Promise.withResolvers<void>()
  server.play({ says: ['Slow', { wait: first.promise }, 'ly'] }, 'Next')
  const ask = (fields: Partial<StreamRequest> = {}) =>
    read({ ...request, provider: 'local', ...fields })
  const slow = ask()
  // The slow request must have reached the server before the others are made, or one of them might
  // get the first turn. `setImmediate` is used because `setTimeout` stands still here.
  while (server.requests.length === 0) await new Promise(setImmediate)
  const stop = new AbortController()
  const stopped = ask({ signal: stop.signal })
  const next = ask({ timeoutMs: 50 })
  // Its time would be over, if it ran.
  for (let turn = 0; turn < 20; turn++) await new Promise(setImmediate)
  // 100 ms are twice what `next` may take. It still gets its answer below, so waiting didn't count
  // against its limit.
  t.mock.timers.tick(100)
  stop.abort()
  assert.equal((await stopped).stopped, true)
  // Neither of the waiting requests has been sent, and the stopped one never will be: only two
  // answers were queued.
  assert.equal(server.requests.length, 1)
  first.resolve()
  assert.equal((await slow).text, 'Slowly')
  assert.equal((await next).text, 'Next')
})

test('the time limit stands still while the person is asked', async (t) => {
  const server = await openTestProviders(t)
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const timeoutHold = new TimeoutHold()
  async function think(): Promise<ToolAnswer> {
    // An hour passes while the tool runs. Inside `during` it doesn't count, and the reply goes on;
    // the same tool without it ends the request with 408.
    t.mock.timers.tick(60 * 60_000)
    return { text: 'Allowed' }
  }
  const ask = (run: ModelTool['run']) => {
    server.play({ says: [{ call: 'save', input: {} }] }, 'Done')
    const tools = [{ ...noteTools().tools[1], run }]
    return read({ ...request, provider: 'xai', tools, maxSteps: 2, timeoutHold })
  }
  assert.equal((await ask(() => timeoutHold.during(think))).text, 'Done')
  await assert.rejects(ask(think), { status: 408 })
})

test('a stopped answer ends when what its tools began has ended', async (t) => {
  const server = await openTestProviders(t)
  server.play({ says: ['Saving. ', { call: 'save', input: {} }] })
  const stop = new AbortController()
  let saved = false
  const saving: ModelTool = {
    ...noteTools().tools[1],
    // Stops the answer from within the tool, then takes another 50 ms. If `read` returned at the
    // stop, `saved` would still be false below.
    async run() {
      stop.abort()
      await wait(50)
      saved = true
      return { text: 'Saved' }
    },
  }
  const answer = { ...request, tools: [saving], maxSteps: 2, signal: stop.signal }
  assert.partialDeepStrictEqual(await read({ ...answer, provider: 'openai' }), {
    text: 'Saving. ',
    stopped: true,
  })
  assert.equal(saved, true)
})

test('the local model is lent for one answer', async (t) => {
  const server = await openTestProviders(t)
  const events: string[] = []
  const lease: LocalRuntimeLease = {
    baseUrl: server.address,
    token: 'of-this-launch',
    model: 'small',
    release: () => events.push('released'),
    // `push` gives the new length, so this notes the question and answers yes at once.
    stoppedUnexpectedly: () => events.push('asked') > 0,
  }
  const start = Promise.withResolvers<LocalRuntimeLease>()
  start.resolve(lease)
  useLocalModel(t, () => start.promise)
  const ask = () => read({ ...request, model: '', provider: 'local' })

  server.play('Here')
  assert.equal((await ask()).text, 'Here')
  // After a good answer nobody asks whether the server stopped; the lease is only given back.
  assert.deepEqual(events, ['released'])
  assert.equal(server.requests[0].headers.authorization, 'Bearer of-this-launch')
  // The request named no model, so the name comes from the lease, as does the token.
  assert.equal(server.requests[0].body.model, 'small')

  server.play({ says: ['Half'], ends: 'dropped' })
  await assert.rejects(ask(), { message: 'The local model stopped unexpectedly. Try again.' })
  // After the failure, the lease is asked first and released then. Its answer turns a broken
  // connection into the message about the local model.
  assert.deepEqual(events, ['released', 'asked', 'released'])
})

test('who stops an answer doesn’t wait for the local model to start', async (t) => {
  await openTestProviders(t)
  // The start stays pending until the test resolves it, long after the answer was stopped.
  const start = Promise.withResolvers<LocalRuntimeLease>()
  useLocalModel(t, () => start.promise)
  const stop = new AbortController()
  const answer = read({ ...request, provider: 'local', signal: stop.signal })
  // Gives the request time to begin waiting for the model, so that the stop meets it there.
  await wait(10)
  stop.abort()
  assert.partialDeepStrictEqual(await answer, { text: '', stopped: true })

  const released = Promise.withResolvers<void>()
  const stoppedUnexpectedly = () => false
  // The model starts after all, when nobody wants it any more. The lease that comes so late must
  // still be released, or the model would stay lent; without that, the last line would wait in
  // vain.
  start.resolve({
    baseUrl: '',
    token: '',
    model: '',
    release: released.resolve,
    stoppedUnexpectedly,
  })
  await released.promise
})

function useLocalModel(t: TestContext, acquire: LocalModel['acquire']) {
  // `check` does nothing here, so the tests need no installed model. The replacement is shared by
  // the whole process and must be taken back after each test.
  setLocalModel({ ...localModel(), check() {}, acquire })
  t.after(() => setLocalModel(null))
}

/** One tool that answers and one that can't, and how they were called. */
function noteTools() {
  // Both tools write to one list, so it also keeps the order of the calls.
  const calls: { value: unknown; id: string }[] = []
  // Allows anything as `word`, while `check` of `find` wants a text. So a wrong input can pass the
  // schema and be refused only here.
  const schema = { type: 'object', properties: { word: {} } }
  const find: ModelTool = {
    name: 'find',
    description: 'Finds a word',
    json: schema,
    check: (input) => {
      const { word } = input as { word?: unknown }
      if (typeof word !== 'string') return { problem: new Error('word must be a text') }
      return { value: { word: word.toUpperCase() } }
    },
    async run(value, id) {
      calls.push({ value, id })
      return { text: `Found ${(value as { word: string }).word}` }
    },
  }
  const save: ModelTool = {
    name: 'save',
    description: 'Saves it',
    json: schema,
    check: (value) => ({ value }),
    async run(value, id) {
      calls.push({ value, id })
      // An answer marked as an error doesn't throw: the model is told of it and the reply goes on.
      return { text: 'Not saved', isError: true }
    },
  }
  return { tools: [find, save], calls }
}
