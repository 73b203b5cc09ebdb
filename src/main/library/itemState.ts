/** The states that blocks and prompts share: live, archived or deleted. A deleted row stays until it is purged. */

import type { DatabaseSync } from 'node:sqlite'
import type { EntityType } from '../../shared/items.ts'
import { IN_JSON_IDS } from '../storage/conditions.ts'
import { getDb } from '../storage/database.ts'
import { changeStamp } from '../storage/requestContext.ts'
import { stampRow, withTransaction } from '../storage/transactions.ts'
import { assertCanWrite } from '../storage/writeRules.ts'

export const ITEM_TABLES = { block: 'blocks', prompt: 'prompts' } as const
type ItemTable = (typeof ITEM_TABLES)[EntityType]

/** The order of live items: active ones oldest first, then the archived, the last archived first. */
export const ARCHIVED_LAST = `archived_at IS NOT NULL, archived_at DESC,
  CASE WHEN archived_at IS NULL THEN created_at END, rowid`

/** Whether the library has the item and it isn't deleted; an archived one counts. */
export function isLive(
  db: DatabaseSync,
  entityType: EntityType,
  id: string,
  libraryId: string,
): boolean {
  const live = db.prepare(`
    SELECT 1 FROM ${ITEM_TABLES[entityType]}
    WHERE id = ? AND workspace_id = ? AND deleted_at IS NULL`)
  return live.get(id, libraryId) !== undefined
}

/** For a row of comments or results: one may have stayed behind when its item went to another library. */
export const isBesideItem = (entityType: EntityType) =>
  `workspace_id = (SELECT workspace_id FROM ${ITEM_TABLES[entityType]} WHERE id = entity_id)`

/** Gives whether there was such an item. Archiving an archived one moves its archive time. */
export function setArchived(
  entityType: EntityType,
  id: string,
  archived: boolean,
  libraryId: string,
): boolean {
  const db = getDb()
  const table = ITEM_TABLES[entityType]
  const archivedAt = archived ? new Date().toISOString() : null
  if (!isLive(db, entityType, id, libraryId)) return false
  withTransaction(db, () => {
    assertCanWrite(db, libraryId)
    db.prepare(`UPDATE ${table} SET archived_at = ? WHERE id = ?`).run(archivedAt, id)
    stampRow(db, table, id)
  })
  return true
}

/** Rows that are deleted already keep the time of their own deletion. */
export function markDeleted(
  db: DatabaseSync,
  table: ItemTable,
  ids: readonly string[],
  at: string,
) {
  const { by, via } = changeStamp(db)
  db.prepare(`
    UPDATE ${table} SET deleted_at = ?, deleted_by = ?, updated_by = ?, updated_via = ?
    WHERE id ${IN_JSON_IDS} AND deleted_at IS NULL`).run(at, by, by, via, JSON.stringify(ids))
}

/**
 * Prompts take the blocks embedded in them along. The shared time is what later tells
 * these blocks from one that was deleted on its own: only they come back with the prompt.
 */
export function markPromptsDeleted(db: DatabaseSync, promptIds: readonly string[], at: string) {
  markDeleted(db, 'prompts', promptIds, at)
  markDeleted(db, 'blocks', embeddedBlockIds(db, promptIds), at)
}

/** The blocks that belong to the prompts, in whatever state. */
export function embeddedBlockIds(db: DatabaseSync, promptIds: readonly string[]): string[] {
  return db
    .prepare(`SELECT id FROM blocks WHERE scoped_to_prompt_id ${IN_JSON_IDS}`)
    .all(JSON.stringify(promptIds))
    .map((row) => String(row.id))
}
