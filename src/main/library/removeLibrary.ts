import type { DatabaseSync } from 'node:sqlite'
import { IN_JSON_IDS } from '../storage/conditions.ts'
import { getDb, isSmallLibrary } from '../storage/database.ts'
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

/** Takes a library away inside a write. */
export type Leave = (db: DatabaseSync) => Steps<void>

/** Somebody has saved something in a library that was about to leave. */
class ChangedMeanwhileError extends Error {}

/**
 * Takes a team library off this computer. Nothing of it is shared, so it stays as it is for
 * everybody else, and any member may do it. One's own prompts keep the texts that they have of it.
 *
 * `copyHome` copies what nobody else has. If there is anything, it has the library `leave` in the same write, and
 * gives true. Whoever saves something in the library meanwhile has all of this begin anew. `note` is written with it.
 */
export async function removeLibraryFromThisPc(
  libraryId: string,
  copyHome?: (leave: Leave) => Promise<unknown>,
  note?: (db: DatabaseSync) => void,
) {
  for (;;) {
    const last = lastUnsent(getDb(), libraryId)
    const leave = function* (db: DatabaseSync) {
      if (lastUnsent(db, libraryId) > last) throw new ChangedMeanwhileError()
      note?.(db)
      yield* removeLibrary(db, libraryId)
    }
    try {
      if ((await copyHome?.(leave)) !== true) await writeWhole(!isSmallLibrary(), leave)
      return
    } catch (error) {
      if (!(error instanceof ChangedMeanwhileError)) throw error
    }
  }
}

/** The same for one that couldn't be joined after all: nothing of it was in use. */
export function dropLibrary(libraryId: string): Promise<void> {
  return writeWhole(!isSmallLibrary(), (db) => removeRows(db, libraryId))
}

/** Each change has a higher number than those before it. */
function lastUnsent(db: DatabaseSync, libraryId: string): number {
  const row = db.prepare('SELECT max(id) AS last FROM sync_outbox WHERE library_id = ?')
  return Number(row.get(libraryId)?.last ?? 0)
}

function* removeLibrary(db: DatabaseSync, libraryId: string): Steps<void> {
  if (requireLibrary(db, libraryId).kind === 'personal') {
    throw new LibraryRuleError(409, LIBRARY_MESSAGES.personalNotDeletable, 'PERSONAL_LIBRARY')
  }
  yield* keepTextsOf(db, libraryId)
  yield* removeRows(db, libraryId)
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
