/**
 * What `sync_item_clock` remembers of a library's items, beside when they last changed, and what of that outlives the
 * library's folder.
 */

import type { DatabaseSync } from 'node:sqlite'
import { ITEM_TABLES } from './schema/syncCapture.ts'

type ClockRow = { kind: string; item_id: string }

/** Whether a row still says something when the library's folder is forgotten, or another one is chosen. */
export function outlivesFolder(
  db: DatabaseSync,
  libraryId: string,
  { kind, item_id: key }: ClockRow,
): boolean {
  const isIn = (table: string, id: string) =>
    db.prepare(`SELECT 1 FROM ${table} WHERE id = ? AND workspace_id = ?`).get(id, libraryId) !==
    undefined
  const table = ITEM_TABLES.get(kind)
  if (table) return isIn(table, key)
  // Whoever joins others, or joins them again, takes their settings.
  if (kind === 'preference') return false
  // A block that is deleted for good stays so. One that was taken elsewhere isn't, and a block of which nothing
  // is known counts as such.
  if (kind === 'gone') {
    const left = db.prepare(`
      SELECT 1 FROM sync_item_clock WHERE library_id = ? AND kind = 'left' AND item_id = ?`)
    return left.get(libraryId, `${key}:block`) === undefined
  }
  // Some belong to an item: marks, "<item id>:<member id>", and columns and parts, "<item id>:<name>".
  const ownerId = key.slice(0, key.lastIndexOf(':'))
  return [...ITEM_TABLES.values()].some((owners) => isIn(owners, ownerId))
}
