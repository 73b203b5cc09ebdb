// Needs a process of its own: the window's bridge is read once.

import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { after, test } from 'node:test'
import { setTimeout } from 'node:timers/promises'
import { InvalidPathSegmentError } from '../../../shared/schemas/ids.ts'

/**
 * Holds the last request the server finished reading, as one line of method, path and body. The
 * tests share it, which works because they run one after another.
 */
let received = ''
let syncs = 0
const server = createServer(async (request, response) => {
  // The body is read to its end before anything is recorded, so a line is never half a request.
  const body = (await request.toArray()).join('')
  if (request.url?.endsWith('/sync/now')) syncs++
  // Long enough for a save to overtake it.
  if (request.url?.endsWith('/outcome')) await setTimeout(50)
  // Written after the pause above, so a delayed outcome report would overwrite a save that had
  // overtaken it. `trim` removes the space left by an empty body, giving 'GET /search'.
  received = `${request.method} ${request.url?.replace('/api/v1', '')} ${body}`.trim()
  // An id with 'missing' in it is enough to get a 404.
  response.writeHead(received.includes('missing') ? 404 : 200).end('{}')
})
// Port 0 lets the system pick a free one, which is read back once the server listens.
server.listen(0, '127.0.0.1')
await once(server, 'listening')
after(() => server.close())

const { port } = server.address() as AddressInfo
// Has to come before the client is loaded. A static import would be hoisted above this line and
// find no window, hence the dynamic one below.
Object.assign(globalThis, { window: { brindleWick: { apiPort: port, rendererToken: 'x' } } })
const { apiClient } = await import('./apiClient.ts')

const block = { type: 'Role', name: 'a', content: '' }
const code = { name: 'a', description: '', code: '{}', tags: [], saveMode: 'static' as const }

// Each case pairs a client call with the exact line the server should receive, so encoding,
// parameter order and left-out values are all checked.
for (const [what, call, expected] of [
  ['an id with a slash', () => apiClient.blocks.get('a/b'), 'GET /blocks/a%2Fb'],
  ['the empty cursor', () => apiClient.blocks.news(''), 'GET /blocks?news='],
  ['a search for nothing', () => apiClient.search.query({}), 'GET /search'],
  [
    'a search with everything',
    () =>
      apiClient.search.query({ query: 'a b', tags: ['x', 'y'], includeArchived: true, offset: 0 }),
    'GET /search?query=a+b&tags=x&tags=y&includeArchived=true&offset=0',
  ],
  [
    'a block of a team',
    () => apiClient.blocks.create(block, 'team 1', 'run'),
    'POST /blocks?libraryId=team+1 {"type":"Role","name":"a","content":"","aiRunId":"run"}',
  ],
  [
    'a folder at the top of a library',
    () => apiClient.folders.create({ name: 'a', parentId: null }, 'other'),
    'POST /folders?libraryId=other {"name":"a","parentId":null}',
  ],
  [
    'new blocks of a code name their AI runs',
    () => apiClient.prompts.updateFromCode('p', code, [{ index: 0, runId: 'r' }]),
    'PATCH /prompts/p/from-code {"name":"a","description":"","code":"{}","tags":[],"saveMode":"static","aiNewBlockRuns":[{"index":0,"runId":"r"}]}',
  ],
  ['a preview', () => apiClient.prompts.resolve('p'), 'GET /prompts/p/resolve?preview=1'],
  [
    'a text with values',
    () => apiClient.prompts.resolve('p', { a: '1' }),
    'POST /prompts/p/resolve {"values":{"a":"1"}}',
  ],
  ['a Skill without values', () => apiClient.skills.zip('s'), 'POST /skills/s/zip {}'],
] as const) {
  test(`apiClient: ${what}`, async () => {
    // The call settles after the server's response, so `received` already holds this request.
    await call()
    assert.equal(received, expected)
  })
}

test('a save that names an accepted suggestion comes after the word that it was accepted', async () => {
  // Deliberately not awaited yet: the report takes at least 50 ms at the server, and the save
  // starts meanwhile. The last line received is the PATCH only if the save waited.
  const report = apiClient.ai.setRunOutcome('run', 'accepted')
  await apiClient.blocks.update('b', { content: 'new' }, 'run')
  await report
  assert.equal(received, 'PATCH /blocks/b {"content":"new","aiRunId":"run"}')
})

test('what no id can be is refused before it is sent', async () => {
  // Cleared so that the line of an earlier test can't be taken for a request of this one.
  received = ''
  await assert.rejects(apiClient.blocks.delete('..'), InvalidPathSegmentError)
  assert.equal(received, '')
})

test('a text that can’t be had is null', async () => {
  assert.equal(await apiClient.prompts.resolve('missing'), null)
})

test('however often a sync is asked for, one request runs and one waits', async () => {
  // Called without its object from here on, so `now` may not depend on `this`.
  const now = apiClient.sync.now
  const first = now()
  await setTimeout(0) // it is on its way
  // Four calls in all: the first is under way, and the three that follow share a single second
  // request, hence 2.
  await Promise.all([first, now(), now(), now()])
  assert.equal(syncs, 2)
})
