/*
 * These tests run the block functions against a library opened afresh in each test, then read the
 * result back through the public getters or with direct SQL. What they watch most is the side
 * effects of a write: whether a version is added, the time moves, the row is stamped or an outbox
 * row appears. Tests that compare times put a mocked clock at 1000 ms before creating anything and
 * advance it by hand. Where no public call leads to the state a test needs, it sets that up in
 * SQL.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AppError } from '../../../shared/errors.ts'
import type { BlockPatch } from '../../../shared/schemas/blocks.ts'
import type { PromptInput } from '../../../shared/schemas/prompts.ts'
import { getDb } from '../../storage/database.ts'
import { applyLibraryRecord, createLibrary } from '../../storage/libraries.ts'
import { runAsClient } from '../../storage/requestContext.ts'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import { createExpectedOutput, getExpectedOutputs } from '../expectedOutputs.ts'
import { createFolder } from '../folders.ts'
import { listBlocks } from '../lists/listReads.ts'
import { createNote, getNotes } from '../notes.ts'
import { createPrompt, getPrompt, setPromptArchived, updatePrompt } from '../prompts/prompts.ts'
import { getPromptVersions } from '../prompts/promptVersions.ts'
import { insertBlock } from './blockRows.ts'
import {
  copyBlock,
  createBlock,
  deleteBlock,
  getArchivedBlocks,
  getBlock,
  getBlocks,
  getBlockVersions,
  getBlockWithUsedBy,
  setBlockArchived,
  updateBlock,
} from './blocks.ts'

const intro = { type: 'Intro', name: 'Hello', content: 'Hi {{name}}', tags: ['a', 'b'] }
const dynamic: Omit<PromptInput, 'name'> = { description: '', tags: [], saveMode: 'dynamic' }
const refTo = (blockId: string) => ({ blockId, includeName: false, includeType: false })

// Each row pairs a patch with its side effects; the version count includes the one made on
// creation. For the reordered tags, ['b', 'a'] against ['a', 'b'] has equal length and the same
// members, so wordsChanged is false and the count stays at 1.
for (const [what, patch, expected] of [
  ['new words', { content: 'Hi' }, { versions: 2, movesTime: true, stamps: true }],
  ['another folder', { folderId: 'folder' }, { versions: 1, movesTime: true, stamps: true }],
  ['a rating', { rating: 5 }, { versions: 1, movesTime: false, stamps: false }],
  ['tags in another order', { tags: ['b', 'a'] }, { versions: 1, movesTime: false, stamps: false }],
  ['the stored values', intro, { versions: 1, movesTime: false, stamps: false }],
] satisfies [string, BlockPatch, object][]) {
  test(`changing a block: ${what}`, (t) => {
    openTestLibrary(t)
    t.mock.timers.enable({ apis: ['Date'], now: 1000 })
    // The patches are fixed before any library is open, so the folder they name needs a known id.
    getDb().exec(
      `INSERT INTO folders (id, name, created_at, updated_at) VALUES ('folder', '', '', '')`,
    )
    const { id, createdAt } = createBlock(intro)
    // Creating the block has stamped it already. With the stamp cleared, a value found later can
    // only come from the update.
    getDb().exec('UPDATE blocks SET updated_by = NULL')
    t.mock.timers.tick(1000)

    const changed = updateBlock(id, patch)!
    const { updated_by: stamp } = getDb().prepare('SELECT updated_by FROM blocks').get()!
    assert.deepEqual(
      {
        versions: getBlockVersions(id).length,
        movesTime: changed.updatedAt !== createdAt,
        stamps: stamp !== null,
      },
      expected,
    )
    // Laying the patch over the stored block must change nothing, which proves that every patched
    // value was saved, even the tag order that made no version.
    assert.deepEqual({ ...getBlock(id), ...patch }, getBlock(id))
  })
}

test('a reader may rate and mark a block, but not change it', (t) => {
  openTestLibrary(t)
  const library = createLibrary({ name: 'Team' })
  const { id } = createBlock({ ...intro, tags: ['a', 'b'] }, library.id)
  // The role drops to reader only now, because createBlock needs the right to write as well.
  applyLibraryRecord(library.id, { ...library, role: 'reader' })

  assert.equal(updateBlock(id, { rating: 4, favorite: true }, library.id)?.rating, 4)
  // Other computers would hear of another order of its tags too.
  for (const patch of [{ name: 'New' }, { tags: ['b', 'a'] }]) {
    // Reordered tags give no new words, yet tagsMoved sees 'b' where 'a' was, so the write check
    // still treats the patch as a change of content.
    assert.throws(() => updateBlock(id, patch, library.id), { code: 'LIBRARY_READ_ONLY' })
  }
  assert.equal(getBlock(id, library.id)?.name, 'Hello')
})

test('a favourite mark is all that other computers hear of it', (t) => {
  const folder = openTestLibrary(t)
  const { id } = createBlock(intro)
  // The location is set after the block is created, and the outbox is then expected to hold
  // nothing but the mark. The update rewrites the whole row, but reuses the stored form of the
  // unchanged text.
  getDb().prepare("UPDATE libraries SET location = ? WHERE id = 'local'").run(folder)
  updateBlock(id, { favorite: true })
  const rows = getDb().prepare('SELECT kind FROM sync_outbox').all()
  assert.deepEqual(
    rows.map((row) => row.kind),
    ['favorite'],
  )
})

test('new words of an embedded block make a version of its prompt, at the same time', (t) => {
  openTestLibrary(t)
  t.mock.timers.enable({ apis: ['Date'], now: 1000 })
  const { id } = createBlock(intro)
  const prompt = createPrompt({ ...dynamic, name: 'Greeting', blockRefs: [refTo(id)] })
  // createBlock always leaves the owner null, so the block is tied to its prompt by hand.
  getDb().prepare('UPDATE blocks SET scoped_to_prompt_id = ?').run(prompt.id)
  t.mock.timers.tick(1000)

  const { updatedAt } = updateBlock(id, { content: 'Dear {{name}}' })!
  const [version, ...older] = getPromptVersions(prompt.id)
  assert.equal(older.length, 1)
  assert.deepEqual(
    version?.embeddedBlocks?.map((block) => block.content),
    ['Dear {{name}}'],
  )
  // One time, taken at 2000 ms, is passed through the whole update, so block version, prompt
  // version and prompt agree exactly.
  assert.deepEqual(
    [version?.createdAt, getBlockVersions(id)[0]?.createdAt, getPrompt(prompt.id)?.updatedAt],
    [updatedAt, updatedAt, updatedAt],
  )
})

test('used-by lists each active dynamic prompt once, for any id', (t) => {
  openTestLibrary(t)
  const odd = 'a "quoted" é'
  // createBlock picks its own id, so a row with quotes and an accent in its id has to go in
  // through insertBlock. The owner is given again because a saved block comes back without it. The
  // block made by createBlock stays too, as the unused one in the list below.
  insertBlock(getDb(), { ...createBlock(intro), id: odd, scopedToPromptId: null })
  const blockRefs = [refTo(odd), refTo(odd)]
  const used = createPrompt({ ...dynamic, name: 'Used', blockRefs })
  setPromptArchived(createPrompt({ ...dynamic, name: 'Archived', blockRefs }).id, true)
  const turned = createPrompt({ ...dynamic, name: 'Static now', blockRefs })
  updatePrompt(turned.id, { saveMode: 'static' })

  const usedBy = [{ id: used.id, name: 'Used', libraryId: 'local' }]
  assert.deepEqual(
    [...listBlocks(['local'], false)].flat().map((block) => block.usedBy),
    [[], usedBy],
  )
  assert.deepEqual(getBlockWithUsedBy(odd)?.usedBy, usedBy)
})

test('a copy takes the words and expected outputs, and nothing of the person', (t) => {
  openTestLibrary(t)
  const folder = createFolder({ name: 'Drafts', parentId: null })
  const { id } = createBlock({ ...intro, rating: 5, favorite: true })
  createNote('block', id, { content: 'Mine' })
  createExpectedOutput('block', id, { content: 'Hi Ada', aiTool: 'chat', aiModel: 'm' })
  // This gives the source a second version, so the single version of the copy shows that history
  // is not carried over.
  updateBlock(id, { content: 'Hi' })

  const copy = copyBlock(id, { folderId: folder.id })!
  assert.deepEqual(copy, {
    ...getBlock(id)!,
    id: copy.id,
    name: 'Hello (copy)',
    folderId: folder.id,
    rating: null,
    favorite: false,
    createdAt: copy.createdAt,
    updatedAt: copy.createdAt,
  })
  // copyBlock returns the object it built in memory, so the stored row is compared separately.
  assert.deepEqual(getBlock(copy.id), copy)
  assert.equal(getBlockVersions(copy.id).length, 1)
  assert.deepEqual(getNotes('block', copy.id), [])
  assert.equal(getExpectedOutputs('block', copy.id)[0]?.content, 'Hi Ada')
})

test('a block goes only into a folder of its own library', (t) => {
  openTestLibrary(t)
  const library = createLibrary({ name: 'Team' })
  const foreign = createFolder({ name: 'Theirs', parentId: null }, library.id)
  const { id } = createBlock(intro)
  for (const [folderId, status, message] of [
    [foreign.id, 409, /another library/],
    ['gone', 400, /^Folder not found$/],
  ] as const) {
    const refused = (error: AppError) => error.status === status && message.test(error.message)
    assert.throws(() => createBlock({ ...intro, folderId }), refused)
    assert.throws(() => copyBlock(id, { folderId }), refused)
    // The folder is checked before the row is written, so the new name sent along must not be
    // saved either.
    assert.throws(() => updateBlock(id, { folderId, name: 'New' }), refused)
  }
  assert.deepEqual(
    getBlocks().map((block) => block.name),
    ['Hello'],
  )
  assert.equal(getBlockVersions(id).length, 1)
})

test('archived and deleted blocks leave the list; versions of one instant keep their order', (t) => {
  openTestLibrary(t)
  t.mock.timers.enable({ apis: ['Date'], now: 1000 })
  const [first, second, third] = ['1', '2', '3'].map((name) => createBlock({ ...intro, name }))
  const { updatedAt } = updateBlock(first!.id, { name: '1b' })!
  // Both versions were made at 1000 ms, so the time of the edit alone could not tell which is
  // newer.
  assert.deepEqual(
    getBlockVersions(first!.id).map((version) => version.name),
    ['1b', '1'],
  )

  setBlockArchived(first!.id, true)
  t.mock.timers.tick(1)
  setBlockArchived(second!.id, true)
  t.mock.timers.tick(1)
  // Archiving again renews the time: the first block moves from 1000 to 1002, past the second at
  // 1001, and so leads the archive. Its updatedAt stays as the rename left it.
  const again = setBlockArchived(first!.id, true)!
  assert.deepEqual([again.archivedAt, again.updatedAt], [new Date(1002).toISOString(), updatedAt])
  const names = (blocks: { name: string }[]) => blocks.map((block) => block.name)
  assert.deepEqual(names(getArchivedBlocks()), ['1b', '2'])
  assert.deepEqual(names(getBlocks()), ['3'])

  deleteBlock(third!.id)
  // A second delete finds no live block and returns quietly.
  deleteBlock(third!.id)
  assert.deepEqual([getBlocks(), getBlock(third!.id)], [[], null])
  assert.equal(setBlockArchived(third!.id, true), null)
})

test('an AI app’s change is noted as such, with the run behind it', (t) => {
  openTestLibrary(t)
  // With a null runId no run is linked, so none has to exist; provider and model are still kept on
  // the version.
  const marker = { runId: null, provider: 'openai', model: 'm' }
  const { id } = runAsClient('mcp', () => createBlock(intro, 'local', marker))
  const [version] = getBlockVersions(id)
  assert.deepEqual([version?.viaAiApp, version?.aiAssist], [true, marker])
})
