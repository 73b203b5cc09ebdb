import type { DatabaseSync } from 'node:sqlite'
import type { Steps } from './transactions.ts'

/** From so many rows on, readers take whole lists faster than what has changed in them. */
export const BULK_ROWS = 2000

/**
 * For a write of thousands of rows. In place of a note for each of them, which takes longer than the
 * row itself, one mark tells the readers of all lists to begin anew. What other computers have to
 * hear is still noted row by row, if any library has a shared folder.
 */
export function* inBulk<Result>(db: DatabaseSync, write: () => Steps<Result>): Steps<Result> {
  const silent = db
    .prepare(`
      SELECT name, sql FROM sqlite_schema WHERE type = 'trigger' AND (name GLOB 'list_changes_*'
        OR NOT EXISTS (SELECT 1 FROM libraries WHERE location IS NOT NULL))
      ORDER BY rowid`)
    .all()
  for (const { name } of silent) db.exec(`DROP TRIGGER ${name}`)
  const result = yield* write()
  for (const { sql } of silent) db.exec(String(sql))
  db.exec('UPDATE list_change_state SET db_id = lower(hex(randomblob(8)))')
  return result
}
