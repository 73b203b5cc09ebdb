/** Requests to join that were declined here: they aren't shown again. */

import { getDb } from '../../storage/database.ts'
import type { FolderRequest } from '../format/requests.ts'
import { rememberPcName, sentPcNames } from './pcNames.ts'

/** A later request of the same computer is a new one: who was declined by mistake has no other way in. */
export function isDeclined(libraryId: string, { deviceId, createdAt }: FolderRequest): boolean {
  const row = getDb()
    .prepare(`
      SELECT ts FROM sync_declined LEFT JOIN sync_device_names USING (library_id, device_id)
      WHERE library_id = ? AND device_id = ?`)
    .get(libraryId, deviceId)
  return row !== undefined && (row.ts === null || String(createdAt) <= String(row.ts))
}

export function decline(libraryId: string, deviceId: string) {
  getDb()
    .prepare('INSERT OR IGNORE INTO sync_declined (library_id, device_id) VALUES (?, ?)')
    .run(libraryId, deviceId)
}

/** Its time is kept as that of the last that was heard of the computer, beside the name it goes by. */
export function noteDeclined(libraryId: string, { deviceId, createdAt }: FolderRequest) {
  const db = getDb()
  const name = sentPcNames(libraryId, db).get(deviceId) ?? null
  rememberPcName(libraryId, deviceId, name, String(createdAt), db)
}
