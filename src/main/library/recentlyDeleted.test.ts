import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import type { EntityType } from '../../shared/items.ts'
import type { PromptInput } from '../../shared/schemas/prompts.ts'
import { getDb } from '../storage/database.ts'
import { applyLibraryRecord, createLibrary, updateLibrary } from '../storage/libraries.ts'
import { MANY_ITEMS } from '../storage/longTransaction.ts'
import { runAsClient } from '../storage/requestContext.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import { withTransaction } from '../storage/transactions.ts'
import { createBlock, deleteBlock, getBlock } from './blocks/blocks.ts'
import { deleteFolder } from './deleteFolder.ts'
import { createFolder } from './folders.ts'
import { moveBlock } from './moves.ts'
import { createNote } from './notes.ts'
import { createPrompt, deletePrompt, getPrompt } from './prompts/prompts.ts'
import {
  getRecentlyDeleted,
  purgeDeletedItems,
  purgeExpiredDeletions,
  restoreDeletedItem,
} from './recentlyDeleted.ts'

const DAY = 24 * 60 * 60 * 1000
const intro = { type: 'Intro', name: 'Hello', content: 'Hi' }

function openAt(t: TestContext, now: number) {
  const folder = openTestLibrary(t)
  t.mock.timers.enable({ apis: ['Date'], now })
  return folder
}

/** A dynamic prompt with as many blocks of its own. */
function promptWithBlocks(count: number, libraryId = 'local') {
  const blocks = Array.from({ length: count }, () => createBlock(intro, libraryId).id)
  const blockRefs = blocks.map((blockId) => ({ blockId, includeName: false, includeType: false }))
  const { id } = createPrompt(
    { name: 'Greeting', description: '', tags: [], saveMode: 'dynamic', blockRefs },
    libraryId,
  )
  for (const block of blocks) {
    getDb().prepare('UPDATE blocks SET scoped_to_prompt_id = ? WHERE id = ?').run(id, block)
  }
  return { id, blocks }
}

const listed = () => getRecentlyDeleted().map(({ entityType, id }) => [entityType, id])
const rowsLeft = (table: string) => getDb().prepare(`SELECT id FROM ${table}`).all().length

test('a prompt comes back with the blocks that were deleted with it', (t) => {
  openAt(t, 0)
  const { id, blocks } = promptWithBlocks(3)
  deleteBlock(blocks[2]!)
  t.mock.timers.tick(60_000)
  deletePrompt(id)
  const block = createBlock(intro).id
  deleteBlock(block)

  assert.deepEqual(listed(), [
    ['block', block],
    ['prompt', id],
  ])
  assert.equal(getRecentlyDeleted()[0]?.purgeAt, new Date(60_000 + 30 * DAY).toISOString())
  assert.equal(restoreDeletedItem('block', blocks[0]!), null)
  assert.equal(restoreDeletedItem('prompt', id)?.name, 'Greeting')
  assert.deepEqual(
    blocks.map((blockId) => getBlock(blockId) !== null),
    [true, true, false],
  )
  assert.equal(restoreDeletedItem('prompt', id), null)
})

test('a prompt brings back what it is made of and went with it, but for what is elsewhere by now', async (t) => {
  openAt(t, 0)
  const team = createLibrary({ name: 'Team' }).id
  const folderId = createFolder({ name: 'Work', parentId: null }, team).id
  const [used, moved] = ['Used', 'Moved', 'Other'].map(
    (name) => createBlock({ ...intro, name, folderId }, team).id,
  )
  const create = (name: string, parts: Partial<PromptInput>) =>
    createPrompt({ name, description: '', tags: [], saveMode: 'static', folderId, ...parts }, team)
      .id
  const made = (name: string, blockId: string) => {
    const blockRefs = [{ blockId, includeName: false, includeType: false }]
    return create(name, { saveMode: 'dynamic', blockRefs })
  }
  const steps = [made('Greeting', used!), made('Left', moved!)]
  const document = create('Terms', { format: 'markdown', staticText: 'Terms' })
  const files = [{ path: 'terms.md', documentId: document }]
  const skill = create('Skill', { kind: 'skill', staticText: 'Read them', files })
  const set = create('Morning', { saveMode: 'dynamic', format: 'set', promptIds: steps })
  await deleteFolder(folderId, { recursive: true }, team)
  restoreDeletedItem('block', moved!)
  moveBlock(moved!, 'local', null)

  for (const id of [set, skill]) restoreDeletedItem('prompt', id)
  const left = getRecentlyDeleted(team).map(({ name }) => name)
  assert.deepEqual(left.toSorted(), ['Left', 'Other'])
})

test('a block comes back into its folder, or to the top when that is gone', async (t) => {
  openTestLibrary(t)
  const folderId = createFolder({ name: 'Work', parentId: null }).id
  const { id, updatedAt } = createBlock({ ...intro, folderId })
  deleteBlock(id)
  assert.deepEqual(restoreDeletedItem('block', id), getBlock(id))
  assert.deepEqual([getBlock(id)?.folderId, getBlock(id)?.updatedAt], [folderId, updatedAt])
  deleteBlock(id)
  await deleteFolder(folderId)
  restoreDeletedItem('block', id)
  assert.equal(getBlock(id)?.folderId, null)
})

test('only an owner restores and purges, and never in a library hidden from an AI app', async (t) => {
  openTestLibrary(t)
  const library = createLibrary({ name: 'Team' })
  const { id } = createBlock(intro, library.id)
  deleteBlock(id, library.id)
  const item = { entityType: 'block' as EntityType, id }

  updateLibrary(library.id, { settings: { aiAppAccess: 'off' } })
  await runAsClient('mcp', async () => {
    assert.throws(() => restoreDeletedItem('block', id), { status: 404 })
    assert.deepEqual(await purgeDeletedItems([item]), { purged: 0, skipped: [] })
  })
  applyLibraryRecord(library.id, { ...library, role: 'editor' })
  assert.throws(() => restoreDeletedItem('block', id), { code: 'OWNER_ONLY' })
  assert.deepEqual(await purgeDeletedItems([item]), {
    purged: 0,
    skipped: [{ ...item, reason: 'owner-only' }],
  })
})

test('what other computers haven’t heard of is not removed yet, chosen or expired', async (t) => {
  const folder = openAt(t, 0)
  const { id, blocks } = promptWithBlocks(2)
  const alone = createBlock(intro).id
  deletePrompt(id)
  deleteBlock(alone)
  const note = getDb().prepare(`
    INSERT INTO sync_outbox (library_id, kind, item_id, op, created_at)
    VALUES ('local', 'block', ?, 'delete', '')`)
  getDb().prepare("UPDATE libraries SET location = ? WHERE id = 'local'").run(folder)
  note.run(blocks[0]!)

  const later = new Date(31 * DAY)
  assert.deepEqual(await purgeDeletedItems([{ entityType: 'prompt', id }]), {
    purged: 0,
    skipped: [{ entityType: 'prompt', id, reason: 'still-sharing' }],
  })
  purgeExpiredDeletions(later)
  assert.deepEqual(purgeExpiredDeletions(later), { blocks: 1, prompts: 0 })
  assert.deepEqual([rowsLeft('prompts'), rowsLeft('blocks')], [1, 2])

  getDb().exec('DELETE FROM sync_outbox')
  assert.deepEqual(purgeExpiredDeletions(later), { blocks: 2, prompts: 1 })
  assert.equal(rowsLeft('sync_outbox'), 0)

  const chosen = createBlock(intro).id
  createNote('block', chosen, { content: 'Mine' })
  deleteBlock(chosen)
  getDb().exec('DELETE FROM sync_outbox')
  const { purged } = await purgeDeletedItems([{ entityType: 'block', id: chosen }])
  assert.equal(purged, 1)
  assert.equal(rowsLeft('sync_outbox'), 1, 'the person’s other computers delete it too')
})

test('items are removed for good after 30 days, or when the person says so', async (t) => {
  openAt(t, 0)
  const old = promptWithBlocks(1)
  const chosen = promptWithBlocks(1)
  getDb().exec(`INSERT INTO item_ratings
    SELECT 'local', 'block', id, 'm', 3, '' FROM blocks
    UNION ALL SELECT 'local', 'prompt', id, 'm', 3, '' FROM prompts`)
  deletePrompt(old.id)
  t.mock.timers.tick(1)
  deletePrompt(chosen.id)

  const startAt = (time: number) => purgeExpiredDeletions(new Date(time))
  const nothing = { blocks: 0, prompts: 0 }
  assert.deepEqual(startAt(400 * DAY), nothing, 'a clock that is ahead for once')
  assert.deepEqual(startAt(30 * DAY), nothing)
  assert.deepEqual(startAt(30 * DAY + 1), nothing, 'not over at the start before')
  assert.deepEqual(startAt(30 * DAY + 1), { blocks: 1, prompts: 1 })
  const item = { entityType: 'prompt', id: chosen.id } as const
  assert.deepEqual(await purgeDeletedItems([item, item, { ...item, id: old.id }]), {
    purged: 1,
    skipped: [],
  })
  assert.equal(getPrompt(chosen.id), null)
  for (const table of ['blocks', 'prompts', 'block_versions', 'prompt_versions']) {
    assert.equal(rowsLeft(table), 0, table)
  }
  assert.deepEqual(getDb().prepare('SELECT * FROM item_ratings').all(), [])
})

test('the blocks of a deleted prompt stay as long as it does', (t) => {
  openAt(t, 0)
  const { id } = promptWithBlocks(2)
  deletePrompt(id)
  getDb().exec(`
    INSERT INTO sync_libraries (library_id, sync_id, created_at, updated_at)
    VALUES ('local', 's', '', '');
    INSERT INTO sync_item_clock (library_id, kind, item_id, ts, device_id)
    VALUES ('local', 'deleted', '${id}:prompt', '${new Date(20 * DAY).toISOString()}', '')`)
  for (const _start of [1, 2]) purgeExpiredDeletions(new Date(40 * DAY))
  assert.deepEqual([rowsLeft('prompts'), rowsLeft('blocks')], [1, 2])
  for (const _start of [1, 2]) purgeExpiredDeletions(new Date(51 * DAY))
  assert.deepEqual([rowsLeft('prompts'), rowsLeft('blocks')], [0, 0])
})

test('hundreds of items are deleted with their folder, and then for good', async (t) => {
  openTestLibrary(t)
  const folderId = createFolder({ name: 'Old', parentId: null }).id
  withTransaction(getDb(), () => {
    for (let count = 0; count < MANY_ITEMS; count += 1) createBlock({ ...intro, folderId })
  })
  await deleteFolder(folderId, { recursive: true })
  const deleted = getRecentlyDeleted()
  assert.deepEqual([deleted.length, rowsLeft('folders')], [MANY_ITEMS, 0])
  assert.deepEqual(await purgeDeletedItems(deleted), { purged: MANY_ITEMS, skipped: [] })
  assert.equal(rowsLeft('blocks'), 0)
})
