// Needs a process of its own: the window's bridge is read once.

import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { after, test } from 'node:test'
import type { StreamEvent } from './request.ts'

/**
 * Each test puts its own handler here, and the one server calls whichever is set when a request
 * comes in. That works because the tests run one after another.
 */
let answer: (request: IncomingMessage, response: ServerResponse) => void = () => {}
const server = createServer((request, response) => answer(request, response))
// Port 0 lets the system pick a free port, which is known only once the server listens.
server.listen(0, '127.0.0.1')
await once(server, 'listening')
after(() => server.close())

// The module reads its address and token once, from the window's bridge.
const { port } = server.address() as AddressInfo
// Has to come before the import below: `request.ts` builds its base addresses and authorization
// header while it loads, and a static import would run ahead of this line. Without `apiOrigins`,
// calls and streams both go to this port.
Object.assign(globalThis, { window: { brindleWick: { apiPort: port, rendererToken: 'secret' } } })
const { ApiError, request, requestBytes, requestList, requestNews, streamEvents } = await import(
  './request.ts'
)

test('a request carries the token, and headers of its own', async () => {
  answer = ({ method, url, headers }, response) => {
    response.end(JSON.stringify([method, url, headers.authorization, headers['content-type']]))
  }
  assert.deepEqual(await request('/blocks?since='), [
    'GET',
    '/api/v1/blocks?since=',
    'Bearer secret',
    'application/json',
  ])
  // The caller's headers are spread over the JSON ones, so this type replaces `application/json`.
  const headers = { 'Content-Type': 'application/octet-stream' }
  const sent = await request<string[]>('/x', { method: 'POST', body: new Blob(['a']), headers })
  assert.equal(sent[3], 'application/octet-stream')
})

test('204 gives nothing; bytes stay bytes', async () => {
  // An empty body is no JSON, so `request` has to look at the status before it parses.
  answer = (_request, response) => response.writeHead(204).end()
  assert.equal(await request('/x'), undefined)
  // The byte 255 occurs in no valid UTF-8, so a detour through text would change it.
  answer = (_request, response) => response.end(Buffer.from([0, 255]))
  assert.deepEqual(await requestBytes('/x'), new Uint8Array([0, 255]))
})

// `expected` holds the message, the code and the details. Where the body can't be parsed, the
// message is made from the status and the other two stay undefined.
for (const [what, body, expected] of [
  [
    'its sentence, code and members',
    '{"error":{"message":"No.","code":"X","ids":[1]}}',
    ['No.', 'X', { message: 'No.', code: 'X', ids: [1] }],
  ],
  ['a body that is no JSON', '<html>', ['Request failed: 418', undefined, undefined]],
  ['no body', '', ['Request failed: 418', undefined, undefined]],
] as const) {
  test(`a refusal: ${what}`, async () => {
    answer = (_request, response) => response.writeHead(418).end(body)
    // `assert.rejects` takes the error as matching only if this function returns true.
    await assert.rejects(request('/x'), (error) => {
      assert.ok(error instanceof ApiError)
      assert.deepEqual([error.message, error.code, error.details], expected)
      return true
    })
  })
}

test('a long list is read line by line, wherever its pieces are cut', async () => {
  // The id contains the very marker that opens a long list. The line doesn't end with it, though,
  // so the answer is parsed whole and keeps `after` and `gone`.
  const short = { cursor: 'a', full: false, items: [{ id: '"items":[' }], after: [null], gone: [] }
  // JSON writes the line feed in the first id as an escape, so it cuts no line. The “é” takes two
  // bytes, which the server below sends apart.
  const items = [{ id: 'a\n],é' }, { id: 'b' }, { id: 'c' }]
  const [a, b, c] = items.map((item) => JSON.stringify(item))
  const head = '{"cursor":"a","full":true,"items":['
  // In the third text the first line is `head`, which is closed with `]}` to be parsed by itself.
  // The line with `a` and `b` loses its last comma and is read as an array of two, `c` as an array
  // of one, and the closing `]}` is skipped.
  for (const [text, expected] of [
    [JSON.stringify(short), short],
    [JSON.stringify({ cursor: 'a', full: true, items }), { cursor: 'a', full: true, items }],
    [`${head}\n${a},${b},\n${c}\n]}`, { cursor: 'a', full: true, items }],
    [`${head}\n]}`, { cursor: 'a', full: true, items: [] }],
  ] as const) {
    answer = async (_request, response) => {
      // Waiting after each byte gives it the chance to arrive as a piece of its own.
      for (const byte of Buffer.from(text)) {
        response.write(Buffer.from([byte]))
        await new Promise(setImmediate)
      }
      response.end()
    }
    assert.deepEqual(await requestNews('/x'), expected)
  }
  // Only the first text has `[` alone on its first line and is read line by line; the second is
  // parsed at once.
  for (const text of [`[\n${a},${b},\n${c}\n]`, JSON.stringify(items)]) {
    answer = async (_request, response) => response.end(text)
    assert.deepEqual(await requestList('/x'), items)
  }
})

test('a stream hands over its events, and passes over what is no JSON', async () => {
  answer = async (_request, response) => {
    // The event's name wins over the `type` in its data, so “own” becomes “delta”; without a name
    // it is “message”. The last event has no blank line after it and comes out only when the
    // parser is flushed.
    const text = Buffer.from(
      'event: delta\ndata: {"type":"own","text":"é"}\n\ndata: {\n\ndata: {"a":1}',
    )
    // Cut inside the "é".
    const cut = text.indexOf(0xc3) + 1
    response.write(text.subarray(0, cut))
    setImmediate(() => response.end(text.subarray(cut)))
  }
  const events: StreamEvent[] = []
  await streamEvents('/x', {}, { onEvent: (event) => events.push(event) })
  assert.deepEqual(events, [
    { type: 'delta', text: 'é' },
    { type: 'message', a: 1 },
  ])
})

test('a cancelled stream ends quietly, a broken one fails', async () => {
  // The answer is never ended here, so only the cancelling can end the stream.
  answer = (_request, response) => response.write('data: {}\n\n')
  const cancelling = new AbortController()
  let count = 0
  await streamEvents(
    '/x',
    {},
    {
      signal: cancelling.signal,
      onEvent() {
        count++
        cancelling.abort()
      },
    },
  )
  assert.equal(count, 1)

  answer = (_request, response) => {
    response.write('data: {}\n\n')
    // Cuts the connection before the body is complete. No signal was given, so the error reaches
    // the caller.
    setImmediate(() => response.destroy())
  }
  await assert.rejects(streamEvents('/x', {}, { onEvent() {} }))
})
