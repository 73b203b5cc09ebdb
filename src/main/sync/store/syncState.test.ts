import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createBlock } from '../../library/blocks/blocks.ts'
import { createFolder } from '../../library/folders.ts'
import { createVariable } from '../../library/variables/variables.ts'
import { getDb } from '../../storage/database.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { b64, newSymmetricKey } from '../format/crypto.ts'
import { versionHash } from '../format/records.ts'
import { byPc, foundLibrary, newPerson, nextVersion } from '../members/testTeam.ts'
import { openTestSync } from '../testHost.ts'
import { offPinnedChain, seenBoundaries } from './boundaries.ts'
import {
  clearIssue,
  clearIssuesExcept,
  clearIssuesWithPrefix,
  listIssues,
  raiseIssue,
} from './issues.ts'
import {
  dropEpochKeysAbove,
  loadChain,
  loadEpochKeys,
  loadSeenRecords,
  lostChanges,
  saveChain,
  saveEpochKeys,
} from './records.ts'
import { deleteSyncState, getSyncRow, insertSyncRow, updateSyncRow } from './syncRow.ts'

const hex = (digit: string) => digit.repeat(64)

test('a chain is kept with the changes behind it, also what it lost', async (t) => {
  await openTestSync(t)
  const ana = newPerson()
  const { lib, first } = foundLibrary(ana)
  const rename = (name: string) => [{ type: 'rename' as const, name }]
  const mine = nextVersion(lib, first, byPc(ana.pcs[0]), rename('A')).record
  const winner = nextVersion(lib, first, byPc(ana.pcs[0]), rename('B')).record
  insertSyncRow('L', 'S', null)
  const head = () => {
    const { head_version: version, head_hash: hash } = getSyncRow('L')!
    return { version, hash }
  }

  saveChain('L', [first.record, mine], [], new Map([[versionHash(mine), rename('A')]]))
  saveChain('L', [first.record, mine])
  assert.deepEqual(loadChain('L'), [first.record, mine])
  saveChain('L', [first.record, winner], [mine])
  assert.deepEqual(loadChain('L'), [first.record, winner])
  assert.deepEqual(head(), { version: 2, hash: versionHash(winner) })
  assert.deepEqual(lostChanges('L'), [{ record: mine, ops: rename('A') }])
  assert.deepEqual([...loadSeenRecords('L').values()], [first.record, winner, mine])

  // Undone with what it was part of, and not remembered from it.
  const undone = () =>
    withTransaction(getDb(), () => {
      saveChain('L', [first.record])
      assert.equal(loadChain('L').length, 1)
      throw new Error('undone')
    })
  assert.throws(undone, /undone/)
  assert.deepEqual(loadChain('L'), [first.record, winner])

  saveChain('L', [])
  assert.deepEqual([loadChain('L'), head()], [[], { version: 0, hash: null }])
})

test('the library’s keys lie encrypted, and one that can’t be read is asked for again', async (t) => {
  await openTestSync(t)
  const [one, two, other] = [newSymmetricKey(), newSymmetricKey(), newSymmetricKey()]
  const stored = () =>
    getDb()
      .prepare('SELECT key FROM sync_epoch_keys ORDER BY epoch')
      .all()
      .map(({ key }) => key)
  const texts = () => Array.from(loadEpochKeys('L'), ([epoch, key]) => `${epoch} ${b64(key)}`)

  saveEpochKeys(
    'L',
    new Map([
      [1, one],
      [2, two],
    ]),
  )
  const before = stored()
  assert.ok(
    before.every((key) => !String(key).includes(b64(one)) && !String(key).includes(b64(two))),
  )
  saveEpochKeys(
    'L',
    new Map([
      [1, one],
      [2, other],
    ]),
  )
  assert.equal(stored()[0], before[0])
  assert.deepEqual(texts(), [`1 ${b64(one)}`, `2 ${b64(other)}`])

  getDb().exec("UPDATE sync_epoch_keys SET key = 'enc:v1:AAAA' WHERE epoch = 1")
  assert.deepEqual(texts(), [`2 ${b64(other)}`])
  saveEpochKeys('L', new Map([[1, one]]))
  dropEpochKeysAbove('L', 1)
  assert.deepEqual(texts(), [`1 ${b64(one)}`])
})

test('a row takes the columns that a patch names', async (t) => {
  await openTestSync(t)
  insertSyncRow('L', 'S', null)
  assert.throws(() => insertSyncRow('M', 'S', null), /UNIQUE/)
  updateSyncRow('L', { seq: 3, stopped: 'clone', member_id: undefined })
  updateSyncRow('L', {})
  const { seq, stopped, member_id, prev_hash } = getSyncRow('L')!
  assert.deepEqual(
    { seq, stopped, member_id, prev_hash },
    { seq: 3, stopped: 'clone', member_id: null, prev_hash: hex('0') },
  )
})

test('only the times of what is still here outlive a library’s state, and that blocks are gone for good', async (t) => {
  await openTestSync(t)
  const db = getDb()
  const block = createBlock({ name: 'A', type: 'x', content: '' })
  const folder = createFolder({ name: 'F', parentId: null })
  const variable = createVariable({ name: 'v', value: '' })
  const clocks = [
    ['block', block.id],
    ['folder', folder.id],
    ['rating', `${block.id}:member`],
    ['part', `${variable.id}:value`],
    ['gone', 'purged'],
  ]
  const insert = db.prepare(`
    INSERT INTO sync_item_clock (library_id, kind, item_id, ts, device_id, row_hash)
    VALUES ('local', ?, ?, '', '', 'hash')`)
  for (const clock of [
    ...clocks,
    ['block', 'gone'],
    ['folder', block.id],
    ['rating', 'gone:member'],
    ['preference', 'theme'],
    // It went to another library before.
    ['gone', 'taken'],
    ['left', 'taken:block'],
  ]) {
    insert.run(...clock)
  }
  const left = () =>
    db
      .prepare('SELECT kind, item_id, row_hash FROM sync_item_clock ORDER BY rowid')
      .all()
      .map((row) => Object.values(row))

  insertSyncRow('local', 'S', null)
  raiseIssue('local', 'offline', 'folder', '')
  deleteSyncState('local', 'S')
  assert.deepEqual(
    left(),
    clocks.map((clock) => [...clock, 'hash']),
  )
  assert.deepEqual([getSyncRow('local'), listIssues('local')], [null, []])

  // In another folder's library nothing has been sent. When a part was changed before stays known.
  insertSyncRow('local', 'S', null)
  deleteSyncState('local', 'T')
  assert.deepEqual(
    left(),
    clocks.map((clock) => [...clock, ['part', 'gone'].includes(clock[0]) ? 'hash' : null]),
  )
})

test('an issue keeps its age while it is raised again', async (t) => {
  await openTestSync(t)
  t.mock.timers.enable({ apis: ['Date'], now: 1000 })
  raiseIssue('L', 'gap', 'pc', 'first')
  t.mock.timers.tick(1000)
  for (const key of ['a 1', 'a 2', 'b 1']) raiseIssue('L', 'altered', key, '')
  raiseIssue('L', 'gap', 'pc', 'second', 'detail')
  const [oldest] = listIssues('L')
  assert.deepEqual(
    [oldest.message, oldest.detail, Date.parse(oldest.first_seen), Date.parse(oldest.last_seen)],
    ['second', 'detail', 1000, 2000],
  )

  const keys = () => listIssues('L').map(({ key }) => key)
  clearIssuesWithPrefix('L', 'altered', ['a '])
  assert.deepEqual(keys(), ['pc', 'b 1'])
  clearIssuesExcept('L', 'altered', new Set(['b 1']))
  clearIssue('L', 'gap', 'another')
  assert.deepEqual(keys(), ['pc', 'b 1'])
  clearIssue('L', 'altered')
  clearIssue('L', 'gap', 'pc')
  assert.deepEqual(keys(), [])
})

test('a signer vouches for what it read, but for what contradicts an earlier pin', async (t) => {
  await openTestSync(t)
  const db = getDb()
  const [ana, ben] = [newPerson(), newPerson()]
  const [benPc] = ben.pcs.map((pc) => pc.deviceId)
  const { lib, first } = foundLibrary(ana)
  const versions = [first]
  for (const [seq, hash] of [
    [3, 'a'],
    [8, 'b'],
  ] as const) {
    const { record, ...rest } = nextVersion(lib, versions.at(-1)!, byPc(ana.pcs[0]), [])
    record.verified[benPc] = { seq, hash: hex(hash) }
    versions.push({ record, ...rest })
  }
  const chain = versions.map(({ record }) => record)
  const read = db.prepare("INSERT INTO sync_applied_changes VALUES ('L', ?, ?, ?)")
  read.run(benPc, 3, hex('a'))
  read.run(benPc, 8, hex('c'))
  db.prepare(
    "INSERT INTO sync_applied (library_id, device_id, last_seq, last_hash) VALUES ('L', ?, 9, ?)",
  ).run(benPc, hex('d'))
  insertSyncRow('L', 'S', null)

  const off = (through: number, skipped: number | null) =>
    offPinnedChain('L', chain, benPc, through, skipped)
  assert.deepEqual([off(9, null), off(7, null), off(9, 8)], [8, null, null])
  assert.deepEqual([...seenBoundaries('L', 'me')], [[benPc, { seq: 9, hash: hex('d') }]])
  updateSyncRow('L', { seq: 12, prev_hash: hex('e') })
  assert.deepEqual([...seenBoundaries('L', 'me', chain)], [['me', { seq: 12, hash: hex('e') }]])
})
