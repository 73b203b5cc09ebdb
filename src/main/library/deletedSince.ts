/**
 * Since when a deleted item could be restored here. Another computer may tell of a deletion weeks after it was
 * made, or by a clock that is years behind: before that, nobody could have brought the item back. So each start
 * notes what has come among the deleted items since the one before.
 */

import type { DatabaseSync } from 'node:sqlite'
import type { EntityType } from '../../shared/items.ts'
import { ITEM_TABLES } from './itemState.ts'

/**
 * As a column of the item's table; `:lastStart` is the time of the last start. A library that was joined since
 * brings along what was deleted long before.
 */
export function deletedSince(entityType: EntityType): string {
  return `coalesce(
    (SELECT ts FROM sync_item_clock
      WHERE library_id = workspace_id AND kind = 'deleted' AND item_id = id || ':${entityType}'),
    max(deleted_at, coalesce(
      (SELECT :lastStart FROM sync_libraries
        WHERE library_id = workspace_id AND created_at < :lastStart), '')))`
}

export function noteDeletedSince(db: DatabaseSync, lastStart: string) {
  const notes = (['block', 'prompt'] as const).flatMap((entityType) =>
    db
      .prepare(`
        SELECT workspace_id AS libraryId, id, ${deletedSince(entityType)} AS since
        FROM ${ITEM_TABLES[entityType]}
        WHERE deleted_at IS NOT NULL AND workspace_id IN (SELECT library_id FROM sync_libraries)`)
      .all({ lastStart })
      .map(({ libraryId, id, since }) => [libraryId, `${id}:${entityType}`, since] as const),
  )
  db.exec("DELETE FROM sync_item_clock WHERE kind = 'deleted'")
  const insert = db.prepare(`
    INSERT INTO sync_item_clock (library_id, kind, item_id, ts, device_id) VALUES (?, 'deleted', ?, ?, '')`)
  for (const note of notes) insert.run(...note)
}
