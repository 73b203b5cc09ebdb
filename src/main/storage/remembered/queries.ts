/** What is remembered, for questions about many items at once. */

import type { DatabaseSync } from 'node:sqlite'
import type { EntityType } from '../../../shared/items.ts'
import { wordOf } from './kinds.ts'
import { namesIn } from './recall.ts'

/** Those that were moved away, and that somebody may have restored since. Of most, nobody has ever heard again. */
export function perhapsRestored(
  db: DatabaseSync,
  libraryId: string,
): { id: string; kind: EntityType; movedAt: string }[] {
  return db
    .prepare(`
      SELECT item_id AS key, ts AS movedAt FROM sync_item_clock AS item
      WHERE library_id = ? AND kind = ? AND seed = 0 AND (row_hash IS NULL OR EXISTS (
        SELECT 1 FROM sync_item_clock AS next
        WHERE next.library_id = item.library_id AND next.item_id = item.row_hash
          AND next.kind IN ('block', 'prompt')
          AND substr(item.item_id, -1 - length(next.kind)) = ':' || next.kind))`)
    .all(libraryId, wordOf('movedAway'))
    .map(({ key, movedAt }) => {
      const [id, kind] = namesIn('movedAway', String(key)) as [string, EntityType]
      return { id, kind, movedAt: String(movedAt) }
    })
}

/** As a condition on items of one kind: it was moved away, and is here again under another id. */
export function isRestored(entityType: EntityType): string {
  return `EXISTS (
    SELECT 1 FROM sync_item_clock WHERE library_id = workspace_id AND kind = '${wordOf('movedAway')}'
      AND item_id = id || ':${entityType}' AND seed = 1)`
}

/** As a column of the same: since when a deleted one could be restored, as far as that was noted. */
export function restorableSince(entityType: EntityType): string {
  return `(
    SELECT ts FROM sync_item_clock WHERE library_id = workspace_id AND kind = '${wordOf('restorable')}'
      AND item_id = id || ':${entityType}')`
}

/**
 * As a condition on the version `theirs` of an `item`, and on `mine`, the last one before it by this computer:
 * whether it was noted that its author had read that, or hadn't.
 */
export function wasNoted(what: 'read' | 'unread'): string {
  return `EXISTS (
    SELECT 1 FROM sync_item_clock AS noted
    WHERE noted.library_id = item.workspace_id AND noted.kind = '${wordOf(what)}'
      AND noted.item_id > item.id || ':' AND noted.item_id < item.id || ';'
      AND noted.device_id = theirs.author_id
      AND noted.seed >= mine.rowid AND noted.seed < theirs.rowid
      ${what === 'unread' ? 'AND noted.ts >= theirs.created_at' : ''})`
}
