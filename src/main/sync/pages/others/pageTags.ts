/**
 * Which files of a shared folder need no second look: by the tag that the folder listed when the file
 * was found in order. May be lost without harm.
 */

import { getDb } from '../../../storage/database.ts'

/** Of the files in one of its folders, such as "record/"; by default of all. */
export function cachedTags(libraryId: string, folder = ''): Map<string, string> {
  const rows = getDb()
    .prepare(`
      SELECT path, tag FROM sync_page_cache
      WHERE library_id = ? AND path GLOB ?`)
    .all(libraryId, `${folder}*`) as { path: string; tag: string }[]
  return new Map(rows.map(({ path, tag }) => [path, tag]))
}

export function cacheTag(libraryId: string, path: string, tag: string) {
  getDb()
    .prepare('INSERT OR REPLACE INTO sync_page_cache (library_id, path, tag) VALUES (?, ?, ?)')
    .run(libraryId, path, tag)
}

export function forgetTag(libraryId: string, path: string, db = getDb()) {
  db.prepare('DELETE FROM sync_page_cache WHERE library_id = ? AND path = ?').run(libraryId, path)
}
