/** The row that ties a library here to the one in its shared folder. */

import type { SQLInputValue } from 'node:sqlite'
import { getDb } from '../../storage/database.ts'
import { forgetTold } from '../../storage/remembered/clocks.ts'
import { forgetWithFolder } from '../../storage/remembered/recall.ts'
import { SYNC_STATE_TABLES } from '../../storage/schema/syncTables.ts'
import { noteSyncedBefore } from '../../storage/syncedBefore.ts'
import { runInTransaction } from '../../storage/transactions.ts'
import { canonicalBytes } from '../format/canonical.ts'
import type { LibraryFile } from '../format/libraryFile.ts'

/** The columns of `sync_libraries`. */
export type SyncRow = {
  library_id: string
  /** The library's id in its folder; another than here only for the personal library. */
  sync_id: string
  library_json: Uint8Array | null
  /** 0 and null while no record is held. */
  head_version: number
  head_hash: string | null
  member_id: string | null
  /** Number and hash of the last line that this computer wrote. */
  seq: number
  prev_hash: string
  /** The page that is being filled. */
  page: string | null
  acked_epoch: number
  /** Earlier versions dated their lines by it. */
  last_seen_ts: string | null
  /** Why this computer doesn't write as usual. "rejoin": it has new keys and begins at line 1. */
  stopped: 'removed' | 'clone' | 'rejoin' | null
  pending_request: Uint8Array | null
  created_at: string
  updated_at: string
  /**
   * 1 while own changes that left the followed chain must be sent again; 2 while, before that, own
   * changes of the member list must be made again.
   */
  reemit: number
  /**
   * 1 once this computer has sent its favourite marks and histories; 2 while it must still take those
   * that the others sent before. Likewise for the files of Skills.
   */
  mirror_sent: number
  skill_files_seen: number
  reported_version: string | null
  reporting_since: string | null
}

/** Another sync id comes with a new row: see `deleteSyncState`. */
export type SyncRowPatch = Partial<
  Omit<SyncRow, 'library_id' | 'sync_id' | 'created_at' | 'updated_at'>
>

export function getSyncRow(libraryId: string, db = getDb()): SyncRow | null {
  const row = db.prepare('SELECT * FROM sync_libraries WHERE library_id = ?').get(libraryId)
  return (row as SyncRow | undefined) ?? null
}

export function listSyncRows(db = getDb()): SyncRow[] {
  return db.prepare('SELECT * FROM sync_libraries').all() as SyncRow[]
}

/** Fails for a library that has one: its state is deleted first. */
export function insertSyncRow(
  libraryId: string,
  syncId: string,
  file: LibraryFile | null,
  db = getDb(),
) {
  const now = new Date().toISOString()
  db.prepare(`
    INSERT INTO sync_libraries (library_id, sync_id, library_json, created_at, updated_at)
    VALUES (?, ?, ?, ?, ?)`).run(libraryId, syncId, file && canonicalBytes(file), now, now)
}

export function updateSyncRow(libraryId: string, patch: SyncRowPatch, db = getDb()) {
  const columns = Object.keys(patch)
  if (columns.length === 0) return
  const values = Object.values(patch).map((value): SQLInputValue => value ?? null)
  db.prepare(`
    UPDATE sync_libraries SET ${columns.map((column) => `${column} = ?`).join(', ')}, updated_at = ?
    WHERE library_id = ?`).run(...values, new Date().toISOString(), libraryId)
}

export function libraryFileOf(row: SyncRow): LibraryFile | null {
  return row.library_json && JSON.parse(new TextDecoder().decode(row.library_json))
}

/**
 * Forgets what is known of a library's folder; waiting changes are the caller's. The times of the
 * items that are still here stay: they go on deciding which change is newer. `nextSyncId` is the
 * library that it syncs with from now on. In another one nothing of it has been sent yet.
 */
export function deleteSyncState(libraryId: string, nextSyncId: string | null, db = getDb()) {
  runInTransaction(db, () => {
    noteSyncedBefore(db, libraryId)
    forgetWithFolder(db, libraryId)
    if (getSyncRow(libraryId, db)?.sync_id !== nextSyncId) forgetTold(db, 'library_id', libraryId)
    for (const table of SYNC_STATE_TABLES) {
      if (table === 'sync_item_clock') continue
      db.prepare(`DELETE FROM ${table} WHERE library_id = ?`).run(libraryId)
    }
  })
}
