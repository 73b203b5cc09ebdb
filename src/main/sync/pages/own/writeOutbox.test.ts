import assert from 'node:assert/strict'
import { randomBytes, randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { LibraryRole } from '../../../../shared/items.ts'
import {
  createBlock,
  deleteBlock,
  getBlock,
  getBlocks,
  updateBlock,
} from '../../../library/blocks/blocks.ts'
import { createFolder, getFolders, updateFolder } from '../../../library/folders.ts'
import { moveBlock, movePrompt } from '../../../library/moves.ts'
import { createNote, getNotes } from '../../../library/notes.ts'
import { getPrompt, getPrompts } from '../../../library/prompts/prompts.ts'
import { createPromptFromCode } from '../../../library/prompts/saveFromCode.ts'
import { getDb } from '../../../storage/database.ts'
import { withoutSyncCapture } from '../../../storage/transactions.ts'
import { getSyncStatus } from '../../answers/syncStatus.ts'
import { enqueueNew, waitingCount } from '../../changes/items/outbox.ts'
import { SharedFolder } from '../../folder/sharedFolder.ts'
import { limits, PAGE_LIMIT_BYTES, pagePath, ZERO64 } from '../../format/layout.ts'
import { recordFileBytes, recordPath } from '../../format/records.ts'
import { LocationError } from '../../host.ts'
import { byPc, nextVersion } from '../../members/testTeam.ts'
import { listIssues } from '../../store/issues.ts'
import { updateSyncRow } from '../../store/syncRow.ts'
import { folderChange, onRead, openTestFolder, TEAM } from '../testFolder.ts'
import { saveOwnPage } from './ownPages.ts'

const waiting = () => getDb().prepare('SELECT count(*) AS rows FROM sync_outbox').get()?.rows
const block = { type: 'Task', name: 'B', content: 'text' }

test('a changed item becomes one line, after what it needs', async (t) => {
  const { sync, written } = await openTestFolder(t)
  await sync()
  const { id: blockId } = createBlock({ ...block, rating: 3 }, TEAM)
  for (const content of ['one', 'two', 'three']) updateBlock(blockId, { content }, TEAM)
  const parent = createFolder({ name: 'Parent', parentId: null }, TEAM)
  const folder = createFolder({ name: 'Folder', parentId: null }, TEAM)
  updateBlock(blockId, { folderId: folder.id }, TEAM)
  updateFolder(folder.id, { parentId: parent.id }, TEAM)
  assert.deepEqual(await sync(), [])

  const [{ lines }] = written()
  assert.deepEqual(
    lines.map(({ payload: { kind, id } }) => [kind, id]),
    [
      ['ack', '1'],
      ['folder', parent.id],
      ['folder', folder.id],
      ['block', blockId],
      ['rating', blockId],
    ],
  )
  assert.deepEqual(lines[3].payload.row.content, 'three')
  assert.deepEqual(
    lines.map(({ seq, prev }) => [seq, prev]),
    lines.map((_, index) => [index + 1, lines[index - 1]?.hash ?? ZERO64]),
  )
  assert.equal(waiting(), 0)
  await sync()
  assert.equal(written()[0].lines.length, 5)
})

test('what a library held before it was shared is sent with the first pass', async (t) => {
  const { sync, written } = await openTestFolder(t)
  withoutSyncCapture(getDb(), () => {
    const folder = createFolder({ name: 'Folder', parentId: null }, TEAM)
    createBlock({ ...block, folderId: folder.id, favorite: true }, TEAM)
  })
  for (const _pass of [1, 2]) await sync()
  const kinds = written()[0].lines.map(({ payload }) => payload.kind)
  assert.deepEqual(kinds, ['ack', 'folder', 'block', 'favorite'])
})

test('a computer says once which version it runs, and that it has a new key', async (t) => {
  const { dan, sign, sync, written } = await openTestFolder(t)
  const said = () =>
    written().flatMap(({ lines }) =>
      lines.map(({ epoch, payload }) => [epoch, payload.id, payload.row.appVersion]),
    )
  const version = 'BRINDLEWICK_TEST_APP_VERSION'
  t.after(() => delete process.env[version])
  process.env[version] = '1.0.0'
  for (const _pass of [1, 2]) await sync()
  assert.deepEqual(said(), [[1, '1', '1.0.0']])

  sign([{ type: 'remove-member', memberId: dan.memberId }])
  for (const _pass of [1, 2]) await sync()
  process.env[version] = '1.1.0'
  for (const _pass of [1, 2]) await sync()
  assert.deepEqual(said().slice(1), [
    [2, '2', '1.0.0'],
    [2, '2', '1.1.0'],
  ])
})

test('a large library fills page after page', async (t) => {
  const { root, pc, sync, written } = await openTestFolder(t)
  // The writer stops after a thousand items, and goes on when the others have been read.
  const gone = Array.from({ length: 1000 }, (_, n) => ({
    ...{ kind: 'block' as const, id: `gone-${n}`, op: 'upsert' as const },
  }))
  enqueueNew(getDb(), TEAM, gone)
  for (let n = 0; n < 30; n++) {
    createBlock({ ...block, content: randomBytes(50_000).toString('hex') }, TEAM)
  }
  await sync()
  const pages = written()
  assert.deepEqual([pages.flatMap(({ lines }) => lines).length, waiting()], [31, 0])
  const sizes = pages.map(
    ({ page }) => readFileSync(join(root, pagePath(pc.deviceId, page))).length,
  )
  assert.ok(sizes.length > 2 && sizes.every((size) => size < PAGE_LIMIT_BYTES + 1000), `${sizes}`)
  assert.ok(
    sizes.slice(0, -1).every((size) => size > PAGE_LIMIT_BYTES / 2),
    `${sizes}`,
  )
})

test('each day begins a page', async (t) => {
  let now = new Date('2031-01-09T23:00:00.000Z')
  const { sync, written } = await openTestFolder(t, () => now)
  await sync()
  createFolder({ name: 'a', parentId: null }, TEAM)
  await sync()
  now = new Date('2031-01-10T01:00:00.000Z')
  createFolder({ name: 'b', parentId: null }, TEAM)
  await sync()
  assert.deepEqual(
    written().map(({ page, lines }) => [page, lines.length]),
    [
      ['2031-01-09-0001', 2],
      ['2031-01-10-0001', 1],
    ],
  )
})

test('a line has the time of its edit, later only than what was known of the item', async (t) => {
  const now = new Date('2031-01-09T12:00:00.000Z')
  const { danPc, sync, written } = await openTestFolder(t, () => now)
  danPc.add(folderChange('a', 'a'), { ts: '2031-01-09T12:30:00.000Z' })
  danPc.add(folderChange('b', 'b'), { ts: '2031-01-10T18:00:00.000Z' })
  danPc.send('2031-01-10-0001')
  assert.deepEqual(await sync(), ['clock'])
  const madeAt = (name: string, at: string) => {
    const { id } = createFolder({ name, parentId: null }, TEAM)
    getDb().prepare('UPDATE sync_outbox SET created_at = ? WHERE item_id = ?').run(at, id)
  }
  madeAt('while the folder was away', '2031-01-02T00:00:00.000Z')
  madeAt('while the clock was ahead', '2032-01-01T00:00:00.000Z')
  updateFolder('b', { name: 'mine' }, TEAM)
  await sync()
  const times = written()[0].lines.map(({ ts }) => ts)
  assert.deepEqual(times.slice(1), [
    '2031-01-02T00:00:00.000Z',
    '2031-01-09T12:00:00.000Z',
    '2031-01-10T18:00:00.001Z',
  ])
})

test('an item that can’t be sent stays until it can, and holds up no other', async (t) => {
  const { sync, written } = await openTestFolder(t)
  t.mock.property(limits, 'textBytes', 3000)
  await sync()
  const content = randomBytes(3000).toString('hex')
  const [damaged, large, deleted] = ['damaged', 'large', 'deleted'].map((name) =>
    createBlock({ ...block, name }, TEAM),
  )
  const stored = getDb().prepare('SELECT content FROM blocks WHERE id = ?').get(damaged.id)!.content
  const store = getDb().prepare('UPDATE blocks SET content = ? WHERE id = ?')
  store.run('enc:v1:damaged', damaged.id)
  for (const { id } of [large, deleted]) updateBlock(id, { content }, TEAM)
  deleteBlock(deleted.id, TEAM)
  createFolder({ name: 'a', parentId: null }, TEAM)
  const sent = () => written()[0].lines.map(({ payload }) => payload.row.name ?? payload.kind)
  assert.deepEqual((await sync()).sort(), ['damaged', 'too-large'])
  // A deletion always leaves, without the text.
  assert.deepEqual(sent(), ['ack', 'block', 'a'])
  assert.equal(waitingCount(getDb(), TEAM), 2)

  store.run(stored, damaged.id)
  updateBlock(large.id, { content: 'less' }, TEAM)
  assert.deepEqual([await sync(), sent()], [[], ['ack', 'block', 'a', 'damaged', 'large']])
})

test('a day has only so many pages, and the rest follows on the next one', async (t) => {
  let now = new Date('2031-01-09T23:00:00.000Z')
  const { pc, sync, written } = await openTestFolder(t, () => now)
  await sync()
  const last = '2031-01-09-9999'
  const full = Buffer.alloc(PAGE_LIMIT_BYTES, 'x')
  saveOwnPage(getDb(), TEAM, pc.deviceId, last, Buffer.concat([Buffer.from('{}\n'), full]))
  updateSyncRow(TEAM, { page: last })
  createFolder({ name: 'a', parentId: null }, TEAM)
  assert.deepEqual([await sync(), waiting()], [['page-limit'], 1])
  now = new Date('2031-01-10T01:00:00.000Z')
  assert.deepEqual([await sync(), waiting()], [[], 0])
  assert.equal(written().at(-1)!.page, '2031-01-10-0001')
})

test('while the folder is read-only, changes wait here and those of the others arrive', async (t) => {
  const { danPc, sync, written } = await openTestFolder(t)
  await sync()
  danPc.add(folderChange('dan', 'dan'))
  danPc.send()
  createFolder({ name: 'a', parentId: null }, TEAM)
  const { mock } = t.mock.method(SharedFolder.prototype, 'probe', async () => {
    return { ok: true, writable: false, message: 'It is read-only.' }
  })
  assert.deepEqual([await sync(), waiting(), getFolders(TEAM).length], [['read-only'], 1, 2])
  assert.equal(getSyncStatus(TEAM).state, 'syncing')
  mock.restore()
  assert.deepEqual([await sync(), waiting(), written()[0].lines.length], [[], 0, 2])
})

test('a folder without space says so, and gets what waits once it has some', async (t) => {
  const { sync, written } = await openTestFolder(t)
  await sync()
  createFolder({ name: 'a', parentId: null }, TEAM)
  const { mock } = t.mock.method(SharedFolder.prototype, 'write', async () => {
    throw new LocationError('full', 'There is no space left.')
  })
  for (const _pass of [1, 2]) assert.deepEqual(await sync(), ['folder-full'])
  mock.restore()
  assert.deepEqual([await sync(), written()[0].lines.length], [[], 2])
})

test('what a removed computer had still to say stays here, and its person hears of it', async (t) => {
  const { dan, danPc, lib, pc, put, sign, sync } = await openTestFolder(t)
  const { memberId } = dan
  const handedOver = sign([
    { type: 'set-role', memberId, role: 'owner' },
    { type: 'transfer', memberId },
  ])
  await sync()
  createFolder({ name: 'a', parentId: null }, TEAM)
  const { record } = nextVersion(lib, handedOver, byPc(danPc.keys), [
    { type: 'revoke-device', deviceId: pc.deviceId },
  ])
  put(recordPath(record), recordFileBytes(record))
  danPc.add(folderChange('dan', 'dan'))
  danPc.send()
  assert.deepEqual((await sync()).sort(), ['cut-off', 'removed'])
  assert.deepEqual([waiting(), getFolders(TEAM).length], [1, 1])
})

test('who was removed to skip what never arrived learns what that was', async (t) => {
  const { dan, danPc, lib, pc, put, sign, sync, written } = await openTestFolder(t)
  const { memberId } = dan
  createBlock({ ...block, name: 'read' }, TEAM)
  await sync()
  const handedOver = sign([
    { type: 'set-role', memberId, role: 'owner' },
    { type: 'transfer', memberId },
  ])
  const [, again] = ['missing', 'again', 'arrived'].map((name) =>
    createBlock({ ...block, name }, TEAM),
  )
  await sync()
  updateBlock(again.id, { content: 'sent once more' }, TEAM)
  await sync()
  // Dan has the first block, and all lines behind the first one of "again".
  const lines = written()[0].lines.filter(({ payload }) => payload.kind === 'block')
  const through = lines.find(({ payload }) => payload.row.name === 'again')!.seq
  const { seq, hash } = lines.at(-1)!
  const { record } = nextVersion(
    lib,
    handedOver,
    byPc(danPc.keys),
    [{ type: 'abandon-gap', deviceId: pc.deviceId, through, behind: { seq, hash } }],
    new Map([[pc.deviceId, { seq, hash }]]),
  )
  put(recordPath(record), recordFileBytes(record))
  await sync()
  assert.match(listIssues(TEAM).find(({ code }) => code === 'cut-off')!.message, /\(missing\)/)
})

test('what a role can’t share waits for one that can', async (t) => {
  const { ana, dan, sign, sync, written } = await openTestFolder(t)
  const { id } = createBlock({ ...block, name: 'Letter' }, TEAM)
  const reply = createBlock({ ...block, name: 'Reply' }, TEAM)
  await sync()
  sign([
    { type: 'set-role', memberId: dan.memberId, role: 'owner' },
    { type: 'transfer', memberId: dan.memberId },
    { type: 'set-role', memberId: ana.memberId, role: 'reader' },
  ])
  updateBlock(id, { content: 'edited', rating: 5 }, TEAM)
  createNote('block', reply.id, { content: 'Too long' }, TEAM)
  assert.deepEqual(await sync(), ['not-shared'])
  assert.match(
    listIssues(TEAM)[0].message,
    /^2 changes you made in Team \(Letter and Reply\) .* is now Reader/,
  )
  const sent = () =>
    written()[0]
      .lines.slice(3)
      .map(({ payload }) => payload.kind)
  assert.deepEqual(sent(), ['rating'])
})

test('what was written before a computer heard of its new role waits for another one', async (t) => {
  const { ana, dan, sign, sync, written } = await openTestFolder(t)
  const { id } = createBlock({ ...block, name: 'Letter' }, TEAM)
  await sync()
  const seen = new Map([[ana.pcs[0].deviceId, { seq: 2, hash: written()[0].lines[1].hash }]])
  updateBlock(id, { content: 'edited' }, TEAM)
  await sync()
  const { memberId } = dan
  // Dan had read only what was there before the edit.
  sign([{ type: 'set-role', memberId, role: 'owner' }], new Map())
  sign([{ type: 'transfer', memberId }], new Map())
  sign([{ type: 'set-role', memberId: ana.memberId, role: 'reader' }], seen)
  assert.deepEqual(await sync(), ['not-shared'])
  assert.match(listIssues(TEAM)[0].message, /^1 change you made in Team \(Letter\) hasn’t/)
  assert.equal(written()[0].lines.length, 3)

  const all = new Map([[ana.pcs[0].deviceId, { seq: 3, hash: written()[0].lines[2].hash }]])
  sign([{ type: 'set-role', memberId: ana.memberId, role: 'editor' }], all)
  assert.deepEqual(await sync(), [])
  assert.equal(written()[0].lines.at(-1)?.payload.row.content, 'edited')
  const count = written()[0].lines.length
  await sync()
  assert.deepEqual([count, written()[0].lines.length], [4, 4])
})

for (const [what, answer] of [
  ['comes later', () => Promise.reject(new LocationError('not-available', ''))],
  ['is there by half', async () => new Uint8Array()],
] as const) {
  test(`what somebody took home before they heard that they may only read is in both libraries, and a page ${what}`, async (t) => {
    let later = 0
    const clock = () => new Date(Date.now() + later)
    const { ana, dan, danPc, sign, sync, written } = await openTestFolder(t, clock)
    const { memberId } = dan
    const setRole = (role: LibraryRole, seen?: Parameters<typeof sign>[1]) =>
      sign([{ type: 'set-role', memberId: ana.memberId, role }], seen)
    sign([{ type: 'set-role', memberId, role: 'owner' }])
    sign([{ type: 'transfer', memberId }])
    setRole('reader')
    setRole('editor')
    const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks: [block] })
    const mine = createPromptFromCode(
      { name: 'mine', description: '', tags: [], saveMode: 'dynamic', code },
      TEAM,
    )
    createNote('prompt', mine.id, { content: 'A comment' }, TEAM)
    const gone = createBlock({ ...block, name: 'gone' }, TEAM)
    await sync()
    moveBlock(gone.id, 'local')
    await sync()
    const [{ lines }] = written()
    const { row } = lines.find(({ payload }) => payload.kind === 'block')!.payload
    const change = { kind: 'block', op: 'upsert', id: randomUUID(), via: 'app', aiAssist: null }
    danPc.add({ ...change, row: { ...row, name: 'theirs', scoped_to_prompt_id: null } })
    danPc.send()
    await sync()
    createNote('block', change.id, { content: 'A comment on theirs' }, TEAM)
    await sync()
    const { seq, hash } = written().at(-1)!.lines.at(-1)!
    const seen = new Map([[ana.pcs[0].deviceId, { seq, hash }]])
    movePrompt(mine.id, 'local')
    // The others pass over what is written here, and not over what waits.
    await sync()
    moveBlock(change.id, 'local')
    setRole('reader', seen)
    const notHere = onRead(t, pagePath(danPc.keys.deviceId, '9031-01-01-0001'), answer)
    await sync()
    assert.ok(getPrompt(mine.id, TEAM), 'what can be had is back at once')
    notHere.mock.restore()
    later = 10 * 60 * 1000
    for (let pass = 0; pass < 2; pass++) {
      assert.deepEqual(await sync(), [])
      for (const library of ['local', TEAM]) {
        const [prompt, ...others] = getPrompts(library)
        assert.deepEqual(others, [])
        const [{ blockId }] = prompt.blockRefs!
        assert.equal(getBlock(blockId, library)?.content, 'text')
        assert.equal(getNotes('prompt', prompt.id, library).length, 1)
        const owners = getBlocks(library).map(({ name, scopedToPromptId }) => [
          name,
          scopedToPromptId,
        ])
        const more = library === TEAM ? {} : { gone: null }
        assert.deepEqual(Object.fromEntries(owners), { theirs: null, B: prompt.id, ...more })
      }
    }
    assert.ok(getPrompt(mine.id, TEAM))
    assert.equal(getNotes('block', change.id, TEAM).length, 1)
    assert.ok(getBlock(gone.id))

    // Nobody had read yet what this role allows again.
    setRole('editor', seen)
    await sync()
    const told = written().flatMap(({ lines }) => lines)
    const last = told.findLast(({ payload }) => payload.id === mine.id)!
    assert.equal(last.payload.op, 'upsert')
    assert.ok(told.every(({ payload, ts }) => payload.id !== mine.id || ts <= last.ts))
    await sync()
    assert.equal(written().flatMap(({ lines }) => lines).length, told.length)
  })
}
