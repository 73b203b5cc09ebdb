/*
 * Runs whole sync passes against a test folder whose pages of this computer are spoilt, held back,
 * or written by a second copy of it. Outcomes are read from the issue codes a pass returns, from
 * the lines in the folder, and from `seq` in the sync row, which stays put as long as no line is
 * added. Mocks that throw a `LocationError` play files that can't be read or written.
 */
import assert from 'node:assert/strict'
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createFolder, getFolders } from '../../../library/folders.ts'
import { removeLibraryFromThisPc } from '../../../library/removeLibrary.ts'
import { getDb } from '../../../storage/database.ts'
import { noteSyncedBefore } from '../../../storage/syncedBefore.ts'
import { SharedFolder } from '../../folder/sharedFolder.ts'
import { pagePath, ZERO64 } from '../../format/layout.ts'
import { pageName, utcDay } from '../../format/pages.ts'
import { LocationError } from '../../host.ts'
import { syncLibrary } from '../../pass.ts'
import { getSyncRow, updateSyncRow } from '../../store/syncRow.ts'
import { folderChange, onRead, openTestFolder, TEAM } from '../testFolder.ts'

test('own pages that are gone, cut or changed are put back', async (t) => {
  const { root, pc, sync, written } = await openTestFolder(t)
  createFolder({ name: 'a', parentId: null }, TEAM)
  await sync()
  const [{ page }] = written()
  const file = join(root, pagePath(pc.deviceId, page))
  const bytes = readFileSync(file)
  for (const spoil of [
    () => rmSync(file),
    () => writeFileSync(file, bytes.subarray(0, 400)),
    () => writeFileSync(file, ''),
    () => writeFileSync(file, '\n'.repeat(10_000)),
    // Spelt otherwise, a signature isn't one: else anybody could make this pass for a second computer.
    () => writeFileSync(file, bytes.toString().replaceAll('=="}', '"}')),
  ]) {
    spoil()
    // One pass both notices and repairs: a removed file is left over in `missing`, a spoilt one
    // compares unequal to the stored copy, and both end in `putOwnPage`.
    assert.deepEqual(await sync(), [])
    assert.ok(readFileSync(file).equals(bytes))
  }
})

test('a folder that was emptied gets back what computers wrote that have left', async (t) => {
  const { dan, danPc, root, sign, sync, written } = await openTestFolder(t)
  danPc.add(folderChange('a', 'by Dan'))
  danPc.send()
  await sync()
  sign([{ type: 'remove-member', memberId: dan.memberId }])
  await sync()
  const sent = () => written()[0].lines.map(({ payload }) => payload.row.name ?? payload.kind)
  // Dan's page is still in the folder, so nothing of his needs to be sent again yet.
  assert.deepEqual(sent(), ['ack', 'ack'])
  for (const name of readdirSync(root)) rmSync(join(root, name), { recursive: true })
  for (const _pass of [1, 2]) await sync()
  assert.deepEqual(sent(), ['ack', 'ack', 'by Dan'])
})

test('a page that the folder doesn’t take follows with the next pass', async (t) => {
  const { sync, written } = await openTestFolder(t)
  await sync()
  const { mock } = t.mock.method(SharedFolder.prototype, 'write', async () => {
    throw new LocationError('io', 'The disk is full.')
  })
  createFolder({ name: 'a', parentId: null }, TEAM)
  // `putOwnPage` catches the error and notes the path as not available, so the pass still ends
  // normally. The new line is already stored in the database, while the folder's copy keeps its 1
  // line until a later pass can replace it.
  for (const _pass of [1, 2]) assert.deepEqual(await sync(), ['waiting-for-cloud'])
  assert.equal(written()[0].lines.length, 1)
  mock.restore()
  assert.deepEqual(await sync(), [])
  assert.equal(written()[0].lines.length, 2)
})

test('a computer restored from a backup writes nothing before it has seen its newer pages', async (t) => {
  const { pc, otherPc, sync } = await openTestFolder(t)
  await sync()
  const before = otherPc(pc)
  for (const name of ['a', 'b']) before.add(folderChange(name, name))
  const page = '9031-01-01-0001'
  before.send(page, before.lines.slice(1))
  const { mock } = onRead(t, pagePath(pc.deviceId, page), async () => {
    throw new LocationError('not-available', 'Not yet.')
  })
  createFolder({ name: 'c', parentId: null }, TEAM)
  // No copy of this page is stored, so its known length counts as 0 and the listed size exceeds
  // it: `mayWrite` turns false, and the line for 'c' waits with `seq` still at 1.
  assert.deepEqual([await sync(), getSyncRow(TEAM)?.seq], [['waiting-for-cloud'], 1])
  mock.restore()
  // Once readable, the page shows a validly signed line that `sync_signed` doesn't hold, which
  // stops the computer for good instead of letting it go on from 1.
  assert.deepEqual([await sync(), getSyncRow(TEAM)?.seq], [['clone'], 1])
})

for (const [what, seq] of [
  ['in the place of its own', 1],
  ['after its own', 2],
] as const) {
  test(`a computer stops where the member list vouches for lines of another copy ${what}`, async (t) => {
    const { pc, sign, sync } = await openTestFolder(t)
    await sync()
    const copy = new Map([[pc.deviceId, { seq, hash: 'c'.repeat(64) }]])
    sign([{ type: 'rename', name: 'Copy' }], copy)
    assert.deepEqual([await sync(), getSyncRow(TEAM)?.seq], [['clone'], 1])
  })
}

test('a file among its own pages that never comes down keeps a computer from writing for a day', async (t) => {
  let now = new Date()
  const { pc, put, sync } = await openTestFolder(t, () => now)
  const path = pagePath(pc.deviceId, '9031-01-01-0001')
  put(path, 'anything')
  onRead(t, path, async () => {
    throw new LocationError('not-available', 'Not yet.')
  })
  assert.deepEqual([await sync(), getSyncRow(TEAM)?.seq], [['waiting-for-cloud'], 0])
  // The pass after 25 hours still writes nothing; the one 15 minutes later does. The issue is
  // reported all along, since the file is still unread: only the ban on writing ends.
  for (const [minutes, seq] of [
    [25 * 60, 0],
    [15, 1],
  ]) {
    now = new Date(now.getTime() + minutes * 60 * 1000)
    assert.deepEqual([await sync(), getSyncRow(TEAM)?.seq], [['waiting-for-cloud'], seq])
  }
})

test('a library may be taken off while a computer takes its own lines back', async (t) => {
  const { pc, root, sync, written } = await openTestFolder(t)
  await sync()
  const path = pagePath(pc.deviceId, written()[0].page)
  const bytes = readFileSync(join(root, path))
  // With its place in the lines forgotten, the computer has to read its own page back, and the
  // library is removed in the middle of that read.
  updateSyncRow(TEAM, { seq: 0, prev_hash: ZERO64, page: null, acked_epoch: 0 })
  onRead(t, path, async () => {
    await removeLibraryFromThisPc(TEAM)
    return bytes
  })
  assert.equal(await syncLibrary(TEAM), null)
})

test('a computer that joins again goes on once all of its lines have arrived', async (t) => {
  const today = new Date()
  let now = new Date(today.getTime() - 24 * 60 * 60 * 1000)
  const { pc, put, root, sync, written } = await openTestFolder(t, () => now)
  await sync()
  now = today
  createFolder({ name: 'a', parentId: null }, TEAM)
  await sync()
  noteSyncedBefore(getDb(), TEAM)
  updateSyncRow(TEAM, { seq: 0, prev_hash: ZERO64, page: null, acked_epoch: 0 })

  const last = pagePath(pc.deviceId, pageName(utcDay(today), 1))
  const bytes = readFileSync(join(root, last))
  rmSync(join(root, last))
  createFolder({ name: 'b', parentId: null }, TEAM)
  assert.deepEqual([await sync(), getSyncRow(TEAM)?.seq], [['gap'], 0])
  put(last, bytes)
  assert.deepEqual(await sync(), [])
  const lines = written().flatMap((page) => page.lines)
  assert.deepEqual(
    lines.map(({ seq, payload }) => [seq, payload.row.name ?? payload.kind]),
    [
      [1, 'ack'],
      [2, 'a'],
      [3, 'ack'],
      [4, 'b'],
    ],
  )
})

test('a computer whose keys are in use twice writes no more, but reads on', async (t) => {
  const { root, danPc, pc, otherPc, sync } = await openTestFolder(t)
  await sync()
  const copy = otherPc(pc)
  // Anybody can bring a line here that it wrote in another library.
  copy.add(folderChange('x', 'x'), { libraryId: 'another' })
  copy.send('9031-01-01-0001')
  assert.deepEqual(await sync(), [])

  // Leaves out the line for the other library, so that the next page holds just one that counts
  // here.
  copy.lines.length = 0
  copy.add(folderChange('x', 'x'))
  copy.send('9031-01-01-0002')
  danPc.add(folderChange('dan', 'dan'))
  danPc.send()
  createFolder({ name: 'a', parentId: null }, TEAM)
  assert.deepEqual(await sync(), ['clone'])
  // Also when the other copy’s page has gone again.
  rmSync(join(root, pagePath(pc.deviceId, '9031-01-01-0002')))
  // The stop is kept in the sync row, and `selfCheck` looks at that before any file.
  assert.deepEqual(await sync(), ['clone'])
  assert.deepEqual([getSyncRow(TEAM)?.stopped, getSyncRow(TEAM)?.seq], ['clone', 1])
  // 'a' was created here and never sent, 'dan' was read after the stop, and the copy's 'x' isn't
  // taken in.
  assert.deepEqual(
    getFolders(TEAM)
      .map(({ name }) => name)
      .sort(),
    ['a', 'dan'],
  )
})
