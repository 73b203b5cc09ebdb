import assert from 'node:assert/strict'
import { test } from 'node:test'
import { getDb } from '../storage/database.ts'
import { applyLibraryRecord, createLibrary } from '../storage/libraries.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import {
  copyBlock,
  createBlock,
  deleteBlock,
  setBlockArchived,
  updateBlock,
} from './blocks/blocks.ts'
import { deleteFolder } from './deleteFolder.ts'
import { createExpectedOutput, deleteExpectedOutput } from './expectedOutputs.ts'
import { createFolder, updateFolder } from './folders.ts'
import { moveBlock, movePrompt } from './moves.ts'
import { createNote, deleteNote, updateNote } from './notes.ts'
import {
  copyPrompt,
  createPrompt,
  deletePrompt,
  setPromptArchived,
  updatePrompt,
} from './prompts/prompts.ts'
import { getPromptVersions, restorePromptVersion } from './prompts/promptVersions.ts'
import { createPromptFromCode, updatePromptFromCode } from './prompts/saveFromCode.ts'
import { restoreDeletedItem } from './recentlyDeleted.ts'
import { createVariable, deleteVariable, updateVariable } from './variables/variables.ts'

test('who may only read a library changes nothing in it, in whatever way', async (t) => {
  openTestLibrary(t)
  const library = createLibrary({ name: 'Team' })
  const team = library.id
  const block = { type: 'Role', name: 'Writer', content: 'You write.' }
  const prompt = { name: 'Letter', description: '', tags: [] }
  const text = { ...prompt, saveMode: 'static', staticText: 'Dear' } as const
  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks: [] })
  const fromCode = { ...prompt, saveMode: 'dynamic', code } as const
  const output = { content: 'Hello', aiTool: 'a', aiModel: 'b' }
  const top = { folderId: null }

  const folder = createFolder({ name: 'Letters', parentId: null }, team).id
  const blockId = createBlock(block, team).id
  const promptId = createPrompt(text, team).id
  const versionId = getPromptVersions(promptId, team)[0]!.id
  const variable = createVariable({ name: 'tone', value: 'kind' }, team).id
  const note = createNote('block', blockId, { content: 'Good' }, team)!.id
  const outputId = createExpectedOutput('block', blockId, output, team)!.id
  const [ownBlock, ownPrompt] = [createBlock(block).id, createPrompt(text).id]
  const deleted = createBlock(block, team).id
  deleteBlock(deleted, team)
  applyLibraryRecord(team, { ...library, role: 'reader' })

  const content = () =>
    ['folders', 'blocks', 'prompts', 'variables', 'notes', 'expected_outputs'].map((table) =>
      getDb().prepare(`SELECT * FROM ${table}`).all(),
    )
  const before = content()
  const changes: (() => unknown)[] = [
    () => createBlock(block, team),
    () => copyBlock(blockId, top, team),
    () => updateBlock(blockId, { content: 'New' }, team),
    () => setBlockArchived(blockId, true, team),
    () => deleteBlock(blockId, team),
    () => createPrompt(text, team),
    () => copyPrompt(promptId, top, team),
    () => updatePrompt(promptId, { staticText: 'New' }, team),
    () => createPromptFromCode(fromCode, team),
    () => updatePromptFromCode(promptId, fromCode, team),
    () => restorePromptVersion(promptId, versionId, team),
    () => setPromptArchived(promptId, true, team),
    () => deletePrompt(promptId, team),
    () => createFolder({ name: 'New', parentId: null }, team),
    () => updateFolder(folder, { name: 'New' }, team),
    () => deleteFolder(folder, {}, team),
    () => createVariable({ name: 'new', value: '' }, team),
    () => updateVariable(variable, { value: 'New' }, team),
    () => deleteVariable(variable, team),
    () => createNote('prompt', promptId, { content: 'New' }, team),
    () => updateNote(note, { content: 'New' }, team),
    () => deleteNote(note, team),
    () => createExpectedOutput('prompt', promptId, output, team),
    () => deleteExpectedOutput(outputId, team),
    () => moveBlock(blockId, 'local'),
    () => moveBlock(ownBlock, team),
    () => movePrompt(promptId, 'local'),
    () => movePrompt(ownPrompt, team),
  ]
  for (const change of changes) {
    await assert.rejects(async () => change(), { code: 'LIBRARY_READ_ONLY' }, String(change))
  }
  assert.throws(() => restoreDeletedItem('block', deleted), { code: 'OWNER_ONLY' })
  assert.deepEqual(content(), before)
})
