/**
 * What stays known of libraries that this computer no longer syncs. A computer's lines are numbered,
 * and others have read them: when it comes back, it has to go on behind its last one.
 */

import type { DatabaseSync } from 'node:sqlite'
import { thisDeviceId } from './device.ts'
import { readSetting, writeSetting } from './settingRows.ts'

const SETTING = 'internal:syncedBefore'

type SyncedBefore = {
  /** The computer as it was then: with new keys it is another one. */
  deviceId: string
  /** Number and hash of its last line. */
  seq: number
  hash: string
  /** The library's owner had removed it, which is final for these keys. */
  removed: boolean
}

/** By the library's id in its shared folder; null if this computer never wrote there. */
export function syncedBefore(syncId: string): SyncedBefore | null {
  return readAll().get(syncId) ?? null
}

/** In the transaction that forgets the rest. */
export function noteSyncedBefore(db: DatabaseSync, libraryId: string) {
  const row = db
    .prepare(`
      SELECT sync_id AS syncId, seq, prev_hash AS hash, stopped FROM sync_libraries
      WHERE library_id = ?`)
    .get(libraryId)
  if (!row) return
  const { syncId, seq, hash, stopped } = row as { [column: string]: string | number | null }
  const removed = stopped === 'removed'
  // One that hasn't caught up with its own lines yet still has to.
  if (seq === 0 && !removed) return
  const deviceId = thisDeviceId(db)
  const known = { deviceId, seq: Number(seq), hash: String(hash), removed }
  writeSetting(SETTING, [...readAll().set(String(syncId), known)])
}

function readAll(): Map<string, SyncedBefore> {
  const stored = readSetting(SETTING)
  return new Map(Array.isArray(stored) ? stored : [])
}
