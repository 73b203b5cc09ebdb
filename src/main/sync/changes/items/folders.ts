/**
 * Where items lie. An item remembers the folder that it was last put into, and that is what
 * travels. It lies there if it can: lines arrive in any order, so the folder may not be here yet
 * or not any more, and two people may have put two folders into each other. Until that is settled
 * the item lies at the top, and its folder is kept in `sync_early_folders`. So each computer works
 * out the same places, in whatever order it heard of everything.
 */

import type { DatabaseSync } from 'node:sqlite'
import { compareCodeUnits } from '../../../../shared/compareCodeUnits.ts'
import { removeFolderRows } from '../../../library/folders.ts'
import type { Row } from '../../../storage/records.ts'
import { finish, withoutSyncCapture } from '../../../storage/transactions.ts'
import { heldClock } from './clocks.ts'
import { KINDS, type Kind } from './kinds.ts'
import type { SyncedKind } from './payload.ts'

/** The column that names the folder of an item. */
function folderColumn(kind: SyncedKind): string | undefined {
  return (KINDS[kind] as Kind).folder
}

/** The folder that the item was last put into, with the name of its column. */
export function wantedFolder(
  db: DatabaseSync,
  kind: SyncedKind,
  row: Row,
): Record<string, string | null> {
  const column = folderColumn(kind)
  if (!column) return {}
  const early = db.prepare(`
    SELECT folder_id FROM sync_early_folders WHERE library_id = ? AND kind = ? AND item_id = ?`)
  const wanted = row[column] ?? early.get(row.workspace_id, kind, row.id)?.folder_id ?? null
  return { [column]: wanted as string | null }
}

/** For the columns that are about to be written: where the item lies for now. */
export function placeInFolder(
  db: DatabaseSync,
  libraryId: string,
  kind: SyncedKind,
  id: string,
  columns: Record<string, unknown>,
) {
  const column = folderColumn(kind)
  if (!column) return
  const folderId = columns[column] as string | null
  forgetWanted(db, libraryId, kind, id)
  if (folderId === null) return
  // A folder is put into its place together with those around it, once it is written.
  if (kind !== 'folder' && isHere(db, libraryId, folderId)) return
  db.prepare('INSERT INTO sync_early_folders VALUES (?, ?, ?, ?)').run(
    libraryId,
    kind,
    id,
    folderId,
  )
  columns[column] = null
}

/** Files what waited for a folder that has just been written. */
export function fileEarlyArrivals(db: DatabaseSync, libraryId: string, folderId: string) {
  for (const kind of ['block', 'prompt'] as const) {
    const waiting = `SELECT item_id FROM sync_early_folders
      WHERE library_id = :libraryId AND kind = '${kind}' AND folder_id = :folderId`
    db.prepare(`
      UPDATE ${KINDS[kind].table} SET folder_id = :folderId
      WHERE workspace_id = :libraryId AND folder_id IS NULL AND id IN (${waiting})`).run({
      libraryId,
      folderId,
    })
  }
  db.prepare(`
    DELETE FROM sync_early_folders
    WHERE library_id = ? AND folder_id = ? AND kind IN ('block', 'prompt')`).run(
    libraryId,
    folderId,
  )
  settleFolders(db, libraryId)
}

export function deleteFolderRow(db: DatabaseSync, libraryId: string, folderId: string) {
  finish(removeFolderRows(db, [folderId]))
  settleFolders(db, libraryId)
}

/**
 * Puts every folder where it was last put, if that doesn't lead back to it. Of folders that were
 * put into each other, the one that was changed last comes to the top. Runs whenever a folder
 * or its clock has changed.
 */
export function settleFolders(db: DatabaseSync, libraryId: string) {
  const waiting = db
    .prepare(`
      SELECT item_id AS id FROM sync_early_folders AS early
      JOIN folders ON folders.id = early.folder_id AND workspace_id = library_id
      WHERE library_id = ? AND kind = 'folder' ORDER BY item_id`)
    .all(libraryId)
  if (waiting.length === 0) return
  withoutSyncCapture(db, () => {
    for (const { id } of waiting) {
      const loop = loopThrough(db, libraryId, String(id))
      const top = loop && lastChanged(db, libraryId, loop)
      if (top !== null) takeOut(db, libraryId, top)
      for (const folderId of loop ?? [String(id)]) {
        if (folderId !== top) putIntoWanted(db, libraryId, folderId)
      }
    }
  })
}

function isHere(db: DatabaseSync, libraryId: string, folderId: string): boolean {
  const folder = db.prepare('SELECT 1 FROM folders WHERE id = ? AND workspace_id = ?')
  return folder.get(folderId, libraryId) !== undefined
}

function forgetWanted(db: DatabaseSync, libraryId: string, kind: SyncedKind, id: string) {
  db.prepare(`
    DELETE FROM sync_early_folders WHERE library_id = ? AND kind = ? AND item_id = ?`).run(
    libraryId,
    kind,
    id,
  )
}

/** The folders that were put into each other, this one first; null when it leads to the top. */
function loopThrough(db: DatabaseSync, libraryId: string, folderId: string): string[] | null {
  const passed = new Set<string>()
  let current: string | null = folderId
  while (current !== null && !passed.has(current)) {
    passed.add(current)
    current = wantedParent(db, libraryId, current)
  }
  // A loop further up is settled by its own folders.
  return current === folderId ? [...passed] : null
}

/** Null at the top, and for a folder that isn't here. */
function wantedParent(db: DatabaseSync, libraryId: string, folderId: string): string | null {
  const row = db
    .prepare(`
      SELECT coalesce(parent_id, (SELECT folder_id FROM sync_early_folders
        WHERE library_id = :libraryId AND kind = 'folder' AND item_id = :folderId)) AS parentId
      FROM folders WHERE id = :folderId AND workspace_id = :libraryId`)
    .get({ libraryId, folderId })
  return (row?.parentId as string | null | undefined) ?? null
}

function lastChanged(db: DatabaseSync, libraryId: string, folderIds: readonly string[]): string {
  const rank = (id: string) => {
    const clock = heldClock(db, libraryId, 'folder', id)
    return clock ? `${clock.ts} ${clock.deviceId} ${id}` : ` ${id}`
  }
  return folderIds.toSorted((a, b) => compareCodeUnits(rank(b), rank(a)))[0]
}

function takeOut(db: DatabaseSync, libraryId: string, folderId: string) {
  db.prepare(`
    INSERT OR REPLACE INTO sync_early_folders
    SELECT workspace_id, 'folder', id, parent_id FROM folders
    WHERE id = ? AND workspace_id = ? AND parent_id IS NOT NULL`).run(folderId, libraryId)
  db.prepare('UPDATE folders SET parent_id = NULL WHERE id = ? AND parent_id IS NOT NULL').run(
    folderId,
  )
}

function putIntoWanted(db: DatabaseSync, libraryId: string, folderId: string) {
  const parentId = wantedParent(db, libraryId, folderId)
  db.prepare(
    'UPDATE folders SET parent_id = :parentId WHERE id = :folderId AND parent_id IS NOT :parentId',
  ).run({
    parentId,
    folderId,
  })
  forgetWanted(db, libraryId, 'folder', folderId)
}
