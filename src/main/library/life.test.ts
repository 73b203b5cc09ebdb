/** A person's life with a library, from the first block to the last purge. */

import assert from 'node:assert/strict'
import { test } from 'node:test'
import { getDb } from '../storage/database.ts'
import { createLibrary } from '../storage/libraries.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import {
  createBlock,
  getBlock,
  getBlockVersions,
  getEmbeddedBlocks,
  updateBlock,
} from './blocks/blocks.ts'
import { deleteFolder } from './deleteFolder.ts'
import { createExpectedOutput, getExpectedOutputs } from './expectedOutputs.ts'
import { createFolder, getFolders } from './folders.ts'
import { listBlocks } from './lists/listReads.ts'
import { moveBlock, movePrompt } from './moves.ts'
import { createNote, getNotes } from './notes.ts'
import {
  copyPrompt,
  deletePrompt,
  getPrompt,
  getPrompts,
  setPromptArchived,
} from './prompts/prompts.ts'
import { getPromptVersions, restorePromptVersion } from './prompts/promptVersions.ts'
import { resolvePromptText } from './prompts/resolve.ts'
import { createPromptFromCode } from './prompts/saveFromCode.ts'
import { getRecentlyDeleted, purgeDeletedItems, restoreDeletedItem } from './recentlyDeleted.ts'
import { searchLibrary } from './search/search.ts'
import { createVariable } from './variables/variables.ts'

test('a person’s life with a library', async (t) => {
  openTestLibrary(t)
  t.mock.timers.enable({ apis: ['Date'], now: Date.parse('2026-03-01') })
  const textOf = (id: string, libraryId = 'local') => resolvePromptText(id, libraryId)?.text
  const day = () => t.mock.timers.tick(24 * 60 * 60 * 1000)

  // Create: a folder, a block that other prompts may use as well, and a variable.
  const letters = createFolder({ name: 'Letters', parentId: null })
  const role = createBlock({
    type: 'Role',
    name: 'Writer',
    content: 'You write for {{company}}.',
    folderId: letters.id,
  })
  createVariable({ name: 'company', value: 'Acme' })

  // Compose: the library's block, and one of the prompt's own.
  const task = { type: 'Task', name: 'Task', content: 'Write a letter.' }
  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks: [{ id: role.id }, task] })
  const letter = createPromptFromCode({
    name: 'Letter',
    description: 'For customers',
    tags: ['mail'],
    saveMode: 'dynamic',
    folderId: letters.id,
    code,
  })
  const taskId = letter.blockRefs![1]!.blockId
  assert.equal(textOf(letter.id), 'You write for Acme.\nWrite a letter.')
  assert.deepEqual(
    [...listBlocks(['local'], false)]
      .flat()
      .map((block) => [block.name, block.usedBy?.map((prompt) => prompt.name)]),
    [['Writer', ['Letter']]],
  )
  assert.deepEqual(
    getEmbeddedBlocks().map((block) => block.id),
    [taskId],
  )
  createNote('prompt', letter.id, { content: 'Works well', author: 'Ada' })
  const output = { content: 'Dear Ada', aiTool: 'chat', aiModel: 'm' }
  createExpectedOutput('prompt', letter.id, output)

  // Version: the prompt's own block counts as its text, the library's block has its own history.
  day()
  updateBlock(taskId, { content: 'Write a short letter.' })
  updateBlock(role.id, { content: 'You write kindly for {{company}}.' })
  assert.equal(textOf(letter.id), 'You write kindly for Acme.\nWrite a short letter.')
  const versions = getPromptVersions(letter.id)
  assert.deepEqual(
    versions.map((version) => version.embeddedBlocks?.map((block) => block.content)),
    [['Write a short letter.'], ['Write a letter.']],
  )
  assert.equal(getBlockVersions(role.id).length, 2)

  // Restore the first version: again only the prompt's own words.
  day()
  const restored = restorePromptVersion(letter.id, versions[1]!.id)!
  assert.deepEqual([restored.skippedEmbeddedBlocks, restored.skippedFiles], [[], []])
  assert.equal(textOf(letter.id), 'You write kindly for Acme.\nWrite a letter.')
  assert.equal(getPromptVersions(letter.id).length, 3)

  // Copy: the copy has a task of its own, and each goes its own way.
  const copy = copyPrompt(letter.id, { folderId: null, name: 'Note' })!
  updateBlock(copy.blockRefs![1]!.blockId, { content: 'Write a note.' })
  assert.equal(textOf(copy.id), 'You write kindly for Acme.\nWrite a note.')
  assert.equal(textOf(letter.id), 'You write kindly for Acme.\nWrite a letter.')
  setPromptArchived(copy.id, true)
  assert.deepEqual(
    getPrompts().map((prompt) => prompt.name),
    ['Letter'],
  )
  assert.deepEqual(
    searchLibrary({ query: 'kindly' }).results.map((result) => [result.name, result.matchedIn]),
    [
      ['Writer', ['content']],
      ['Letter', ['content']],
    ],
  )

  // Move to a team: a prompt there uses only blocks of its own library.
  day()
  const team = createLibrary({ name: 'Team' }).id
  assert.throws(() => movePrompt(letter.id, team), { status: 409, code: 'CROSS_LIBRARY_REF' })
  assert.equal(getPrompt(letter.id, team), null)
  const moved = movePrompt(letter.id, team, null, { includeBlocks: true })!
  assert.deepEqual(moved.movedBlocks, [{ id: role.id, name: 'Writer' }])
  assert.deepEqual([getBlock(role.id), getPrompt(letter.id)], [null, null])
  assert.equal(textOf(letter.id, team), 'You write kindly for {{company}}.\nWrite a letter.')
  assert.equal(getNotes('prompt', letter.id, team)[0]?.author, 'Ada')
  assert.equal(getExpectedOutputs('prompt', letter.id, team)[0]?.content, 'Dear Ada')
  assert.throws(() => moveBlock(role.id, 'local'), { code: 'CROSS_LIBRARY_REF' })

  // Delete, and think better of it.
  day()
  deletePrompt(letter.id, team)
  assert.deepEqual([getPrompts(team), getBlock(taskId, team)], [[], null])
  assert.deepEqual(
    getRecentlyDeleted(team).map((item) => item.name),
    ['Letter'],
  )
  restoreDeletedItem('prompt', letter.id)
  assert.equal(textOf(letter.id, team), 'You write kindly for {{company}}.\nWrite a letter.')

  // Purge: all that was the prompt's own is gone, and nothing else.
  deletePrompt(letter.id, team)
  const gone = { entityType: 'prompt', id: letter.id } as const
  assert.deepEqual(await purgeDeletedItems([gone]), { purged: 1, skipped: [] })
  assert.deepEqual([getRecentlyDeleted(team), restoreDeletedItem('prompt', letter.id)], [[], null])
  const attached = getDb().prepare(`
    SELECT entity_id FROM notes UNION ALL SELECT entity_id FROM expected_outputs`)
  assert.deepEqual(
    attached.all().map((row) => row.entity_id),
    [copy.id],
  )
  assert.equal(getBlock(role.id, team)?.name, 'Writer')
  await deleteFolder(letters.id)
  assert.deepEqual(getFolders(), [])
})
