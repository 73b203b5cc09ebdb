/** The blocks that belong to one prompt: copied with it, kept in its versions, restored from them. */

import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import type { Block, BlockRef, EmbeddedBlockSnapshot, SaveMode } from '../../../shared/items.ts'
import { IN_JSON_IDS } from '../../storage/conditions.ts'
import { encryptString } from '../../storage/encryption.ts'
import { isLibraryVisible, requireLibrary } from '../../storage/libraries.ts'
import { rowToBlock } from '../../storage/records.ts'
import { parseBlockRefs } from '../../storage/storedLists.ts'
import { rowToBlockVersion } from '../../storage/versionRecords.ts'
import type { StoredPrompt } from '../prompts/promptRows.ts'
import { timeOfEdit } from '../timeOfEdit.ts'
import { assertReadable } from '../unreadable.ts'
import {
  addBlock,
  type BlockWords,
  captureBlockVersion,
  insertBlock,
  wordsChanged,
} from './blockRows.ts'

type Owner = Pick<StoredPrompt, 'id' | 'libraryId' | 'folderId'>

/** A new block of the prompt, in the prompt's folder; not stored yet. */
export function newEmbeddedBlock(owner: Owner, words: BlockWords, now: string): Block {
  return {
    id: randomUUID(),
    libraryId: owner.libraryId,
    type: words.type,
    name: words.name,
    content: words.content,
    tags: words.tags,
    folderId: owner.folderId,
    archivedAt: null,
    rating: null,
    favorite: false,
    scopedToPromptId: owner.id,
    createdAt: now,
    updatedAt: now,
  }
}

/** Writes a change that was made through the prompt; new words make a version of the block. */
export function updateEmbeddedBlock(db: DatabaseSync, next: Block, stored: Block) {
  const { id, name, type, tags, scopedToPromptId, updatedAt: now } = next
  const updatedAt = timeOfEdit(stored.updatedAt, now)
  const keepsText = next.content === stored.content && next.unreadable === stored.unreadable
  const content = keepsText ? null : encryptString(next.content)
  db.prepare(`
    UPDATE blocks SET name = ?, type = ?, content = coalesce(?, content), tags = ?,
      scoped_to_prompt_id = ?, updated_at = ?
    WHERE id = ?`).run(
    ...[name, type, content, JSON.stringify(tags), scopedToPromptId, updatedAt, id],
  )
  if (wordsChanged(next, stored)) captureBlockVersion(db, id, next, now)
}

/**
 * The words of the blocks, in the order of the prompt's list; null for a static prompt. A damaged
 * block is left out: restoring the version then leaves it to the versions that have its text.
 */
export function snapshotEmbeddedBlocks(
  db: DatabaseSync,
  promptId: string,
  saveMode: SaveMode,
  blocksJson: string | null,
): EmbeddedBlockSnapshot[] | null {
  if (saveMode !== 'dynamic') return null
  const refs = parseBlockRefs(blocksJson) ?? []
  const blocks = embeddedAmong(db, promptId, refs)
  return refs.flatMap(({ blockId }) => {
    const block = blocks.get(blockId)
    if (!block || block.unreadable) return []
    const { id, name, type, content, tags } = block
    return { id, name, type, content, tags }
  })
}

/** For a version that was made of another computer's change, and doesn't hold them itself. */
export function embeddedBlocksAt(
  db: DatabaseSync,
  promptId: string,
  refs: readonly BlockRef[],
  time: string,
): EmbeddedBlockSnapshot[] {
  const rows = db
    .prepare(`SELECT id FROM blocks WHERE id ${IN_JSON_IDS} AND scoped_to_prompt_id = ?`)
    .all(JSON.stringify(refs.map(({ blockId }) => blockId)), promptId)
  const own = new Set(rows.map((row) => row.id))
  return refs.flatMap(({ blockId }) => (own.has(blockId) && blockAt(db, blockId, time)) || [])
}

/**
 * The words that a block had at that time, or with which it arrived here later, by its own history. Null if that
 * can't be read.
 */
export function blockAt(db: DatabaseSync, id: string, time: string): EmbeddedBlockSnapshot | null {
  const row =
    db
      .prepare(`
        SELECT * FROM block_versions WHERE block_id = ? AND created_at <= ?
        ORDER BY created_at DESC, rowid DESC LIMIT 1`)
      .get(id, time) ??
    db
      .prepare('SELECT * FROM block_versions WHERE block_id = ? ORDER BY created_at, rowid LIMIT 1')
      .get(id)
  const version = row && rowToBlockVersion(row)
  if (!version || version.unreadable) return null
  const { name, type, content, tags } = version
  return { id, name, type, content, tags }
}

/** Gives the copy's list of blocks, in which the prompt's own blocks are new ones. */
export function copyEmbeddedBlocks(
  db: DatabaseSync,
  refs: readonly BlockRef[],
  source: StoredPrompt,
  copy: StoredPrompt,
): BlockRef[] {
  const blocks = embeddedAmong(db, source.id, refs)
  return refs.map((ref) => {
    const block = blocks.get(ref.blockId)
    if (!block) return ref
    assertReadable(block)
    const clone = newEmbeddedBlock(copy, block, copy.createdAt)
    addBlock(db, clone)
    return { ...ref, blockId: clone.id }
  })
}

type EmbeddedRestore = { changed: boolean; skipped: { id: string; name: string }[] }

/**
 * Brings the prompt's own blocks back to a version's words, those too that were deleted on their
 * own, if this person may restore deleted items. Blocks that left the prompt stay as they are.
 */
export function restoreEmbeddedBlocks(
  db: DatabaseSync,
  owner: StoredPrompt,
  snapshots: readonly EmbeddedBlockSnapshot[],
  now: string,
): EmbeddedRestore {
  const canUndelete = requireLibrary(db, owner.libraryId).role === 'owner'
  const restore: EmbeddedRestore = { changed: false, skipped: [] }
  for (const snapshot of snapshots) {
    const { id, name, type, content, tags } = snapshot
    // In any library: a block that was promoted may have moved since, and its id with it.
    const row = db.prepare('SELECT * FROM blocks WHERE id = ?').get(id)
    if (!row) {
      insertBlock(db, { ...newEmbeddedBlock(owner, snapshot, now), id })
      captureBlockVersion(db, id, snapshot, now)
      restore.changed = true
      continue
    }
    const block = rowToBlock(row)
    const isDeleted = row.deleted_at !== null
    if (block.scopedToPromptId !== owner.id || (isDeleted && !canUndelete)) {
      const shownName = isLibraryVisible(block.libraryId, db) ? block.name : name
      restore.skipped.push({ id, name: shownName })
      continue
    }
    if (isDeleted) {
      db.prepare('UPDATE blocks SET deleted_at = NULL, deleted_by = NULL WHERE id = ?').run(id)
      restore.changed = true
    }
    if (block.unreadable || wordsChanged(snapshot, block)) {
      const { unreadable: _lost, ...known } = block
      updateEmbeddedBlock(db, { ...known, name, type, content, tags, updatedAt: now }, block)
      restore.changed = true
    }
  }
  return restore
}

function embeddedAmong(
  db: DatabaseSync,
  promptId: string,
  refs: readonly BlockRef[],
): Map<string, Block> {
  const ids = JSON.stringify(refs.map((ref) => ref.blockId))
  const rows = db
    .prepare(`SELECT * FROM blocks WHERE id ${IN_JSON_IDS} AND scoped_to_prompt_id = ?`)
    .all(ids, promptId)
  return new Map(rows.map(rowToBlock).map((block) => [block.id, block]))
}
