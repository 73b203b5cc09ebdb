/**
 * Blocks: the named pieces of text that prompts are built from. One that is embedded in a
 * prompt belongs to it: it stands in no list of blocks, and a change to it is a change to the prompt.
 */

import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import {
  type AiMarker,
  type Block,
  type BlockVersion,
  PERSONAL_LIBRARY_ID,
  type SavedBlock,
  type UsedByPrompt,
} from '../../../shared/items.ts'
import type { Begun } from '../../../shared/schemas/began.ts'
import type { BlockInput, BlockPatch, CopyInput } from '../../../shared/schemas/blocks.ts'
import { IN_JSON_IDS, type Libraries, scopeSql } from '../../storage/conditions.ts'
import { getDb } from '../../storage/database.ts'
import { encryptString } from '../../storage/encryption.ts'
import { visibleScope } from '../../storage/libraries.ts'
import {
  BLOCK_ITEM_COLUMNS,
  type BlockRow,
  normalizeRating,
  type PromptRow,
  rowToBlock,
} from '../../storage/records.ts'
import { rowSlices } from '../../storage/rowSlices.ts'
import { stampRow, withTransaction } from '../../storage/transactions.ts'
import { rowToBlockVersion } from '../../storage/versionRecords.ts'
import { assertCanWrite } from '../../storage/writeRules.ts'
import { copyExpectedOutputs, deleteExpectedOutputsForEntities } from '../expectedOutputs.ts'
import { assertFolderInLibrary, forgetEarlyFolder, withItemTransaction } from '../folders.ts'
import { isLive, markDeleted, setArchived } from '../itemState.ts'
import { deleteNotesForEntities } from '../notes.ts'
import { toStoredPrompt } from '../prompts/promptRows.ts'
import { capturePromptVersion } from '../prompts/promptVersionCapture.ts'
import { settled } from '../settled.ts'
import { timeOfEdit } from '../timeOfEdit.ts'
import { assertReadable } from '../unreadable.ts'
import { currentFirst, presentOrigin } from '../versionOrder.ts'
import { addBlock, captureBlockVersion, tagsMoved, withText, wordsChanged } from './blockRows.ts'
import { noteGoneBlocks } from './missingBlocks.ts'
import { attachUsedBy, buildUsedByMap, getPromptRefsForUsedBy } from './usedBy.ts'

type BlockWithUsedBy = Block & { usedBy: UsedByPrompt[] }

/** Active blocks, oldest first, embedded ones too. */
export function getBlocks(libraries: Libraries = PERSONAL_LIBRARY_ID): Block[] {
  return selectBlocks(libraries, 'archived_at IS NULL', 'created_at')
}

/** A library's own active blocks whose type holds this text, the last changed first, slice by slice. */
export function* recentBlocksOfType(type: string, libraryId: string): Generator<Block[]> {
  const slices = rowSlices(getDb(), {
    table: 'blocks',
    columns: `${BLOCK_ITEM_COLUMNS}, content`,
    where: `workspace_id = ? AND instr(type, ?) > 0 AND scoped_to_prompt_id IS NULL
      AND archived_at IS NULL AND deleted_at IS NULL`,
    params: [libraryId, type],
    order: 'updated_at DESC, id',
  })
  for (const rows of slices) yield rows.map(rowToBlock)
}

/** The active blocks that are part of a prompt. */
export function getEmbeddedBlocks(libraries: Libraries = PERSONAL_LIBRARY_ID): Block[] {
  const where = 'scoped_to_prompt_id IS NOT NULL AND archived_at IS NULL'
  return selectBlocks(libraries, where, 'created_at')
}

/** The last archived first, embedded ones too. */
export function getArchivedBlocks(libraries: Libraries = PERSONAL_LIBRARY_ID): Block[] {
  return selectBlocks(libraries, 'archived_at IS NOT NULL', 'archived_at DESC')
}

export function getBlock(id: string, libraryId = PERSONAL_LIBRARY_ID): Block | null {
  const row = findBlockRow(getDb(), id, libraryId)
  return row ? rowToBlock(row) : null
}

/** Of any visible library, archived and embedded ones too; those that are gone are left out. */
export function getBlocksById(ids: readonly string[]): Block[] {
  const scope = scopeSql(visibleScope())
  return getDb()
    .prepare(`
      SELECT ${BLOCK_ITEM_COLUMNS}, content FROM blocks
      WHERE id ${IN_JSON_IDS} AND ${scope.sql} AND deleted_at IS NULL`)
    .all(JSON.stringify(ids), ...scope.params)
    .map(rowToBlock)
}

export function getBlockWithUsedBy(
  id: string,
  libraryId = PERSONAL_LIBRARY_ID,
): BlockWithUsedBy | null {
  const block = getBlock(id, libraryId)
  return block && attachUsedBy(block, buildUsedByMap(getPromptRefsForUsedBy(visibleScope(), id)))
}

export function createBlock(
  input: BlockInput,
  libraryId = PERSONAL_LIBRARY_ID,
  marker: AiMarker | null = null,
): SavedBlock {
  const db = getDb()
  const now = new Date().toISOString()
  const block: Block = {
    id: randomUUID(),
    libraryId,
    type: input.type,
    name: input.name,
    content: input.content,
    tags: input.tags ?? [],
    folderId: input.folderId ?? null,
    archivedAt: null,
    rating: normalizeRating(input.rating),
    favorite: input.favorite ?? false,
    scopedToPromptId: null,
    createdAt: now,
    updatedAt: now,
  }
  withItemTransaction(db, () => {
    assertCanWrite(db, libraryId)
    assertFolderInLibrary(db, block.folderId, libraryId)
    addBlock(db, block, marker)
  })
  return savedBlock(block)
}

/** The words and expected outputs of a block as a new library block, also from an embedded one. */
export function copyBlock(
  id: string,
  { folderId, name }: CopyInput,
  libraryId = PERSONAL_LIBRARY_ID,
): Block | null {
  const db = getDb()
  const source = getBlock(id, libraryId)
  if (!source) return null
  assertReadable(source)
  const now = new Date().toISOString()
  const copy: Block = {
    ...source,
    id: randomUUID(),
    name: name ?? `${source.name} (copy)`,
    folderId,
    archivedAt: null,
    rating: null,
    favorite: false,
    scopedToPromptId: null,
    createdAt: now,
    updatedAt: now,
  }
  withItemTransaction(db, () => {
    assertCanWrite(db, libraryId)
    assertFolderInLibrary(db, folderId, libraryId)
    addBlock(db, copy)
    copyExpectedOutputs('block', id, copy.id, libraryId, now)
  })
  return copy
}

export function updateBlock(
  id: string,
  save: Begun<BlockPatch>,
  libraryId = PERSONAL_LIBRARY_ID,
  marker: AiMarker | null = null,
): SavedBlock | null {
  const db = getDb()
  const row = findBlockRow(db, id, libraryId)
  if (!row) return null
  const stored = rowToBlock(row)
  const patch = settled(save, stored, libraryId)
  const next: Block = {
    ...withText(db, stored, patch.content),
    type: patch.type ?? stored.type,
    name: patch.name ?? stored.name,
    tags: patch.tags ?? stored.tags,
    folderId: patch.folderId === undefined ? stored.folderId : patch.folderId,
    rating: patch.rating === undefined ? stored.rating : normalizeRating(patch.rating),
    favorite: patch.favorite ?? stored.favorite,
  }
  const newWords = wordsChanged(next, stored)
  const newFolder = next.folderId !== stored.folderId
  // Rating and favourite are the person's own marks: they change neither time nor author.
  const content = newWords || newFolder
  const now = new Date().toISOString()
  if (content) next.updatedAt = timeOfEdit(stored.updatedAt, now)

  withItemTransaction(db, () => {
    assertCanWrite(db, libraryId, { content: content || tagsMoved(next.tags, stored.tags) })
    if (newFolder) {
      assertFolderInLibrary(db, next.folderId, libraryId)
      forgetEarlyFolder(db, 'block', id, libraryId)
    }
    writeBlock(
      db,
      next,
      next.content === stored.content ? row.content : encryptString(next.content),
    )
    if (content) stampRow(db, 'blocks', id)
    if (!newWords) return
    captureBlockVersion(db, id, next, now, marker)
    if (next.scopedToPromptId !== null) {
      capturePromptVersionForEmbeddedBlockOwner(db, next.scopedToPromptId, libraryId, now)
    }
  })
  return savedBlock(next)
}

/** The words of an embedded block are part of its prompt, so they change with a version of it. */
function capturePromptVersionForEmbeddedBlockOwner(
  db: DatabaseSync,
  promptId: string,
  libraryId: string,
  at: string,
) {
  const row = db
    .prepare('SELECT * FROM prompts WHERE id = ? AND workspace_id = ?')
    .get(promptId, libraryId)
  if (!row) return
  const prompt = toStoredPrompt(row as PromptRow)
  const updatedAt = timeOfEdit(prompt.updatedAt, at)
  db.prepare('UPDATE prompts SET updated_at = ? WHERE id = ?').run(updatedAt, promptId)
  capturePromptVersion(db, promptId, prompt, at)
}

/** What the block shows, whatever its state, and then the others, the newest first. */
export function getBlockVersions(blockId: string, libraryId = PERSONAL_LIBRARY_ID): BlockVersion[] {
  const db = getDb()
  const row = db
    .prepare('SELECT * FROM blocks WHERE id = ? AND workspace_id = ?')
    .get(blockId, libraryId)
  if (!row) return []
  const versions = db
    .prepare('SELECT * FROM block_versions WHERE block_id = ? ORDER BY created_at DESC, rowid DESC')
    .all(blockId)
    .map(rowToBlockVersion)
  const { name, type, content, tags, unreadable } = rowToBlock(row)
  if (unreadable) return versions
  const present = { ...presentOrigin(row), blockId, name, type, content, tags }
  return currentFirst(
    versions,
    present,
    (version) => !version.unreadable && !wordsChanged(version, present),
  )
}

export function setBlockArchived(
  id: string,
  archived: boolean,
  libraryId = PERSONAL_LIBRARY_ID,
): Block | null {
  return setArchived('block', id, archived, libraryId) ? getBlock(id, libraryId) : null
}

/** Prompts that use the block keep naming it. `at`: the time of all that goes together. */
export function deleteBlock(
  id: string,
  libraryId = PERSONAL_LIBRARY_ID,
  at = new Date().toISOString(),
) {
  const db = getDb()
  if (!isLive(db, 'block', id, libraryId)) return
  withTransaction(db, () => {
    assertCanWrite(db, libraryId)
    markDeleted(db, 'blocks', [id], at)
  })
}

/** Removes blocks for good, inside the caller's transaction. Their versions go with the rows. */
export function deleteBlockCascade(db: DatabaseSync, ids: readonly string[]) {
  noteGoneBlocks(db, ids)
  deleteNotesForEntities('block', ids)
  deleteExpectedOutputsForEntities('block', ids)
  db.prepare(`DELETE FROM blocks WHERE id ${IN_JSON_IDS}`).run(JSON.stringify(ids))
}

function selectBlocks(libraries: Libraries, where: string, order: string): Block[] {
  const scope = scopeSql(libraries)
  const slices = rowSlices(getDb(), {
    table: 'blocks',
    columns: `${BLOCK_ITEM_COLUMNS}, content`,
    where: `${scope.sql} AND deleted_at IS NULL AND ${where}`,
    params: scope.params,
    order,
  })
  return [...slices].flat().map(rowToBlock)
}

function findBlockRow(db: DatabaseSync, id: string, libraryId: string): BlockRow | null {
  const row = db
    .prepare('SELECT * FROM blocks WHERE id = ? AND workspace_id = ? AND deleted_at IS NULL')
    .get(id, libraryId)
  return (row as BlockRow | undefined) ?? null
}

/** Text that didn't change keeps its stored form: a new one would be sent to other computers. */
function writeBlock(db: DatabaseSync, block: Block, storedContent: string) {
  db.prepare(`
    UPDATE blocks SET type = ?, name = ?, content = ?, tags = ?, folder_id = ?, rating = ?,
      favorite = ?, updated_at = ?
    WHERE id = ?`).run(
    block.type,
    block.name,
    storedContent,
    JSON.stringify(block.tags),
    block.folderId,
    block.rating,
    Number(block.favorite),
    block.updatedAt,
    block.id,
  )
}

function savedBlock({ scopedToPromptId: _owner, ...saved }: Block): SavedBlock {
  return saved
}
