import assert from 'node:assert/strict'
import type { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { createBlock, getBlocks } from '../library/blocks/blocks.ts'
import { closeDb, getDb, isDbOpen } from './database.ts'
import { holdAside, pauses, writeInSteps, writeWhole } from './longTransaction.ts'
import { runAsClient } from './requestContext.ts'
import { openTestLibrary } from './testLibrary.ts'
import { onCommit, onRollback, type Steps, withTransaction } from './transactions.ts'
import { getAiAppChangeCounts } from './writeRules.ts'

pauses.quietMs = 10

const add = (name: string) => createBlock({ name, type: 'Role', content: '' })
const names = () => getBlocks().map(({ name }) => name)

/** Longer than others are kept from their turn. */
function passTime() {
  const end = performance.now() + 10
  while (performance.now() < end);
}

/** Writes two blocks; `between` happens in the turn of others. */
function writeTwo(between: () => void, log: string[] = []) {
  return writeInSteps(function* (_db: DatabaseSync): Steps<string> {
    onCommit(() => log.push('committed'))
    onRollback(() => log.push('undone'))
    add('first')
    setImmediate(between)
    passTime()
    yield
    add('second')
    return 'done'
  })
}

test('others read the library as it was until a long write is done', async (t) => {
  openTestLibrary(t)
  let seen: string[] | null = null
  const log: string[] = []
  const done = await writeTwo(() => {
    seen ??= names()
  }, log)
  assert.deepEqual([done, seen, log], [{ result: 'done' }, [], ['committed']])
  assert.deepEqual(names(), ['first', 'second'])
})

test('who saves something meanwhile doesn’t wait, and neither write is lost', async (t) => {
  openTestLibrary(t)
  let isSaved = false
  const log: string[] = []
  await writeTwo(() => {
    if (!isSaved) add('theirs')
    isSaved = true
  }, log)
  assert.deepEqual(names().sort(), ['first', 'second', 'theirs'])
  assert.deepEqual(log, ['undone', 'committed'])
})

test('who only reads meanwhile, also in a transaction, has no long write begin anew', async (t) => {
  openTestLibrary(t)
  const log: string[] = []
  const read = () => getDb().prepare("SELECT 'delete'").get()
  await writeTwo(() => withTransaction(getDb(), read), log)
  assert.deepEqual(log, ['committed'])
})

test('a row of saves makes a long write begin anew only once', async (t) => {
  openTestLibrary(t)
  let saves = 0
  const saveAgain = () => {
    if (saves === 5) return
    add(`save ${++saves}`)
    setImmediate(saveAgain)
  }
  const log: string[] = []
  await writeTwo(saveAgain, log)
  assert.deepEqual(log, ['undone', 'committed'])
})

test('a long write of an AI app counts as its change, whoever had it begin anew', async (t) => {
  openTestLibrary(t)
  let isSaved = false
  const save = () => {
    if (!isSaved) runAsClient('mcp', () => add('theirs'))
    isSaved = true
  }
  await runAsClient('mcp', () => writeTwo(save))
  const changes = getAiAppChangeCounts('local').reduce((sum, { count }) => sum + count, 0)
  assert.equal(changes, 2)
})

test('a long write that never comes to its end, or fails, leaves nothing', async (t) => {
  openTestLibrary(t)
  let saves = 0
  assert.equal(await writeTwo(() => add(`save ${++saves}`)), null)
  assert.deepEqual(names(), ['save 1', 'save 2', 'save 3'])

  const failing = writeInSteps(function* (): Steps<void> {
    add('lost')
    yield
    throw new Error('full')
  })
  await assert.rejects(failing, /full/)
  add('after')
  assert.deepEqual(names(), ['save 1', 'save 2', 'save 3', 'after'])
})

test('a library that is closed meanwhile stays closed, whatever was still to be written', async (t) => {
  openTestLibrary(t)
  let tries = 0
  const write = writeWhole(true, function* (): Steps<void> {
    tries += 1
    add('lost')
    // Only after its last try would it be written in one go.
    setImmediate(tries < 3 ? () => add('save') : closeDb)
    passTime()
    yield
  })
  await assert.rejects(write, /closed/)
  assert.deepEqual([tries, isDbOpen()], [3, false])
  assert.deepEqual(names(), ['save', 'save'])
})

test('where long writes come to nothing, the journal doesn’t grow with each save of others', async (t) => {
  openTestLibrary(t)
  const pagesBeforeEmptying = () =>
    getDb().prepare('PRAGMA wal_autocheckpoint').get()?.wal_autocheckpoint
  await holdAside(async () => {
    await writeTwo(() => {})
    assert.equal(pagesBeforeEmptying(), 0)
    assert.equal(await writeTwo(() => add('save')), null)
    assert.equal(pagesBeforeEmptying(), 1000)
  })
})
