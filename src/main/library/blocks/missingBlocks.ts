/**
 * A prompt may name a block that this computer doesn't have: it lies in a library that only another
 * computer has joined, or was taken to one. That is no deletion, and nobody should take it out.
 */

import type { DatabaseSync } from 'node:sqlite'
import { IN_JSON_IDS } from '../../storage/conditions.ts'

export function isBlockElsewhere(db: DatabaseSync, id: string): boolean {
  const row = db.prepare('SELECT workspace_id, deleted_at FROM blocks WHERE id = ?').get(id)
  if (row?.deleted_at === null) return false
  const known = (kind: 'gone' | 'left', key: string) =>
    db
      .prepare(`
        SELECT library_id AS libraryId FROM sync_item_clock
        WHERE library_id IN (SELECT id FROM libraries) AND kind = ? AND item_id = ?`)
      .all(kind, key)
      .map(({ libraryId }) => libraryId)
  // Where it lay last, it was deleted, unless it was taken away from there.
  const places = row ? [row.workspace_id] : known('gone', id)
  const left = known('left', `${id}:block`)
  return places.every((place) => left.includes(place))
}

/** Of these, the blocks that were deleted. */
export function deletedAmong(db: DatabaseSync, ids: Iterable<string>): string[] {
  const missing = db
    .prepare(`
      SELECT value AS id FROM json_each(?)
      WHERE NOT EXISTS (SELECT 1 FROM blocks WHERE blocks.id = value AND deleted_at IS NULL)`)
    .all(JSON.stringify([...ids]))
  return missing.map((row) => String(row.id)).filter((id) => !isBlockElsewhere(db, id))
}

/** Of these, those that can't be restored either. */
export function goneAmong(db: DatabaseSync, ids: readonly string[]): string[] {
  const isHere = db.prepare('SELECT 1 FROM blocks WHERE id = ?')
  return ids.filter((id) => isHere.get(id) === undefined && !isBlockElsewhere(db, id))
}

/** For a library that comes from elsewhere, and names blocks that were deleted there. */
export function noteDeletedElsewhere(db: DatabaseSync, libraryId: string, ids: readonly string[]) {
  db.prepare(`
    INSERT OR IGNORE INTO sync_item_clock (library_id, kind, item_id, ts, device_id)
    SELECT ?, 'gone', value, '', '' FROM json_each(?)`).run(libraryId, JSON.stringify(ids))
}

/** Before the blocks are removed for good. */
export function noteGoneBlocks(db: DatabaseSync, ids: readonly string[]) {
  db.prepare(`
    INSERT OR IGNORE INTO sync_item_clock (library_id, kind, item_id, ts, device_id)
    SELECT workspace_id, 'gone', id, '', '' FROM blocks WHERE id ${IN_JSON_IDS}
    ORDER BY rowid`).run(JSON.stringify(ids))
}
