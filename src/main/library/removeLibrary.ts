import type { DatabaseSync } from 'node:sqlite'
import { IN_JSON_IDS } from '../storage/conditions.ts'
import { isSmallLibrary } from '../storage/database.ts'
import { LIBRARY_MESSAGES, LibraryRuleError, requireLibrary } from '../storage/libraries.ts'
import { writeWhole } from '../storage/longTransaction.ts'
import { SYNC_STATE_TABLES } from '../storage/schema/syncTables.ts'
import { noteSyncedBefore } from '../storage/syncedBefore.ts'
import { inParts, onCommit, type Steps, stepsWithoutSyncCapture } from '../storage/transactions.ts'
import { deleteExpectedOutputsOfLibrary } from './expectedOutputs.ts'
import { keepTextsOf } from './prompts/keptTexts.ts'
import { clearVariableNamesCache } from './variables/variableNamesCache.ts'

/** Versions go with their item. */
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
export function removeLibraryFromThisPc(libraryId: string): Promise<void> {
  return writeWhole(!isSmallLibrary(), (db) => removeLibrary(db, libraryId))
}

/** The same as a part of another write. */
export function* removeLibrary(db: DatabaseSync, libraryId: string): Steps<void> {
  if (requireLibrary(db, libraryId).kind === 'personal') {
    throw new LibraryRuleError(409, LIBRARY_MESSAGES.personalNotDeletable, 'PERSONAL_LIBRARY')
  }
  yield* keepTextsOf(db, libraryId)
  yield* removeRows(db, libraryId)
}

/** The same for one that couldn't be joined after all: nothing of it was in use. */
export function dropLibrary(libraryId: string): Promise<void> {
  return writeWhole(!isSmallLibrary(), (db) => removeRows(db, libraryId))
}

function* removeRows(db: DatabaseSync, libraryId: string): Steps<void> {
  noteSyncedBefore(db, libraryId)
  // A folder may go before those that lie in it.
  db.exec('PRAGMA defer_foreign_keys = ON')
  function* clear(): Steps<void> {
    for (const table of ['sync_outbox', ...SYNC_STATE_TABLES]) {
      yield* clearTable(db, table, 'library_id', libraryId)
    }
    deleteExpectedOutputsOfLibrary(libraryId)
    for (const table of CONTENT_TABLES) yield* clearTable(db, table, 'workspace_id', libraryId)
    for (const table of ['item_ratings', 'ai_app_changes']) {
      yield* clearTable(db, table, 'library_id', libraryId)
    }
    db.prepare('DELETE FROM libraries WHERE id = ?').run(libraryId)
  }
  yield* stepsWithoutSyncCapture(db, clear())
  onCommit(clearVariableNamesCache)
}

function* clearTable(
  db: DatabaseSync,
  table: string,
  column: string,
  libraryId: string,
): Steps<void> {
  const rows = db.prepare(`SELECT rowid AS number FROM ${table} WHERE ${column} = ?`).all(libraryId)
  const remove = db.prepare(`DELETE FROM ${table} WHERE rowid ${IN_JSON_IDS}`)
  yield* inParts(
    rows.map(({ number }) => number),
    (part) => remove.run(JSON.stringify(part)),
  )
}
