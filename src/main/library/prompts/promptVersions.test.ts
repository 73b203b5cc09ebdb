/*
 * Saves prompts, changes them and restores old versions, then checks what comes back, what stays
 * as it is and what is reported as skipped. Many tests follow one path: `createLetter` saves a
 * dynamic prompt with a block of its own and hands out the id of its first version, edits move the
 * prompt away from it, and `restorePromptVersion` goes back. Each test calls `openTestLibrary`
 * before anything else, since the functions under test take their database from `getDb`. Where a
 * state can't be reached by a plain save, such as a text that can't be read, the test writes it
 * with SQL.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PromptFromCodeInput, PromptInput } from '../../../shared/schemas/prompts.ts'
import { getDb } from '../../storage/database.ts'
import { applyLibraryRecord, createLibrary, updateLibrary } from '../../storage/libraries.ts'
import { runAsClient } from '../../storage/requestContext.ts'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import { deleteBlock, deleteBlockCascade, getBlock, updateBlock } from '../blocks/blocks.ts'
import { createFolder } from '../folders.ts'
import { movePrompt } from '../moves.ts'
import { createPrompt, deletePrompt, getPromptFilesWithText, updatePrompt } from './prompts.ts'
import { getPromptVersions, getVersionCounts, restorePromptVersion } from './promptVersions.ts'
import { resolvePromptText } from './resolve.ts'
import { createPromptFromCode, updatePromptFromCode } from './saveFromCode.ts'

/**
 * Tests spread this and override single fields: `kind: 'prompt'` makes a plain prompt of it, and a
 * Markdown document also has to clear `kind` and `skill`.
 */
const skill: PromptInput = {
  name: 'Sorting',
  description: 'Sorts',
  tags: [],
  saveMode: 'static',
  kind: 'skill',
  staticText: 'Sort it.',
  skill: { name: 'sorting' },
}

/**
 * The blocks travel as one JSON string. An entry without an id, like `task`, becomes a block of
 * the prompt's own; one with an id and `saveToBlocksLibrary` moves that block out to the library.
 */
function composed(...blocks: object[]): PromptFromCodeInput {
  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })
  return { name: 'Letter', description: '', tags: [], saveMode: 'dynamic', code }
}
const task = { name: 'Task', type: 'Task', content: 'Write.' }

/** A dynamic prompt with one block of its own, and the id of its first version. */
function createLetter() {
  const prompt = createPromptFromCode(composed(task))
  const blockId = prompt.blockRefs![0]!.blockId
  return { id: prompt.id, blockId, first: getPromptVersions(prompt.id)[0]!.id }
}

test('a version brings back the words of the prompt and of its own blocks', (t) => {
  openTestLibrary(t)
  const { id, blockId, first } = createLetter()
  // Changing the prompt's own block shows in the prompt's history too, so the creation, this edit
  // and the update below make three versions.
  updateBlock(blockId, { content: 'Write well.' })
  updatePrompt(id, { name: 'Note', blockRefs: [], rating: 4 })
  assert.equal(getPromptVersions(id).length, 3)

  // The rating of 4 was given after the first version and must outlive the restore, which replaces
  // only what a version holds and takes the rest from the stored prompt.
  const { prompt, skippedEmbeddedBlocks } = restorePromptVersion(id, first)!
  assert.deepEqual([prompt.name, prompt.blockRefs?.[0]?.blockId], ['Letter', blockId])
  assert.deepEqual([prompt.rating, skippedEmbeddedBlocks], [4, []])
  assert.equal(getBlock(blockId)?.content, 'Write.')
  // The restore has added a version itself, and its snapshot must show the block as restored, so
  // the blocks have to be written before the version is captured.
  const [newest] = getPromptVersions(id)
  assert.equal(newest?.embeddedBlocks?.[0]?.content, 'Write.')

  // What the prompt holds already is no change.
  getDb().exec('UPDATE prompts SET updated_by = NULL')
  // Four versions are the three from before and the one that the first restore added. `updated_by`
  // was emptied so that any new stamp would show: still null, it proves that this second restore
  // didn't touch the row.
  restorePromptVersion(id, first)
  assert.equal(getPromptVersions(id).length, 4)
  assert.equal(getDb().prepare('SELECT updated_by FROM prompts').get()?.updated_by, null)
})

// `deleteBlockCascade` removes the block for good, so its content can come only from what the
// version keeps. The folder was given after that version was made: a block that is made anew goes
// where the prompt is now.
test('a block that is gone for good comes back under its id, in the prompt’s folder', (t) => {
  openTestLibrary(t)
  const { id, blockId, first } = createLetter()
  const folder = createFolder({ name: 'Letters', parentId: null })
  updatePrompt(id, { folderId: folder.id })
  deleteBlockCascade(getDb(), [blockId])

  restorePromptVersion(id, first)
  const block = getBlock(blockId)
  assert.deepEqual(
    [block?.content, block?.folderId, block?.scopedToPromptId],
    ['Write.', folder.id, id],
  )
})

test('a block of the prompt that was deleted comes back too, where the person may do that', (t) => {
  openTestLibrary(t)
  const { id, blockId, first } = createLetter()
  deleteBlock(blockId)
  assert.deepEqual(restorePromptVersion(id, first)?.skippedEmbeddedBlocks, [])
  assert.equal(resolvePromptText(id)?.text, 'Write.')

  // The same deletion and restore again, now in a team library. The role is lowered to editor only
  // after the block was deleted; then the block is listed as skipped and stays deleted, while the
  // restore itself still succeeds.
  const library = createLibrary({ name: 'Team' })
  movePrompt(id, library.id)
  deleteBlock(blockId, library.id)
  applyLibraryRecord(library.id, { ...library, role: 'editor' })
  assert.deepEqual(restorePromptVersion(id, first, library.id)?.skippedEmbeddedBlocks, [
    { id: blockId, name: 'Task' },
  ])
  assert.equal(getBlock(blockId, library.id), null)
})

test('a block that has left the prompt stays as it is, wherever it is now', (t) => {
  openTestLibrary(t)
  const { id, blockId, first } = createLetter()
  updatePromptFromCode(id, composed({ id: blockId, name: 'Shared', saveToBlocksLibrary: true }))
  assert.deepEqual(restorePromptVersion(id, first)?.skippedEmbeddedBlocks, [
    { id: blockId, name: 'Shared' },
  ])

  // Only the blocks change library here, by SQL, so the prompt's version now points to a block in
  // a library other than the prompt's.
  const library = createLibrary({ name: 'Team' })
  getDb().prepare('UPDATE blocks SET workspace_id = ?').run(library.id)
  // Each call runs a whole restore, which lets the same check run once directly and once as an AI
  // app.
  const skipped = () => restorePromptVersion(id, first)?.skippedEmbeddedBlocks[0]?.name
  assert.equal(skipped(), 'Shared')
  updateLibrary(library.id, { settings: { aiAppAccess: 'off' } })
  // With access for AI apps off, the block's present name must not reach the client. The result
  // falls back to "Task", the name in the version itself, which belongs to the prompt's own
  // library.
  assert.equal(runAsClient('mcp', skipped), 'Task')
  assert.equal(getBlock(blockId, library.id)?.name, 'Shared')
})

// `first` holds blocks and `written` holds a text. The block is deleted before the loop, so the
// first restore also has to bring it back.
test('a version brings back a text in place of blocks, and blocks in place of a text', (t) => {
  openTestLibrary(t)
  const { id, blockId, first } = createLetter()
  updatePrompt(id, { saveMode: 'static', staticText: 'Short.' })
  const written = getPromptVersions(id)[0]!.id
  deleteBlock(blockId)

  // In the second round both restores start from what a restore left behind, not from an edit,
  // which would reveal leftovers of the other save mode.
  for (let round = 0; round < 2; round += 1) {
    const built = restorePromptVersion(id, first)!.prompt
    assert.deepEqual([built.saveMode, built.staticText], ['dynamic', undefined])
    assert.equal(resolvePromptText(id)?.text, 'Write.')
    const { prompt } = restorePromptVersion(id, written)!
    assert.deepEqual([prompt.saveMode, prompt.staticText], ['static', 'Short.'])
    assert.equal(prompt.blockRefs, undefined)
  }
  // A changed save mode alone has a version too, or nothing would lead back from it.
  const count = getPromptVersions(id).length
  updatePrompt(id, { saveMode: 'dynamic' })
  assert.equal(getPromptVersions(id).length, count + 1)
})

// The version is dynamic and the prompt static, so the step that keeps unreadable parts is passed
// over. It applies only when the save mode stays the same; otherwise the broken text would stand
// in the way of the blocks.
test('a lost text gives way to the blocks of a version', (t) => {
  openTestLibrary(t)
  const { id, first } = createLetter()
  updatePrompt(id, { saveMode: 'static', staticText: 'Short.' })
  getDb().prepare("UPDATE prompts SET static_text = 'enc:v1:broken' WHERE id = ?").run(id)
  restorePromptVersion(id, first)
  assert.equal(resolvePromptText(id)?.text, 'Write.')
})

// The kind stays with the prompt, while description and Skill fields are taken over only from a
// version that was a Skill. So the first restore brings back "Sorts" and "sorting" to a plain
// prompt, and the second, from a plain version, leaves "Sorts well" and "sorter" on the Skill.
test('a restore never makes a Skill of a prompt, or a prompt of a Skill', (t) => {
  openTestLibrary(t)
  const { id } = createPrompt(skill)
  const first = getPromptVersions(id)[0]!.id
  updatePrompt(id, { kind: 'prompt', saveMode: 'dynamic', blockRefs: [], skill: null })
  updatePrompt(id, { description: 'Something else' })

  const { prompt } = restorePromptVersion(id, first)!
  assert.deepEqual([prompt.kind, prompt.staticText], ['prompt', 'Sort it.'])
  assert.deepEqual([prompt.description, prompt.skill], ['Sorts', { name: 'sorting' }])

  const plain = getPromptVersions(id).find((version) => version.promptType !== 'Skill')!.id
  updatePrompt(id, { kind: 'skill', description: 'Sorts well', skill: { name: 'sorter' } })
  const again = restorePromptVersion(id, plain)!.prompt
  assert.deepEqual([again.kind, again.description], ['skill', 'Sorts well'])
  assert.deepEqual(again.skill, { name: 'sorter' })
})

test('a version brings back the files of a Skill, but for links that lead nowhere', (t) => {
  openTestLibrary(t)
  const document = createPrompt({ ...skill, kind: undefined, skill: null, format: 'markdown' })
  const { id } = createPrompt({
    ...skill,
    files: [
      { path: 'a.md', text: 'A' },
      { path: 'linked.md', documentId: document.id },
    ],
  })
  const [first] = getPromptVersions(id)
  const before = getPromptFilesWithText(id)!
  updatePrompt(id, { files: [{ path: 'b.md', text: 'B' }] })
  // Deleting the document leaves the version's link to it without a target. Restoring must then
  // skip "linked.md" alone and still bring back "a.md", under its old id.
  deletePrompt(document.id)

  const { skippedFiles } = restorePromptVersion(id, first!.id)!
  assert.deepEqual(skippedFiles, [{ id: before[1]!.id, path: 'linked.md' }])
  assert.deepEqual(
    getPromptFilesWithText(id)?.map((file) => [file.id, file.path, file.text]),
    [[before[0]!.id, 'a.md', 'A']],
  )
  // A version without files removes them again.
  updatePrompt(id, { files: [] })
  // This version holds an empty list of files, which differs from none at all: with null the
  // restore would have no plan for files and "b.md" would stay.
  const [empty] = getPromptVersions(id)
  updatePrompt(id, { files: [{ path: 'b.md', text: 'B' }] })
  restorePromptVersion(id, empty!.id)
  assert.deepEqual(getPromptFilesWithText(id), [])
})

test('a version keeps the files that its own save wrote, also after the clock was set back', (t) => {
  openTestLibrary(t)
  const clock = t.mock.timers
  clock.enable({ apis: ['Date'], now: Date.parse('2026-03-01T12:00:00Z') })
  const files = (text: string) => [{ path: 'a.md', text }]
  const { id } = createPrompt({ ...skill, files: files('one') })
  // Ten minutes back: the two saves below happen at 11:50:00 and 11:50:01, earlier by the clock
  // than the version made at 12:00.
  clock.setTime(Date.parse('2026-03-01T11:50:00Z'))
  const versionIds = () => getPromptVersions(id).map((version) => version.id)
  const saves = ['two', 'three'].map((text) => {
    const before = versionIds()
    updatePrompt(id, { files: files(text) })
    clock.tick(1000)
    // Found as the one id that wasn't there before the save, so that the test doesn't lean on the
    // order of versions, which the clock could upset.
    return { text, versionId: versionIds().find((version) => !before.includes(version))! }
  })
  for (const { text, versionId } of saves) {
    restorePromptVersion(id, versionId)
    assert.equal(getPromptFilesWithText(id)?.[0]?.text, text)
  }
})

test('versions of one instant come newest first, older ones without a category derive it', (t) => {
  openTestLibrary(t)
  // The mocked clock isn't moved, so all three saves read the same time and the order can't come
  // from the clock alone.
  t.mock.timers.enable({ apis: ['Date'] })
  const { id } = createPrompt({ ...skill, kind: 'prompt', category: 'Mail' })
  for (const name of ['Second', 'Third']) updatePrompt(id, { name })
  getDb().exec('UPDATE prompt_versions SET category = NULL')
  assert.deepEqual(
    getPromptVersions(id).map(({ name, category }) => [name, category]),
    [
      ['Third', 'Mail'],
      ['Second', 'Mail'],
      ['Sorting', 'Mail'],
    ],
  )
})

test('versions are counted for everything that is not deleted', (t) => {
  openTestLibrary(t)
  const { id, blockId } = createLetter()
  updateBlock(blockId, { content: 'Write well.' })
  deletePrompt(createPrompt(skill).id)
  // The block has its creation and its edit. The prompt has its own first version and the edit of
  // its block, which counts for it as well. The deleted Skill has no entry, not a zero.
  assert.deepEqual(getVersionCounts(), { blocks: { [blockId]: 2 }, prompts: { [id]: 2 } })
  assert.deepEqual(getVersionCounts([]), { blocks: {}, prompts: {} })
})

test('a version of another prompt is not found', (t) => {
  openTestLibrary(t)
  const { first } = createLetter()
  // The version id exists, but it is looked up together with the prompt's id. The result is null,
  // as for an unknown version, and no error.
  assert.equal(restorePromptVersion(createPrompt(skill).id, first), null)
})
