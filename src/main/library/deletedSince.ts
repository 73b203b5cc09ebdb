/**
 * Since when a deleted item could be restored here. Another computer may tell of a deletion weeks after it was
 * made, or by a clock that is years behind: before that, nobody could have brought the item back. So each start
 * notes what has come among the deleted items since the one before.
 */

import type { DatabaseSync } from 'node:sqlite'
import type { EntityType } from '../../shared/items.ts'
import { restorableSince } from '../storage/remembered/queries.ts'
import { forgetAll, remember } from '../storage/remembered/recall.ts'
import { ITEM_TABLES } from './itemState.ts'

/**
 * As a column of the item's table; `:lastStart` is the time of the last start. A library that was joined since
 * brings along what was deleted long before.
 */
export function deletedSince(entityType: EntityType): string {
  return `coalesce(${restorableSince(entityType)},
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
      .map((row) => ({ ...row, entityType })),
  ) as { libraryId: string; id: string; since: string; entityType: EntityType }[]
  forgetAll(db, 'restorable')
  for (const { libraryId, id, since, entityType } of notes) {
    remember(db, libraryId, 'restorable', [id, entityType], { since })
  }
}
