/*
 * Pins down the status and the sentence that a person gets for each kind of failed request. The
 * first table sends made-up errors through `toProviderError`, which settles time limits, overlong
 * requests and a dead local server before `failureSentence` looks for words. The second covers a
 * local model that fails to start, and the rest checks that `redactKey` hides a key, even in part,
 * without harming other text. All of it works on plain values, so no request is sent.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { LOCAL_RUNTIME_MESSAGES, LocalRuntimeError } from '../localModel.ts'
import { localProviderError, type ProviderErrorContext, toProviderError } from './providerError.ts'
import { redactKey } from './redactKey.ts'

/**
 * The time limit is no whole number of seconds on purpose: 59,600 ms has to be rounded to the 60
 * seconds in the expected sentence.
 */
const context = {
  label: 'xAI (Grok)',
  host: 'api.example',
  key: 'sk-0123456789abcdef',
  timedOut: false,
  timeoutMs: 59_600,
}

/** An error as the client library makes them. */
const failure = (message: string, fields: object = {}, name = 'AI_APICallError') =>
  Object.assign(new Error(message), fields, { name })
const toCheck = 'Check your internet connection, proxy settings, and the server address.'
const noConnection = (why: string) => `Couldn't connect to api.example (${why}). ${toCheck}`
/**
 * A body that isn't JSON offers no words of the server, so the sentence falls back on the error's
 * own message, and on the bare status where that is blank.
 */
const html = { statusCode: 502, responseBody: '<html>' }
const crashed = LOCAL_RUNTIME_MESSAGES.crashed

// Each row may end with changes to the context. Where the words come from decides the form:
// `{"detail":"Not Found"}` with 404 only repeats the name of the status, so it is wrapped with the
// number, while "No such model." stands alone. Nested reasons are searched for, as in
// `detail[0].msg`, and `message` goes before `error`. The lengths sit at the limits: 1000
// characters for a server's words, 500 for an error without a status, hence the 501. Of the local
// rows, the last has a status and a server still running, so its own words are kept.
for (const [what, error, expected, more] of [
  [
    'a time limit',
    failure('x'),
    "xAI (Grok) didn't respond within 60 seconds. Try again in a moment.",
    { timedOut: true },
  ],
  [
    'no connection',
    failure('x', { cause: new Error('getaddrinfo ENOTFOUND') }),
    noConnection('getaddrinfo ENOTFOUND'),
  ],
  [
    'no connection, without words',
    failure('x', { cause: Object.assign(new Error(), { code: 'ECONNREFUSED' }) }),
    noConnection('ECONNREFUSED'),
  ],
  [
    'an answer that broke off',
    failure('x', { statusCode: 200, cause: new Error('terminated') }),
    `The connection to api.example broke off before the answer was complete. ${toCheck}`,
  ],
  [
    'a web page in place of a whole answer',
    failure('Invalid JSON response', { statusCode: 200, responseBody: '<html>' }),
    `api.example sent nothing that can be read as an answer. ${toCheck}`,
  ],
  [
    'a web page in place of a streamed one',
    failure('x', {}, 'AI_InvalidResponseDataError'),
    `api.example sent nothing that can be read as an answer. ${toCheck}`,
    { isEmpty: true },
  ],
  [
    'no connection, from fetch itself',
    failure('fetch failed', {}, 'TypeError'),
    noConnection('fetch failed'),
  ],
  [
    'a second failure',
    failure(
      'x',
      { lastError: failure('Busy', { statusCode: 429, responseBody: '{}' }) },
      'AI_RetryError',
    ),
    'Busy',
  ],
  [
    'a sentence of the server',
    failure('Not Found', { statusCode: 404, responseBody: '{"error":" No such model. "}' }),
    'No such model.',
  ],
  [
    'a refusal in a list',
    failure('Bad Request', {
      statusCode: 400,
      responseBody: '[{"error":{"code":400,"message":"API key not valid."}}]',
    }),
    'API key not valid.',
  ],
  [
    'a refusal of one field',
    failure('Unprocessable Entity', {
      statusCode: 422,
      responseBody: '{"detail":[{"loc":["body","model"],"msg":"Field required"}]}',
    }),
    'Field required',
  ],
  [
    'a reason beside the name of the status',
    failure('Bad Request', {
      statusCode: 400,
      responseBody: '{"statusCode":400,"error":"Bad Request","message":"The model is unknown."}',
    }),
    'The model is unknown.',
  ],
  [
    'a place that isn’t there',
    failure('Not Found', { statusCode: 404, responseBody: '{"detail":"Not Found"}' }),
    'xAI (Grok) returned an error (HTTP 404: Not Found).',
  ],
  [
    'a reason that quotes the whole request',
    failure('x', { statusCode: 400, responseBody: JSON.stringify({ message: 'x'.repeat(5000) }) }),
    `${'x'.repeat(1000)}…`,
  ],
  [
    'an answer that is no JSON',
    failure('Bad Gateway', html),
    'xAI (Grok) returned an error (HTTP 502: Bad Gateway).',
  ],
  ['an answer without words', failure(' ', html), 'xAI (Grok) returned an error (HTTP 502).'],
  [
    'an empty JSON answer',
    failure('', { statusCode: 500, responseBody: '{}' }),
    'xAI (Grok) returned an error (HTTP 500).',
  ],
  [
    'overload inside a stream',
    failure('Overloaded', { statusCode: 529 }, 'AI_StreamProviderError'),
    'xAI (Grok) returned an error (HTTP 529: Overloaded).',
  ],
  [
    'an event that is only a sentence',
    failure('Type validation failed', { value: { error: 'No memory' } }, 'AI_TypeValidationError'),
    'No memory',
  ],
  [
    'an event that nobody can read',
    failure('JSON parsing failed: Text: Dear', {}, 'AI_JSONParseError'),
    "xAI (Grok) returned an answer that can't be read.",
  ],
  ['any other error', new Error('x'.repeat(501)), `${'x'.repeat(500)}…`],
  ['no error at all', 'x', 'xAI (Grok) returned an unexpected error.'],
  [
    'a local server that died',
    failure('x', html),
    crashed,
    { local: { stoppedUnexpectedly: true } },
  ],
  [
    'a local server that is silent',
    failure('x', { cause: new Error('y') }),
    crashed,
    { local: { stoppedUnexpectedly: false } },
  ],
  [
    'a local server that hung up',
    new Error('other side closed'),
    crashed,
    { local: { stoppedUnexpectedly: false } },
  ],
  [
    'a refusal of the local server',
    failure('Too long', { statusCode: 400, responseBody: '{}' }),
    'Too long',
    { local: { stoppedUnexpectedly: false } },
  ],
] as [string, unknown, string, Partial<ProviderErrorContext>?][]) {
  test(`the sentence for ${what}`, () => {
    // The row's fields are spread last, so they win over the shared context.
    const { status, message, reachedProvider } = toProviderError(error, { ...context, ...more })
    // Only a time limit gives 408. `reachedProvider` is true throughout because `toProviderError`
    // never sets it and the constructor's default applies.
    assert.deepEqual(
      [status, message, reachedProvider],
      [more?.timedOut ? 408 : 400, expected, true],
    )
  })
}

// 409 marks what the person has to settle first, 503 the rest. The first four kinds fail before
// the model's server could have started, so nothing can have reached it.
for (const [kind, status, reached] of [
  ['notInstalled', 409, false],
  ['modelDamaged', 409, false],
  ['tooSmall', 409, false],
  ['runtimeMissing', 503, false],
  ['crashed', 503, true],
  ['timedOut', 503, true],
] as const) {
  test(`a local model that can't start: ${kind}`, () => {
    // The caller claims here that the provider was reached, so a false in the result can come only
    // from the kind of failure.
    const error = localProviderError(new LocalRuntimeError(kind), true)
    assert.deepEqual([error.status, error.reachedProvider], [status, reached])
    assert.equal(error.message, LOCAL_RUNTIME_MESSAGES[kind])
  })
}

// A key can come back whole, as its beginning or end, or with its middle starred out, and each
// form has to go. Five characters such as `sk-01` are left as they are, and so are the asterisks
// of bold text, which must not pass for a masked key.
for (const [text, expected] of [
  ['Bad key sk-0123456789abcdef.', 'Bad key [your key].'],
  [
    'Bad key "89abcdef", see {"key":"sk-0123456"}',
    'Bad key "[your key]", see {"key":"[your key]"}',
  ],
  ['Bad key sk-0***************cdef!', 'Bad key [your key]!'],
  ['Bad key sk-01', 'Bad key sk-01'],
  ['Set up **bold** and https://example.com/keys', 'Set up **bold** and https://example.com/keys'],
] as const) {
  test(`no key is shown: ${text}`, () => {
    assert.equal(redactKey(text, context.key), expected)
    // Without a key there is nothing to look for, so the same text must come back unchanged.
    assert.equal(redactKey(text, null), text)
  })
}

test('a short word in place of a key leaves other words whole', () => {
  // The letter also occurs in "Check" and "key"; only where it stands by itself may it be
  // replaced.
  assert.equal(redactKey('Check the key "k".', 'k'), 'Check the key "[your key]".')
})
