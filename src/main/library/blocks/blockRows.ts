/**
 * How a block's row and its versions are written. Prompts use this too, for the blocks
 * embedded in them. Everything here runs inside the caller's transaction.
 */

import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import type { AiMarker, Block } from '../../../shared/items.ts'
import { encryptString, readText } from '../../storage/encryption.ts'
import { changeStamp } from '../../storage/requestContext.ts'
import { stampRow } from '../../storage/transactions.ts'
import { linkAiRunToItem } from '../aiRuns.ts'
import { assertReadable } from '../unreadable.ts'
import { versionTime } from '../versionOrder.ts'

/** What a version keeps of a block. */
export type BlockWords = Pick<Block, 'name' | 'type' | 'content' | 'tags' | 'unreadable'>

/** Stores a new block with its stamp and its first version. */
export function addBlock(
  db: DatabaseSync,
  block: Block,
  marker: AiMarker | null = null,
  versionId?: string,
) {
  insertBlock(db, block)
  stampRow(db, 'blocks', block.id)
  captureBlockVersion(db, block.id, block, block.createdAt, marker, versionId)
}

/** Only the row: for a block that comes back from a version, not from a person's hand. */
export function insertBlock(db: DatabaseSync, block: Block) {
  db.prepare(`
    INSERT INTO blocks (id, workspace_id, type, name, content, tags, folder_id, archived_at, rating,
      favorite, scoped_to_prompt_id, created_at, updated_at)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`).run(
    block.id,
    block.libraryId,
    block.type,
    block.name,
    encryptString(block.content),
    JSON.stringify(block.tags),
    block.folderId,
    block.archivedAt,
    block.rating,
    Number(block.favorite),
    block.scopedToPromptId,
    block.createdAt,
    block.updatedAt,
  )
}

/** A damaged text makes no version: it would only push down the last one that can be read. */
export function captureBlockVersion(
  db: DatabaseSync,
  blockId: string,
  words: BlockWords,
  at: string,
  marker: AiMarker | null = null,
  versionId: string = randomUUID(),
) {
  if (words.unreadable) return
  const { by, via } = changeStamp(db)
  const createdAt = versionTime(db, 'block', blockId, at)
  db.prepare(`
    INSERT INTO block_versions (id, block_id, name, type, content, tags, ai_run_id, ai_provider,
      ai_model, author_id, via, created_at)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`).run(
    versionId,
    blockId,
    words.name,
    words.type,
    encryptString(words.content),
    JSON.stringify(words.tags),
    marker?.runId ?? null,
    marker?.provider ?? null,
    marker?.model ?? null,
    by,
    via,
    createdAt,
  )
  if (marker?.runId) linkAiRunToItem(db, marker.runId, blockId)
}

/**
 * The block with another text. Of a damaged text readers are given an empty one, so whoever sends
 * that back changes nothing; what replaces it must be the text of one of its versions.
 */
export function withText(db: DatabaseSync, block: Block, content = block.content): Block {
  if (!block.unreadable) return { ...block, content }
  if (content === '') return block
  const versions = db.prepare('SELECT content FROM block_versions WHERE block_id = ?').all(block.id)
  const isKnown = versions.some((version) => readText(String(version.content)) === content)
  if (!isKnown) assertReadable(block)
  const { unreadable: _damaged, ...readable } = block
  return { ...readable, content }
}

/** Whether a change of a block is worth a version. */
export function wordsChanged(next: BlockWords, stored: BlockWords): boolean {
  return (
    next.name !== stored.name ||
    next.type !== stored.type ||
    next.content !== stored.content ||
    tagsChanged(next.tags, stored.tags)
  )
}

/** A new order makes no version, but it is stored, and sent to the library's other computers. */
export function tagsMoved(next: readonly string[], stored: readonly string[]): boolean {
  return next.some((tag, index) => tag !== stored[index])
}

/** Another order of the same tags is no change. */
export function tagsChanged(next: readonly string[], stored: readonly string[]): boolean {
  return next.length !== stored.length || next.some((tag) => !stored.includes(tag))
}
