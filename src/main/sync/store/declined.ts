/** Computers whose requests to join were declined here: they aren't shown again. */

import { getDb } from '../../storage/database.ts'

export function isDeclined(libraryId: string, deviceId: string, db = getDb()): boolean {
  const row = db
    .prepare('SELECT 1 FROM sync_declined WHERE library_id = ? AND device_id = ?')
    .get(libraryId, deviceId)
  return row !== undefined
}

export function decline(libraryId: string, deviceId: string, db = getDb()) {
  db.prepare('INSERT OR IGNORE INTO sync_declined (library_id, device_id) VALUES (?, ?)').run(
    libraryId,
    deviceId,
  )
}
