/**
 * A prompt may name a block that this computer doesn't have: it lies in a library that only another
 * computer has joined, or was taken to one. That is no deletion, and nobody should take it out.
 */

import type { DatabaseSync } from 'node:sqlite'
import { IN_JSON_IDS } from '../../storage/conditions.ts'
import { librariesThatRecall, remember } from '../../storage/remembered/recall.ts'

export function isBlockElsewhere(db: DatabaseSync, id: string): boolean {
  const row = db.prepare('SELECT workspace_id, deleted_at FROM blocks WHERE id = ?').get(id)
  if (row?.deleted_at === null) return false
  // Where it lay last, it was deleted, unless it was moved away from there.
  const places = row ? [String(row.workspace_id)] : librariesThatRecall(db, 'gone', [id])
  const movedFrom = librariesThatRecall(db, 'movedAway', [id, 'block'])
  return places.every((place) => movedFrom.includes(place))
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
  for (const id of ids) remember(db, libraryId, 'gone', [id], {})
}

/** Before the blocks are removed for good. */
export function noteGoneBlocks(db: DatabaseSync, ids: readonly string[]) {
  const blocks = db
    .prepare(`
      SELECT workspace_id AS libraryId, id FROM blocks WHERE id ${IN_JSON_IDS} ORDER BY rowid`)
    .all(JSON.stringify(ids)) as { libraryId: string; id: string }[]
  for (const { libraryId, id } of blocks) remember(db, libraryId, 'gone', [id], {})
}
