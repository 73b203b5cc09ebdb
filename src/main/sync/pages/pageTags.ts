/**
 * Which files of a shared folder need no second look: by the tag that the folder listed when the file
 * was found in order. May be lost without harm.
 */

import { getDb } from '../../storage/database.ts'

export function cachedTags(libraryId: string, db = getDb()): Map<string, string> {
  const rows = db
    .prepare('SELECT path, tag FROM sync_page_cache WHERE library_id = ?')
    .all(libraryId) as { path: string; tag: string }[]
  return new Map(rows.map(({ path, tag }) => [path, tag]))
}

export function cacheTag(libraryId: string, path: string, tag: string, db = getDb()) {
  db.prepare('INSERT OR REPLACE INTO sync_page_cache (library_id, path, tag) VALUES (?, ?, ?)').run(
    libraryId,
    path,
    tag,
  )
}

export function forgetTag(libraryId: string, path: string, db = getDb()) {
  db.prepare('DELETE FROM sync_page_cache WHERE library_id = ? AND path = ?').run(libraryId, path)
}
