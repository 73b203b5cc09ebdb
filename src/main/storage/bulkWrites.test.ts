import assert from 'node:assert/strict'
import type { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { createBlock, updateBlock } from '../library/blocks/blocks.ts'
import { listNews, startWholeList } from '../library/lists/listNews.ts'
import { blocksSince } from '../library/lists/listReads.ts'
import { inBulk } from './bulkWrites.ts'
import { getDb } from './database.ts'
import { openTestLibrary } from './testLibrary.ts'
import { finish, withTransaction } from './transactions.ts'

const FEW = 100

const writeInBulk = <Result>(db: DatabaseSync, body: () => Result) =>
  withTransaction(db, () =>
    finish(
      inBulk(db, function* () {
        yield
        return body()
      }),
    ),
  )

test('after a write in bulk every reader begins anew, and hears of single changes again', (t) => {
  openTestLibrary(t)
  const add = (name: string) => createBlock({ name, type: 'Role', content: '' })
  const read = (cursor: string) => listNews('blocks', cursor, FEW)
  const readAsApp = (cursor: string) => blocksSince(['local'], false, cursor)
  add('before')
  const cursor = readAsApp('').cursor
  const windowCursor = startWholeList('blocks').cursor

  assert.throws(() => {
    writeInBulk(getDb(), () => {
      add('undone')
      throw new Error('full')
    })
  }, /full/)
  assert.deepEqual(read(windowCursor)?.items, [])

  const { id } = writeInBulk(getDb(), () => add('bulk'))
  assert.equal(read(windowCursor), null)
  assert.equal(readAsApp(cursor).full, true)

  const next = startWholeList('blocks').cursor
  updateBlock(id, { name: 'changed' })
  assert.deepEqual(
    read(next)?.items.map(({ name }) => name),
    ['changed'],
  )
})

test('a write in bulk still tells the other computers of each item', (t) => {
  openTestLibrary(t)
  const db = getDb()
  const block = { name: '', type: 'Role', content: '' }
  db.exec("UPDATE libraries SET location = 'folder' WHERE id = 'local'")
  const { id } = writeInBulk(db, () => createBlock(block))
  const noted = db.prepare("SELECT item_id FROM sync_outbox WHERE kind = 'block'").all()
  assert.deepEqual(
    noted.map((row) => row.item_id),
    [id],
  )
})
