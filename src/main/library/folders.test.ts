import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Folder } from '../../shared/items.ts'
import type { PromptInput } from '../../shared/schemas/prompts.ts'
import { getDb } from '../storage/database.ts'
import { createLibrary } from '../storage/libraries.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import { createBlock, getBlock, setBlockArchived } from './blocks/blocks.ts'
import { deleteFolder, deleteFolderWith, FolderNotEmptyError } from './deleteFolder.ts'
import {
  collectFolderAndDescendants,
  createFolder,
  FolderCycleError,
  FolderNotFoundError,
  getFolders,
  updateFolder,
} from './folders.ts'
import { movePrompt } from './moves.ts'
import { createPrompt, getPrompt, updatePrompt } from './prompts/prompts.ts'
import { updatePromptFromCode } from './prompts/saveFromCode.ts'
import { restoreDeletedItem } from './recentlyDeleted.ts'

const block = { type: 'Intro', name: 'Hello', content: 'Hi' }
const prompt: PromptInput = { name: 'Greeting', description: '', tags: [], saveMode: 'dynamic' }
const names = (folders: Folder[]) => folders.map((folder) => folder.name)

for (const [what, folderId, expected] of [
  ['children before grandchildren', 'a', ['a', 'b', 'c', 'd']],
  ['nothing below', 'd', ['d']],
  ['parents in a loop', 'x', ['x', 'y']],
] as const) {
  test(`collectFolderAndDescendants: ${what}`, () => {
    const folders = ['a null', 'd b', 'b a', 'c a', 'x y', 'y x'].map((line) => {
      const [id = '', parentId = ''] = line.split(' ')
      return { id, parentId: parentId === 'null' ? null : parentId }
    })
    assert.deepEqual(collectFolderAndDescendants(folders, folderId), expected)
  })
}

test('a folder moves anywhere but below itself', (t) => {
  openTestLibrary(t)
  const work = createFolder({ name: 'Work', parentId: null })
  const drafts = createFolder({ name: 'Drafts', parentId: work.id })
  const old = createFolder({ name: 'Old', parentId: drafts.id })

  for (const parentId of [work.id, old.id]) {
    assert.throws(() => updateFolder(work.id, { parentId }), FolderCycleError)
  }
  assert.throws(() => updateFolder(work.id, { parentId: 'gone' }), FolderNotFoundError)
  assert.throws(() => createFolder({ name: 'New', parentId: 'gone' }), {
    message: 'Parent folder not found: gone',
  })
  const moved = updateFolder(drafts.id, { parentId: null })
  assert.deepEqual(getFolders(), [work, moved, old])
})

test('a folder can join a loop that is already stored, and the loop can be deleted', async (t) => {
  openTestLibrary(t)
  const [a, b, other] = ['a', 'b', 'other'].map((name) => createFolder({ name, parentId: null }))
  updateFolder(b!.id, { parentId: a!.id })
  getDb().prepare('UPDATE folders SET parent_id = ? WHERE id = ?').run(b!.id, a!.id)

  updateFolder(other!.id, { parentId: a!.id })
  await deleteFolder(b!.id, { recursive: true })
  assert.deepEqual(getFolders(), [])
})

test('archived and embedded items don’t fill a folder: they stay, without it', async (t) => {
  openTestLibrary(t)
  const folderId = createFolder({ name: 'Work', parentId: null }).id
  const archived = createBlock({ ...block, folderId })
  setBlockArchived(archived.id, true)
  const embedded = createBlock({ ...block, folderId })
  getDb().prepare("UPDATE blocks SET scoped_to_prompt_id = 'p' WHERE id = ?").run(embedded.id)

  await deleteFolder(folderId)
  assert.deepEqual(getFolders(), [])
  for (const { id, updatedAt } of [archived, embedded]) {
    const left = getBlock(id)
    assert.deepEqual([left?.folderId, left?.updatedAt], [null, updatedAt])
  }
})

test('a folder with contents is deleted only with all of them, which can come back', async (t) => {
  openTestLibrary(t)
  const work = createFolder({ name: 'Work', parentId: null })
  const drafts = createFolder({ name: 'Drafts', parentId: work.id })
  createFolder({ name: 'Private', parentId: null })
  const archived = createBlock({ ...block, folderId: drafts.id })
  setBlockArchived(archived.id, true)
  const owner = createPrompt({ ...prompt, folderId: drafts.id })
  const moved = createPrompt(prompt)
  const embedded = createBlock(block)
  getDb()
    .prepare('UPDATE blocks SET scoped_to_prompt_id = ? WHERE id = ?')
    .run(owner.id, embedded.id)
  // The part of a prompt that has moved to another folder.
  const left = createBlock({ ...block, folderId: drafts.id })
  getDb().prepare('UPDATE blocks SET scoped_to_prompt_id = ? WHERE id = ?').run(moved.id, left.id)

  await assert.rejects(() => deleteFolder(work.id), FolderNotEmptyError)
  assert.equal(getFolders().length, 3)
  await deleteFolder(work.id, { recursive: true })
  assert.deepEqual(names(getFolders()), ['Private'])
  assert.deepEqual(
    [getBlock(archived.id), getPrompt(owner.id), getBlock(embedded.id)],
    [null, null, null],
  )
  assert.equal(getBlock(left.id)?.folderId, null)

  restoreDeletedItem('prompt', owner.id)
  assert.equal(getPrompt(owner.id)?.folderId, null)
  assert.equal(getBlock(embedded.id)?.name, 'Hello')
})

test('a folder is deleted with what was named, and stays with what came after it', async (t) => {
  openTestLibrary(t)
  const [work, drafts, old] = ['Work', 'Drafts', 'Old'].map((name) =>
    createFolder({ name, parentId: null }),
  )
  for (const { id } of [drafts!, old!]) updateFolder(id, { parentId: work!.id })
  const named = [work!, drafts!, old!].map(({ id }) => createBlock({ ...block, folderId: id }))
  const left = createPrompt({ ...prompt, folderId: old!.id })
  const contents = {
    folders: [drafts!.id, old!.id],
    blocks: named.map(({ id }) => id),
    prompts: [left.id],
  }
  updatePrompt(left.id, { folderId: null })
  const late = createBlock({ ...block, folderId: drafts!.id })

  await assert.rejects(() => deleteFolderWith(work!.id, contents, 'local'), {
    code: 'FOLDER_IN_USE',
  })
  assert.deepEqual(names(getFolders()), ['Work', 'Drafts'])
  assert.equal(getBlock(late.id)?.folderId, drafts!.id)
  assert.deepEqual(
    named.map(({ id }) => getBlock(id)),
    [null, null, null],
  )
  assert.equal(getPrompt(left.id)?.folderId, null)

  const fresh = createFolder({ name: 'Fresh', parentId: drafts!.id })
  const all = { ...contents, blocks: [late.id] }
  await assert.rejects(() => deleteFolderWith(work!.id, all, 'local'), { code: 'FOLDER_IN_USE' })
  await deleteFolderWith(work!.id, { ...all, folders: [drafts!.id, fresh.id] }, 'local')
  assert.deepEqual(getFolders(), [])
})

test('what is filed anew, in whatever way, has nothing to do with its deleted folder any more', async (t) => {
  openTestLibrary(t)
  const folderId = createFolder({ name: 'New', parentId: null }).id
  const team = createLibrary({ name: 'Team' })
  const code = '{"brindlewickFormat":"blocks/v1","blocks":[]}'
  const ways: Record<string, (id: string) => void> = {
    save: (id) => updatePrompt(id, { folderId }),
    code: (id) => updatePromptFromCode(id, { ...prompt, code, folderId }),
    move: (id) => {
      movePrompt(id, team.id)
      movePrompt(id, 'local')
    },
  }
  for (const [way, file] of Object.entries(ways)) {
    const old = createFolder({ name: 'Old', parentId: null })
    const { id } = createPrompt({ ...prompt, folderId: old.id })
    await deleteFolder(old.id, { recursive: true })
    restoreDeletedItem('prompt', id)
    const waiting = getDb().prepare(
      "SELECT folder_id FROM sync_early_folders WHERE library_id = 'local' AND item_id = ?",
    )
    assert.equal(waiting.get(id)?.folder_id, old.id)
    file(id)
    assert.equal(waiting.get(id), undefined, way)
  }
})
