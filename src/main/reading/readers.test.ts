import assert from 'node:assert/strict'
import { on } from 'node:events'
import { type TestContext, test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import type { ListedBlock } from '../../shared/items.ts'
import { createBlock } from '../library/blocks/blocks.ts'
import { listBlocks } from '../library/lists/listReads.ts'
import { createNote } from '../library/notes.ts'
import { getDb } from '../storage/database.ts'
import { shareContentKey } from '../storage/encryption.ts'
import { createLibrary, updateLibrary, visibleScope } from '../storage/libraries.ts'
import { runAsClient } from '../storage/requestContext.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import { withTransaction } from '../storage/transactions.ts'
import type { FromReader, Job } from './messages.ts'
import { readAside } from './readers.ts'
import type { ReadArguments, ReadName } from './reads.ts'

const never = new AbortController().signal

/** A library that is large enough for threads. */
function fillLibrary(t: TestContext, libraryId = 'local') {
  openTestLibrary(t)
  withTransaction(getDb(), () => {
    for (let index = 0; index < 1200; index += 1) {
      const content = `text ${index} é\n`.repeat(200)
      createBlock({ type: 'Task', name: `${index}`, content }, libraryId)
    }
  })
}

async function read<Name extends ReadName>(name: Name, ...args: ReadArguments<Name>) {
  const pieces = []
  for await (const piece of readAside(name, args, never)) pieces.push(Buffer.from(piece))
  return JSON.parse(Buffer.concat(pieces).toString())
}

test('a thread reads what is there at that moment, in one library after the other', async (t) => {
  for (const name of ['first', 'second']) {
    await t.test(name, async (t) => {
      fillLibrary(t)
      assert.deepEqual(
        await read('blocks', ['local'], false),
        [...listBlocks(['local'], false)].flat(),
      )
      const search = async (query: string) => {
        const { results } = await read('search', { query }, ['local'])
        return results.map((found: ListedBlock) => found.name)
      }
      assert.deepEqual(await search('needle'), [])
      const { id } = createBlock({ type: 'Task', name, content: 'needle' })
      assert.deepEqual([await search('needle'), await search('thread')], [[name], []])
      createNote('block', id, { content: 'thread' })
      assert.deepEqual(await search('thread'), [name])
    })
  }
})

test('a thread reads as the client that asked', async (t) => {
  fillLibrary(t)
  const team = createLibrary({ name: 'Team' }).id
  createBlock({ type: 'Task', name: 'secret', content: 'hidden' }, team)
  updateLibrary(team, { settings: { aiAppAccess: 'off' } })
  const count = async () => (await read('news', 'blocks', '')).items.length
  assert.deepEqual([await count(), await runAsClient('mcp', count)], [1201, 1200])

  const search = () => read('search', { query: 'hidden' }, visibleScope())
  assert.equal((await search()).total, 1)
  assert.equal((await runAsClient('mcp', search)).total, 0)
})

test('what a read refuses comes back as it was', async (t) => {
  fillLibrary(t)
  await assert.rejects(read('variable', 'gone', 'local'), {
    status: 404,
    message: 'Variable not found',
  })
  await assert.rejects(read('search', null as never), /^Error: Cannot read properties of null/)
})

test('whoever leaves early, or before the turn, holds nobody up', async (t) => {
  fillLibrary(t)
  const leaving = new AbortController()
  const waiting = Array.from({ length: 8 }, () =>
    readAside('blocks', [['local'], false], leaving.signal),
  )
  const first = await Promise.all(waiting.slice(0, 2).map((pieces) => pieces.next()))
  assert.ok(first.every(({ value }) => value))
  const late = waiting.slice(2).map((pieces) => pieces.next())
  // Nobody takes the rest of the first two: only other clients get an answer now.
  const others: ListedBlock[] = await runAsClient('extension', () =>
    read('blocks', ['local'], false),
  )
  assert.equal(others.length, 1200)
  leaving.abort()
  assert.ok((await Promise.all(late)).every(({ done }) => done))
  for (const pieces of waiting) await pieces.return(undefined)
  assert.equal((await read('blocks', ['local'], false)).length, 1200)
})

test('a search that nobody waits for any more ends', async (t) => {
  fillLibrary(t)
  const leaving = new AbortController()
  const answer = readAside('search', [{ query: 'text' }, ['local']], leaving.signal).next()
  await nextTurn()
  leaving.abort()
  await assert.rejects(answer, /Nobody waits/)
  assert.equal((await read('search', { query: 'text' }, ['local'])).total, 1200)
})

test('a thread waits for whoever takes a long answer slowly, and loses nothing of it', async (t) => {
  const dataFolder = openTestLibrary(t)
  getDb().exec(`
    WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 20000)
    INSERT INTO blocks (id, type, name, content, created_at, updated_at)
    SELECT n, 'Task', printf('%0200d', n), '', '', '' FROM numbers`)
  assert.equal((await read('blocks', ['local'], false)).length, 20_000)

  const thread = new Worker(new URL('./reader.ts', import.meta.url))
  t.after(() => thread.terminate())
  const library = { dataFolder, contentKey: shareContentKey() }
  thread.postMessage({ name: 'blocks', args: [['local'], false], client: null, library } as Job)
  // It looks whether the rest is wanted only once it is far enough ahead.
  thread.postMessage('stop')
  let pieces = 0
  for await (const [message] of on(thread, 'message') as AsyncIterable<[FromReader]>) {
    if (message === 'done') break
    assert.ok('piece' in message)
    pieces += 1
  }
  assert.ok(pieces < 40, `${pieces} pieces`)
})
