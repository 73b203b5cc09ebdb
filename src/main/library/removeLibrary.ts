import { getDb } from '../storage/database.ts'
import { LIBRARY_MESSAGES, LibraryRuleError, requireLibrary } from '../storage/libraries.ts'
import { SYNC_STATE_TABLES } from '../storage/schema/syncTables.ts'
import { noteSyncedBefore } from '../storage/syncedBefore.ts'
import { onCommit, withoutSyncCapture, withTransaction } from '../storage/transactions.ts'
import { deleteExpectedOutputsOfLibrary } from './expectedOutputs.ts'
import { keepTextsOf } from './prompts/keptTexts.ts'
import { clearVariableNamesCache } from './variables/variableNamesCache.ts'

/** In the order of their references: an item before its folder. Versions go with their item. */
const CONTENT_TABLES = [
  'prompts',
  'blocks',
  'folders',
  'variables',
  'notes',
  'prompt_files',
  'prompt_file_versions',
]

/**
 * Takes a team library off this computer. Nothing of it is shared, so it stays as it is for
 * everybody else, and any member may do it. One's own prompts keep the texts that they have of it.
 */
export function removeLibraryFromThisPc(libraryId: string) {
  const db = getDb()
  withTransaction(db, () => {
    requireLibrary(db, libraryId)
    keepTextsOf(db, libraryId)
    dropLibrary(libraryId)
  })
}

/** The same for one that couldn't be joined after all: nothing of it was in use. */
export function dropLibrary(libraryId: string) {
  const db = getDb()
  if (requireLibrary(db, libraryId).kind === 'personal') {
    throw new LibraryRuleError(409, LIBRARY_MESSAGES.personalNotDeletable, 'PERSONAL_LIBRARY')
  }
  withoutSyncCapture(db, () => {
    noteSyncedBefore(db, libraryId)
    const clear = (table: string, column: string) =>
      db.prepare(`DELETE FROM ${table} WHERE ${column} = ?`).run(libraryId)
    for (const table of ['sync_outbox', ...SYNC_STATE_TABLES]) clear(table, 'library_id')
    deleteExpectedOutputsOfLibrary(libraryId)
    for (const table of CONTENT_TABLES) clear(table, 'workspace_id')
    for (const table of ['item_ratings', 'ai_app_changes']) clear(table, 'library_id')
    clear('libraries', 'id')
    onCommit(clearVariableNamesCache)
  })
}
