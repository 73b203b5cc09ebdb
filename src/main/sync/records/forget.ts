import type { DatabaseSync } from 'node:sqlite'
import { getSyncRow, updateSyncRow } from '../store/syncRow.ts'
import type { IssueCode } from '../texts/issues.ts'

/**
 * Which lines were taken stays known, and that there were files with them: of somebody's who was removed, some may
 * still have to go (`lateChanges.ts`).
 */
const READ_TABLES = ['sync_applied', 'sync_gaps', 'sync_refused_live']

/** What the others' lines have given reason to tell. */
const LINE_ISSUES: IssueCode[] = [
  'fork',
  'altered',
  'gap',
  'gap-overdue',
  'not-allowed',
  'rejected',
  'stuck',
]
const CHAIN_ISSUES: IssueCode[] = [
  'stranded',
  'two-lists',
  'list-chosen',
  'record-fork',
  'record-own-fork',
  'record-anchored',
  'record-abandoned',
  'record-waiting',
]

/**
 * Has the next pass read the others' lines from their beginning, and send again what was written here
 * under versions that have been dropped. Without `keepChain`, it takes the member list anew as well.
 */
export function forgetWhatWasRead(
  db: DatabaseSync,
  libraryId: string,
  { keepChain }: { keepChain: boolean },
) {
  const clear = (table: string) =>
    db.prepare(`DELETE FROM ${table} WHERE library_id = ?`).run(libraryId)
  const issues = keepChain ? LINE_ISSUES : [...CHAIN_ISSUES, ...LINE_ISSUES]
  for (const table of READ_TABLES) clear(table)
  db.prepare("UPDATE sync_page_cache SET tag = '' WHERE library_id = ?").run(libraryId)
  db.prepare(`
    DELETE FROM sync_issues WHERE library_id = ? AND code IN (SELECT value FROM json_each(?))`).run(
    libraryId,
    JSON.stringify(issues),
  )
  updateSyncRow(libraryId, { reemit: 1 }, db)
  if (keepChain) return
  for (const table of ['sync_records', 'sync_epoch_keys']) clear(table)
  const hasWritten = (getSyncRow(libraryId, db)?.seq ?? 0) > 0
  const patch = { head_version: 0, head_hash: null, ...(hasWritten && { acked_epoch: 0 }) }
  updateSyncRow(libraryId, patch, db)
}
