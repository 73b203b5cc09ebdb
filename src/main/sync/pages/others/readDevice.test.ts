import assert from 'node:assert/strict'
import { utimesSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createBlock, getBlock, getBlocks, updateBlock } from '../../../library/blocks/blocks.ts'
import { deleteFolder } from '../../../library/deleteFolder.ts'
import { createFolder, getFolders, updateFolder } from '../../../library/folders.ts'
import { withBlockLibraryFields } from '../../../library/libraryFields.ts'
import { moveBlock, movePrompt } from '../../../library/moves.ts'
import { createPrompt, getPromptFilesWithText } from '../../../library/prompts/prompts.ts'
import { removeLibraryFromThisPc } from '../../../library/removeLibrary.ts'
import type { Connection } from '../../../storage/connection.ts'
import { getDb } from '../../../storage/database.ts'
import { pauses } from '../../../storage/longTransaction.ts'
import { withoutSyncCapture } from '../../../storage/transactions.ts'
import { getSyncStatus } from '../../answers/syncStatus.ts'
import { takeLine } from '../../changes/testPcs.ts'
import { takeLeftOut } from '../../flows/takeLeftOut.ts'
import { SharedFolder } from '../../folder/sharedFolder.ts'
import { limits, pagePath } from '../../format/layout.ts'
import { sHash } from '../../format/pages.ts'
import { recordFileBytes, recordPath, versionHash } from '../../format/records.ts'
import { LocationError } from '../../host.ts'
import type { MemberListOp } from '../../members/operations.ts'
import {
  addMember,
  attachPc,
  byPc,
  byPerson,
  newPc,
  newPerson,
  nextVersion,
} from '../../members/testTeam.ts'
import { syncLibrary } from '../../pass.ts'
import { listIssues } from '../../store/issues.ts'
import { getSyncRow, updateSyncRow } from '../../store/syncRow.ts'
import { folderChange, onRead, openTestFolder, TEAM } from '../testFolder.ts'
import { memory } from './pageIndex.ts'
import { longRead } from './readDevice.ts'
import { takePassTally } from './tally.ts'

const names = () =>
  getFolders(TEAM)
    .map(({ name }) => name)
    .sort()
    .join()

const DAY_MS = 24 * 60 * 60 * 1000

test('who joins after the owner has sent everything again reads it as its authors’', async (t) => {
  const { lib, dan, otherPc, sign, sync, written } = await openTestFolder(t)
  const eva = newPerson()
  sign([addMember(lib, eva, 'owner')])
  // In the folder, the owner's files stand first.
  const [owner, author] = [dan, eva].sort((a, b) =>
    a.pcs[0].deviceId < b.pcs[0].deviceId ? -1 : 1,
  )
  const { memberId } = owner
  if (owner === dan) sign([{ type: 'set-role', memberId, role: 'owner' }])
  createBlock({ type: 'Role', name: 'b', content: 'text' }, TEAM)
  await sync()
  const { payload, ts } = written()
    .flatMap(({ lines }) => lines)
    .at(-1)!
  sign([{ type: 'transfer', memberId }])
  for (const [person, later] of [
    [author, 0],
    [owner, 1],
  ] as const) {
    const pc = otherPc(person.pcs[0])
    pc.add({ ...payload, id: 'new' }, { ts: new Date(Date.parse(ts) + later).toISOString() })
    pc.send()
  }
  await sync()
  const [{ createdBy, updatedBy }] = withBlockLibraryFields([getBlock('new', TEAM)!])
  const { deviceId } = author.pcs[0]
  assert.deepEqual([createdBy, updatedBy], [deviceId, deviceId])
})

const rename = (name: string) => folderChange('folder', name)

test('lines are taken in their order, and wait where one is missing', async (t) => {
  const { danPc, sync } = await openTestFolder(t)
  const [a, b, c, d] = ['a', 'b', 'c', 'd'].map((name) => danPc.add(folderChange(name, name)))
  danPc.send('9031-01-01-0001', [a])
  danPc.send('9031-01-01-0003', [d])
  assert.deepEqual([await sync(), names()], [['gap'], 'a'])
  danPc.send('9031-01-01-0002', [b, c])
  assert.deepEqual([await sync(), names()], [[], 'a,b,c,d'])
})

test('pages that don’t fit into the memory are read again when their turn comes', async (t) => {
  const { danPc, sync } = await openTestFolder(t)
  t.mock.property(memory, 'maxBytes', 1)
  const lines = ['a', 'b', 'c', 'd'].map((name) => danPc.add(folderChange(name, name)))
  danPc.send('9031-01-01-0001', lines.slice(0, 2))
  danPc.send('9031-01-01-0002', lines.slice(2))
  assert.deepEqual([await sync(), names()], [[], 'a,b,c,d'])
})

test('however much somebody writes behind a missing line, only the nearest lines are known until it comes', async (t) => {
  const { danPc, sync } = await openTestFolder(t)
  t.mock.property(memory, 'maxLines', 2)
  const { mock } = t.mock.method(SharedFolder.prototype, 'read')
  const pagesRead = () =>
    mock.calls.filter((call) => call.arguments[0].includes(danPc.keys.deviceId)).length
  const lines = Array.from({ length: 12 }, (_, at) => danPc.add(folderChange(`${at}`, `${at}`)))
  for (let page = 1; page < 6; page++) {
    danPc.send(`9031-01-01-000${page}`, lines.slice(2 * page, 2 * page + 2))
  }
  assert.deepEqual([await sync(), names()], [['gap'], ''])
  assert.deepEqual([await sync(), names(), pagesRead()], [['gap'], '', 5])
  // A clock that was put back: the first page doesn't stand first.
  danPc.send('9031-01-02-0001', lines.slice(0, 2))
  assert.deepEqual([await sync(), getFolders(TEAM).length], [[], 12])
})

test('whoever copies somebody’s later lines in front of the next one keeps nobody from reading that', async (t) => {
  t.mock.property(memory, 'maxLines', 2)
  const { danPc, put, sync } = await openTestFolder(t)
  for (const name of ['a', 'b', 'c']) danPc.add(folderChange(name, name))
  danPc.send()
  const later = danPc.lines.slice(1)
  for (let copy = 1; copy <= 9; copy++) {
    const page = `2030-01-01-000${copy}`
    const text = new TextDecoder().decode(danPc.page(page, later))
    put(pagePath(danPc.keys.deviceId, page), text.replace('"firstSeq":2', '"firstSeq":1'))
  }
  await sync()
  assert.equal(names(), 'a,b,c')
})

test('a page that grows is read on from its end', async (t) => {
  const { danPc, sync } = await openTestFolder(t)
  danPc.add(folderChange('a', 'a'))
  const b = danPc.add(folderChange('b', 'b'), { record: '0'.repeat(64) })
  danPc.send()
  assert.deepEqual([await sync(), names()], [['gap', 'record-waiting'], 'a'])
  danPc.add(folderChange('c', 'c'))
  danPc.send()
  assert.deepEqual([await sync(), names()], [['gap', 'record-waiting'], 'a'])
  assert.equal(danPc.lines[1], b)
})

test('a member list that never comes holds up what has to be sent again for a day at most', async (t) => {
  let now = new Date()
  const { danPc, sync } = await openTestFolder(t, () => now)
  danPc.add(folderChange('a', 'a'), { record: '0'.repeat(64) })
  danPc.send()
  await sync()
  updateSyncRow(TEAM, { reemit: 1 })
  await sync()
  assert.equal(getSyncRow(TEAM)?.reemit, 1)
  getDb().exec(`UPDATE sync_issues SET first_seen = '2021-01-01T00:00:00.000Z'
    WHERE code = 'record-waiting'`)
  now = new Date(now.getTime() + 15 * 60 * 1000)
  await sync()
  assert.equal(getSyncRow(TEAM)?.reemit, 0)
})

test('a page that goes back to an old state while it is read is read again', async (t) => {
  const { danPc, sync } = await openTestFolder(t)
  danPc.add(folderChange('a', 'a'))
  const page = '9031-01-01-0001'
  const old = danPc.page(page, danPc.lines)
  danPc.add(folderChange('b', 'b'))
  danPc.send(page)
  // It is listed as it is, and comes back with the same time.
  const { mock } = onRead(t, pagePath(danPc.keys.deviceId, page), async () => old)
  assert.deepEqual([await sync(), names()], [[], 'a'])
  mock.restore()
  assert.deepEqual([await sync(), names()], [[], 'a,b'])
})

test('a page that has its size and time before its text is read when the text is there', async (t) => {
  const { danPc, put, root, sync } = await openTestFolder(t)
  for (const name of ['a', 'b']) danPc.add(folderChange(name, name))
  const page = '9031-01-01-0001'
  const path = pagePath(danPc.keys.deviceId, page)
  const bytes = Buffer.from(danPc.page(page, danPc.lines))
  const middle = bytes.indexOf('\n', bytes.indexOf('\n') + 1) + 1
  for (const [arrived, expected] of [
    [0, ''],
    [middle, 'a'],
    [bytes.length, 'a,b'],
  ] as const) {
    put(path, Buffer.concat([bytes.subarray(0, arrived), Buffer.alloc(bytes.length - arrived)]))
    utimesSync(join(root, path), 1_900_000_000, 1_900_000_000)
    assert.deepEqual([await sync(), names()], [[], expected])
  }
})

test('the primary owner hears of a line that is missing for a day, until it is another one', async (t) => {
  let now = new Date('2031-01-09T12:00:00.000Z')
  const { danPc, sync } = await openTestFolder(t, () => now)
  const lines = ['a', 'b', 'c', 'd', 'e'].map((name) => danPc.add(folderChange(name, name)))
  danPc.send('2031-01-01-0001', [lines[0], lines[2], lines[4]])
  assert.deepEqual(await sync(), ['gap'])
  // It was off, and the cloud program has only begun.
  now = new Date('2031-01-10T12:00:00.000Z')
  assert.deepEqual(await sync(), ['gap'])
  now = new Date('2031-01-10T12:15:00.000Z')
  assert.deepEqual((await sync()).sort(), ['gap', 'gap-overdue'])
  danPc.send('2031-01-01-0002', [lines[1]])
  assert.deepEqual([await sync(), names()], [['gap'], 'a,b,c'])
})

for (const [code, issues] of [
  ['io', ['offline']],
  ['not-available', []],
] as const) {
  test(`what an older version passed over is taken after an update, also if that is cut short: ${code}`, async (t) => {
    const { ana, lib, otherPc, sign, sync } = await openTestFolder(t)
    const { id } = createBlock({ type: 'Task', name: 'B', content: 'text' }, TEAM)
    const anasOther = otherPc(newPc())
    sign([attachPc(lib, ana, anasOther.keys)])
    const mark = { kind: 'favorite', op: 'upsert', id, row: { value: true } }
    anasOther.add({ ...mark, via: 'app', aiAssist: null })
    anasOther.send()
    await sync()
    withoutSyncCapture(getDb(), () => {
      getDb().exec(`UPDATE blocks SET favorite = 0;
        DELETE FROM sync_item_clock WHERE kind = 'favorite'`)
      updateSyncRow(TEAM, { mirror_sent: 0 })
    })

    const path = pagePath(anasOther.keys.deviceId, '9031-01-01-0001')
    const { mock } = onRead(t, path, async () => {
      throw new LocationError(code, 'It can’t be had.')
    })
    assert.deepEqual(await sync(), issues)
    assert.deepEqual(await sync(), issues)
    mock.restore()
    await sync()
    assert.equal(getBlock(id, TEAM)?.favorite, true)
  })
}

test('what is read again still needs its author’s right', async (t) => {
  const { dan, danPc, sign, sync } = await openTestFolder(t)
  sign([{ type: 'set-role', memberId: dan.memberId, role: 'reader' }])
  const at = '2031-01-01T00:00:00.000Z'
  const times = { created_at: at, updated_at: at }
  const row = { prompt_id: 'skill', path: 'a.md', kind: 'text', content: 'x', bytes: 1, ...times }
  const file = {
    kind: 'skillFile',
    op: 'upsert',
    id: 'file',
    row: { ...row, linked_prompt_id: null },
  }
  danPc.add({ ...file, via: 'app', aiAssist: null })
  danPc.send()
  await sync()
  updateSyncRow(TEAM, { skill_files_seen: 0 })
  assert.deepEqual(await sync(), ['not-allowed'])
  assert.equal(getDb().prepare('SELECT count(*) AS files FROM sync_early_files').get()!.files, 0)
})

test('two copies of a computer are told apart by what the member list has pinned', async (t) => {
  const { danPc, otherPc, sign, sync } = await openTestFolder(t)
  const copy = otherPc(danPc.keys)
  danPc.add(rename('one'))
  danPc.send()
  await sync()
  copy.add(rename('copy of one'))
  copy.add(rename('copy of two'))
  copy.send('9031-01-01-0002')
  assert.deepEqual([await sync(), names()], [['fork'], 'one'])
  // Nobody else can take it any more, so it was sent on.
  const sent = getDb().prepare("SELECT seq FROM sync_signed WHERE kind = 'folder'").all()
  assert.equal(sent.length, 1)

  // From now on, the first line is the one that was read here.
  sign([{ type: 'rename', name: 'Pinned' }])
  danPc.add(rename('two'))
  danPc.send()
  assert.deepEqual([await sync(), names()], [[], 'two'])
})

test('what was written under a dropped member list is passed over, and what follows is read', async (t) => {
  const { ana, danPc, lib, pc, put, sign, sync } = await openTestFolder(t)
  const eva = newPerson()
  const before = sign([addMember(lib, eva, 'editor')])
  const remove = [{ type: 'remove-member', memberId: eva.memberId } as const]
  // Each has its own key for the time after Eva.
  const [dropped, followed] = [byPc(pc), byPerson(ana)].map(
    (signer) => nextVersion(lib, before, signer, remove).record,
  )
  for (const record of [dropped, followed]) put(recordPath(record), recordFileBytes(record))
  danPc.add(folderChange('a', 'a'))
  danPc.add(folderChange('b', 'b'), { record: versionHash(dropped), epoch: 2 })
  danPc.add(folderChange('c', 'c'), { record: versionHash(followed) })
  danPc.send()
  await sync()
  assert.equal(names(), 'a,c')
})

test('of a computer that was lost, lines that never came are passed over', async (t) => {
  const { danPc, dan, lib, otherPc, sign, sync } = await openTestFolder(t)
  const lost = otherPc(newPc())
  sign([attachPc(lib, dan, lost.keys)])
  const lines = ['a', 'b', 'c', 'd'].map((name) => lost.add(folderChange(name, name)))
  lost.send('9031-01-01-0001', [lines[0], lines[3]])
  assert.deepEqual([await sync(), names()], [['gap'], 'a'])

  const { deviceId } = lost.keys
  sign([{ type: 'revoke-device', deviceId }])
  sign([{ type: 'abandon-gap', deviceId, through: 3 }])
  danPc.add(rename('dan'))
  danPc.send()
  // The last line was written before the computer was revoked, but nobody had read it by then.
  assert.deepEqual([await sync(), names()], [['left-out'], 'a,dan'])
})

test('what somebody had read before the others gave up waiting for it, they send on', async (t) => {
  const { danPc, sign, sync, written } = await openTestFolder(t)
  const lines = ['a', 'b', 'c'].map((name) => danPc.add(folderChange(name, name)))
  danPc.send()
  await sync()
  const sent = () => written().flatMap((page) => page.lines.map(({ payload }) => payload.id))
  const before = sent().length
  const behind = { seq: 3, hash: sHash(lines[2].s) }
  sign([{ type: 'abandon-gap', deviceId: danPc.keys.deviceId, through: 2, behind }])
  await sync()
  assert.deepEqual(sent().slice(before).sort(), ['2', 'a', 'b', 'c'])
  await sync()
  assert.equal(sent().length, before + 4)
})

test('an edit of what was moved away stays as a copy, also when its author is gone', async (t) => {
  const { danPc, lib, otherPc, sign, sync, written } = await openTestFolder(t)
  const eva = newPerson()
  sign([addMember(lib, eva, 'editor')])
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'first' }, TEAM)
  await sync()
  const { payload, ts: first } = written()[0].lines.find((line) => line.payload.id === id)!
  const inSeconds = (seconds: number) => new Date(Date.now() + seconds * 1000).toISOString()
  danPc.add({ ...payload, op: 'delete', row: {} }, { ts: inSeconds(1) })
  danPc.send()
  const evaPc = otherPc(eva.pcs[0])
  const ts = inSeconds(2)
  const times = { changedAt: { others: first, text: ts }, changedFrom: { text: first } }
  evaPc.add({ ...payload, ...times, row: { ...payload.row, content: 'Eva’s' } }, { ts })
  evaPc.send()
  await sync()
  sign([{ type: 'remove-member', memberId: eva.memberId }])
  await sync()
  await sync()
  assert.deepEqual(
    getBlocks(TEAM).map(({ name, content }) => [name, content]),
    [['b (edited while it was moved)', 'Eva’s']],
  )
})

test('what a role doesn’t allow is applied once it does', async (t) => {
  const { danPc, dan, sign, sync } = await openTestFolder(t)
  const { memberId } = dan
  sign([{ type: 'set-role', memberId, role: 'reader' }])
  danPc.add(rename('by a reader'))
  danPc.send()
  assert.deepEqual([await sync(), names()], [['not-allowed'], ''])
  // Signed by somebody who hadn't read the line, and so hasn't pinned it under the old role.
  sign([{ type: 'set-role', memberId, role: 'editor' }], new Map())
  assert.deepEqual([await sync(), names()], [[], 'by a reader'])
})

for (const [what, op] of [
  ['removed', (memberId) => ({ type: 'remove-member', memberId })],
  ['made a reader', (memberId) => ({ type: 'set-role', memberId, role: 'reader' })],
] as [string, (memberId: string) => MemberListOp][]) {
  test(`what somebody wrote before they were ${what} goes where it had been read, and can be taken in`, async (t) => {
    const { danPc, dan, sign, sync, written } = await openTestFolder(t)
    const { id } = createBlock({ type: 'Role', name: 'b', content: 'first' }, TEAM)
    await sync()
    const { payload } = written()
      .flatMap(({ lines }) => lines)
      .at(-1)!
    const present = () => [getBlock(id, TEAM)?.content, getBlock(id, TEAM)?.tags, names()]
    const dans = { ...payload, row: { ...payload.row, content: 'Dan’s' } }
    danPc.add(dans)
    danPc.add(folderChange('new', 'only his'))
    danPc.send()
    await sync()
    updateBlock(id, { tags: ['mine'] }, TEAM)
    await sync()
    assert.deepEqual(present(), ['Dan’s', ['mine'], 'only his'])

    // Signed by somebody who hadn't read the lines.
    sign([op(dan.memberId)], new Map())
    const issues = await sync()
    assert.deepEqual(present(), ['first', ['mine'], ''])
    if (what !== 'removed') return
    assert.ok(issues.includes('left-out'))
    const { detail } = listIssues(TEAM).find(({ code }) => code === 'left-out')!
    const { issues: left } = await takeLeftOut(TEAM, danPc.keys.deviceId, detail!)
    assert.deepEqual(present(), ['Dan’s', ['mine'], 'only his'])
    assert.ok(left.every(({ code }) => code !== 'left-out'))
  })
}

test('a change of the far future waits for it, and leaves room for the edits of today', async (t) => {
  let now = new Date()
  const { danPc, sync, written } = await openTestFolder(t, () => now)
  const inYears = (years: number) => new Date(Date.now() + years * 366 * DAY_MS).toISOString()
  danPc.add(rename('at the end of all times'), { ts: '9998-12-31T23:59:59.999Z' })
  danPc.add(folderChange('ahead', 'ahead'), { ts: inYears(10) })
  danPc.add(rename('today'))
  danPc.send()
  assert.deepEqual([await sync(), names()], [['clock'], 'ahead,today'])

  updateFolder('folder', { name: 'mine' }, TEAM)
  updateFolder('ahead', { name: 'mine too' }, TEAM)
  await sync()
  const times = written().flatMap(({ lines }) => lines.map(({ ts }) => ts))
  assert.ok(times.every((ts) => ts < inYears(11)))
  assert.equal(times.length, 3)

  now = new Date('9950-01-01T00:00:00.000Z')
  await sync()
  assert.equal(names(), 'at the end of all times,mine too')
})

test('a clock is blamed only where it is wrong, and no longer once it is right', async (t) => {
  const now = new Date('2031-01-09T12:00:00.000Z')
  const { danPc, sync } = await openTestFolder(t, () => now)
  const ahead = { ts: '2032-01-09T12:00:00.000Z' }
  danPc.add(folderChange('a', 'after an edit dated ahead'), ahead)
  danPc.send('2031-01-09-0001')
  assert.deepEqual(await sync(), [])
  danPc.add(folderChange('b', 'a wrong clock'), ahead)
  danPc.send('2032-01-09-0001', danPc.lines.slice(1))
  assert.deepEqual(await sync(), ['clock'])
  danPc.add(folderChange('c', 'put right'))
  danPc.send('2031-01-09-0002', danPc.lines.slice(2))
  assert.deepEqual(await sync(), [])
})

test('a change of an item that is in another library here waits until it isn’t', async (t) => {
  const { danPc, sync } = await openTestFolder(t)
  const { id } = createFolder({ name: 'mine', parentId: null })
  danPc.add(folderChange(id, 'moved'))
  danPc.send()
  assert.deepEqual([await sync(), names()], [['id-collision'], ''])
  assert.deepEqual([await sync(), names()], [['id-collision'], ''])
  await deleteFolder(id)
  assert.deepEqual([await sync(), names()], [[], 'moved'])
})

test('a Skill that comes from another library here has its files at once', async (t) => {
  const { danPc, sync, written } = await openTestFolder(t)
  const skill = { name: 's', description: '', saveMode: 'static', kind: 'skill' } as const
  const { id } = createPrompt({ ...skill, tags: [], files: [{ path: 'a.md', text: 'x' }] }, TEAM)
  await sync()
  const told = written()[0].lines.map(({ payload }) => payload)
  movePrompt(id, 'local', null, { includeBlocks: true })
  await sync()
  for (const payload of told) danPc.add(payload)
  danPc.send()
  assert.deepEqual(await sync(), ['id-collision'])
  const gone = { kind: 'prompt', op: 'delete', id, row: {}, via: 'app' }
  const ts = new Date(Date.now() + 1000).toISOString()
  const laptop = { deviceId: 'laptop', memberId: 'ana', ts, payload: JSON.stringify(gone) }
  takeLine('local', laptop, 'ana')
  assert.deepEqual(await sync(), [])
  assert.deepEqual(
    getPromptFilesWithText(id, TEAM)?.map(({ path }) => path),
    ['a.md'],
  )
})

test('an edit of what was taken home isn’t forgotten where an older deletion is read after it', async (t) => {
  const { lib, otherPc, danPc, sign, sync, written } = await openTestFolder(t)
  const eva = newPerson()
  sign([addMember(lib, eva, 'editor')])
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'text' }, TEAM)
  await sync()
  const { payload } = written()[0].lines.at(-1)!
  const ts = new Date(Date.now() - 1).toISOString() // before it is taken, also in the same millisecond
  moveBlock(id, 'local')
  await sync()
  const edit = { ...payload, changedAt: { others: ts }, changedFrom: {} }
  danPc.add(edit, { ts: new Date(Date.now() + 1000).toISOString() })
  danPc.send()
  assert.deepEqual(await sync(), ['id-collision'])
  const evaPc = otherPc(eva.pcs[0])
  evaPc.add({ kind: 'block', op: 'delete', id, row: {}, via: 'app', aiAssist: null }, { ts })
  evaPc.send()
  assert.deepEqual(await sync(), ['id-collision'])
})

test('what two people have taken home can be given back by both', async (t) => {
  const { danPc, sync, written } = await openTestFolder(t)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'text' }, TEAM)
  await sync()
  const { payload } = written()[0].lines.at(-1)!
  moveBlock(id, 'local')
  await sync()
  const taken = { kind: 'block', op: 'delete', id, row: {}, via: 'app', aiAssist: null }
  danPc.add(taken, { ts: new Date(Date.now() + 1000).toISOString() })
  danPc.add(payload, { ts: new Date(Date.now() + 2000).toISOString() })
  danPc.send()
  await sync()
  assert.deepEqual(await sync(), [])
  assert.deepEqual([getBlock(id, TEAM)?.content, getBlocks().length], ['text', 1])
})

test('stars that somebody gave an item before hearing where it went tell nobody anything', async (t) => {
  const { ana, lib, otherPc, sign, sync } = await openTestFolder(t)
  const other = newPc()
  sign([attachPc(lib, ana, other)])
  const { id } = createBlock({ type: 'Role', name: 'b', content: '' }, TEAM)
  await sync()
  moveBlock(id, 'local')
  await sync()
  const laptop = otherPc(other)
  laptop.add({ kind: 'rating', op: 'upsert', id, row: { value: 2 }, via: 'app', aiAssist: null })
  laptop.send()
  assert.deepEqual(await sync(), [])
})

test('however many changes somebody dates far ahead, few are looked at again', async (t) => {
  const { danPc, sync } = await openTestFolder(t)
  const ts = '9000-01-01T00:00:00.000Z'
  for (let count = 0; count < 1100; count++) danPc.add(folderChange('later', 'later'), { ts })
  danPc.send()
  await sync()
  const waiting = getDb().prepare('SELECT count(*) AS lines FROM sync_refused_live').get()
  assert.equal(waiting?.lines, limits.farAheadPerDevice)
})

test('of an item that is in another library here, the last changes wait, and all of its files', async (t) => {
  const { danPc, sync } = await openTestFolder(t)
  const skill = { saveMode: 'static', kind: 'skill' } as const
  const { id } = createPrompt({ ...skill, files: [], name: 's', description: '', tags: [] })
  const folder = createFolder({ name: 'mine', parentId: null })
  const at = '2031-01-01T00:00:00.000Z'
  const content = { kind: 'text', content: 'x', bytes: 1, linked_prompt_id: null }
  for (let count = 1; count <= 120; count++) {
    const ts = new Date(Date.parse(at) + count).toISOString()
    danPc.add(folderChange(folder.id, `moved ${count}`), { ts })
    const row = { ...content, prompt_id: id, path: `${count}.md`, created_at: at, updated_at: at }
    const file = { kind: 'skillFile', op: 'upsert', id: `file${count}`, row }
    danPc.add({ ...file, via: 'app', aiAssist: null })
  }
  danPc.send()
  await sync()
  const waiting = getDb().prepare('SELECT count(*) AS lines FROM sync_refused_live').get()
  assert.equal(waiting?.lines, limits.asidePerItem + 120)
  await deleteFolder(folder.id)
  await sync()
  assert.equal(names(), 'moved 120')
})

test('such a change also waits for the lines up to its pin', async (t) => {
  const { danPc, sign, sync } = await openTestFolder(t)
  const { id } = createFolder({ name: 'mine', parentId: null })
  const moved = danPc.add(folderChange(id, 'moved'))
  const { h, s } = danPc.add(folderChange('b', 'b'))
  danPc.send('9031-01-01-0001', [moved])
  await sync()
  sign([{ type: 'rename', name: 'Pinned' }], new Map([[h.deviceId, { seq: 2, hash: sHash(s) }]]))
  await deleteFolder(id)
  await sync()
  danPc.send()
  assert.deepEqual([await sync(), names()], [[], 'b,moved'])
})

for (const [where, minLines] of [
  ['among a few', longRead.minLines],
  ['among thousands', 1],
] as const) {
  test(`a change that can’t be applied holds up what follows it, and nothing before it: ${where}`, async (t) => {
    const { danPc, lib, otherPc, sign, sync } = await openTestFolder(t)
    t.mock.property(longRead, 'minLines', minLines)
    t.mock.method(console, 'warn', () => {})
    const eva = newPerson()
    sign([addMember(lib, eva, 'editor')])
    const evaPc = otherPc(eva.pcs[0])
    getDb().exec(`CREATE TRIGGER refuse BEFORE INSERT ON folders WHEN NEW.name = 'bad'
      BEGIN SELECT RAISE(ABORT, 'refused'); END`)
    for (const name of ['a', 'bad', 'c']) danPc.add(folderChange(name, name))
    evaPc.add(folderChange('e', 'e'))
    for (const pc of [danPc, evaPc]) pc.send()
    assert.deepEqual([await sync(), names()], [[], 'a,e'])
    assert.deepEqual([await sync(), names()], [['stuck'], 'a,e'])
    getDb().exec('DROP TRIGGER refuse')
    assert.deepEqual([await sync(), names()], [[], 'a,bad,c,e'])
  })
}

test('a pass that finds nothing new writes nothing: a long write of somebody else would begin anew', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.UTC(2031, 0, 2) })
  const { danPc, sync } = await openTestFolder(t)
  const [first, , third] = ['a', 'b', 'c'].map((name) => danPc.add(folderChange(name, name)))
  danPc.send('9031-01-01-0001', [first])
  for (const page of [null, [third]]) {
    if (page) danPc.send('9031-01-01-0002', page)
    await sync()
    await sync()
    const writes: string[] = []
    const db = getDb() as Connection
    db.beforeWrite = () => writes.push(String(new Error('A write').stack))
    assert.deepEqual(await sync(), page ? ['gap'] : [])
    db.beforeWrite = null
    assert.deepEqual(writes, [])
  }
})

for (const [how, most] of [
  ['once', 1],
  ['all the time', Infinity],
] as const) {
  test(`who saves something ${how} while a whole library is read loses nothing, and each line is taken once`, async (t) => {
    const { danPc, sync } = await openTestFolder(t)
    await sync()
    takePassTally(TEAM)
    t.mock.property(longRead, 'minLines', 1)
    t.mock.property(pauses, 'quietMs', 10)
    t.mock.property(pauses, 'longestMs', 100)
    for (let at = 0; at < 200; at++) danPc.add(folderChange(`${at}`, `${at}`))
    danPc.send()
    let saved = 0
    let seemsDone = false
    let isDone = false
    t.after(() => {
      isDone = true
    })
    const save = () => {
      if (isDone || saved === most) return
      const isReading = (getDb() as Connection).beforeWrite !== null
      seemsDone ||= isReading && getSyncStatus(TEAM).state === 'synced'
      if (isReading) createFolder({ name: `mine ${saved++}`, parentId: null })
      setImmediate(save)
    }
    save()
    assert.deepEqual(await sync(), [])
    isDone = true
    assert.deepEqual([seemsDone, getSyncStatus(TEAM).state], [false, 'synced'])
    assert.equal(takePassTally(TEAM).applied, 200)
    assert.deepEqual([getFolders(TEAM).length, getFolders('local').length], [200, saved])
  })
}

test('nothing comes back of a library that is taken off while it is read', async (t) => {
  const { danPc, sync } = await openTestFolder(t)
  await sync()
  danPc.add(folderChange('a', 'a'))
  danPc.send()
  onRead(t, pagePath(danPc.keys.deviceId, '9031-01-01-0001'), async () => {
    await removeLibraryFromThisPc(TEAM)
    return danPc.page('9031-01-01-0001', danPc.lines)
  })
  assert.equal(await syncLibrary(TEAM), null)
  assert.equal(names(), '')
})
