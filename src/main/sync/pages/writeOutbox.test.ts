/*
 * Checks what this computer writes into a shared folder, by running real syncs against a test
 * folder. A test changes items through the library functions, or adds another member's lines or a
 * new member list, then syncs and reads the pages back with `written`. What `sync` resolves to is
 * compared with the codes of the issues expected. Storage is shared by the helpers and the library
 * functions, so a change counts only after the next sync.
 */
import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createBlock, updateBlock } from '../../library/blocks/blocks.ts'
import { createFolder, updateFolder } from '../../library/folders.ts'
import { getDb } from '../../storage/database.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { PAGE_LIMIT_BYTES, pagePath, ZERO64 } from '../format/layout.ts'
import { listIssues } from '../store/issues.ts'
import { folderChange, openTestFolder, TEAM } from './testFolder.ts'

/**
 * Counts the rows of all libraries together, so 0 means that nothing at all is left to send.
 */
const waiting = () => getDb().prepare('SELECT count(*) AS rows FROM sync_outbox').get()?.rows
const block = { type: 'Task', name: 'B', content: 'text' }

test('a changed item becomes one line, after what it needs', async (t) => {
  const { sync, written } = await openTestFolder(t)
  await sync()
  const { id: blockId } = createBlock({ ...block, rating: 3 }, TEAM)
  // No sync runs between these edits, so they have to end up as one block line with the last text.
  for (const content of ['one', 'two', 'three']) updateBlock(blockId, { content }, TEAM)
  const parent = createFolder({ name: 'Parent', parentId: null }, TEAM)
  const folder = createFolder({ name: 'Folder', parentId: null }, TEAM)
  // The block goes into the folder before the folder goes under its parent, so the order of the
  // changes alone would not give the order expected below.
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
  // For the first line `lines[-1]` is undefined, so its `prev` has to be ZERO64; each later one
  // carries the hash of the line before it.
  assert.deepEqual(
    lines.map(({ seq, prev }) => [seq, prev]),
    lines.map((_, index) => [index + 1, lines[index - 1]?.hash ?? ZERO64]),
  )
  assert.equal(waiting(), 0)
  // With an empty outbox another sync must add no line: the page keeps its five.
  await sync()
  assert.equal(written()[0].lines.length, 5)
})

test('a large library fills page after page', async (t) => {
  const { root, pc, sync, written } = await openTestFolder(t)
  // 1500 bytes make 3000 hex characters, so 1500 blocks bring about 4.5 million characters, enough
  // for several pages.
  const content = randomBytes(1500).toString('hex')
  withTransaction(getDb(), () => {
    for (let n = 0; n < 1500; n++) createBlock({ ...block, content: `${n} ${content}` }, TEAM)
  })
  await sync()
  const pages = written()
  assert.deepEqual([pages.flatMap(({ lines }) => lines).length, waiting()], [1501, 0])
  const sizes = pages.map(
    ({ page }) => readFileSync(join(root, pagePath(pc.deviceId, page))).length,
  )
  // A page may pass the limit by less than 1000 bytes. The last one may be of any smaller size, so
  // only those before it must be more than half full.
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
  // `openTestFolder` was given a function that reads `now`, so this moves its clock past midnight
  // UTC.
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

test('a line is later than all that was written or seen, also where the clock is behind', async (t) => {
  const now = new Date('2031-01-09T12:00:00.000Z')
  const { danPc, sync, written } = await openTestFolder(t, () => now)
  danPc.add(folderChange('a', 'a'), { ts: '2031-01-09T12:30:00.000Z' })
  danPc.add(folderChange('b', 'b'), { ts: '2031-01-10T18:00:00.000Z' })
  danPc.send()
  assert.deepEqual(await sync(), ['clock'])
  createFolder({ name: 'c', parentId: null }, TEAM)
  updateFolder('b', { name: 'mine' }, TEAM)
  await sync()
  // `c` follows 13:00, the clock plus one hour, since the line for `b` is 30 hours ahead and
  // counts no further for other items. The edit of `b` must still be later than the 18:00 of the
  // line it changes.
  const [, c, b] = written()[0].lines
  // A clock that is wrong by more than an hour counts for its own items alone.
  assert.deepEqual([c.ts, b.ts], ['2031-01-09T13:00:00.001Z', '2031-01-10T18:00:00.001Z'])
})

test('what a role can’t share waits for one that can', async (t) => {
  const { ana, dan, sign, sync, written } = await openTestFolder(t)
  const { id } = createBlock(block, TEAM)
  await sync()
  sign([
    { type: 'set-role', memberId: dan.memberId, role: 'owner' },
    { type: 'transfer', memberId: dan.memberId },
    { type: 'set-role', memberId: ana.memberId, role: 'reader' },
  ])
  // One call makes two changes: a reader may still send the rating, while the text has to wait.
  updateBlock(id, { content: 'edited', rating: 5 }, TEAM)
  assert.deepEqual(await sync(), ['not-shared'])
  assert.match(listIssues(TEAM)[0].message, /^1 change you made in Team .* is now Reader/)
  const sent = () =>
    written()[0]
      .lines.slice(2)
      .map(({ payload }) => payload.kind)
  assert.deepEqual(sent(), ['rating'])
})
