/**
 * The one gate of every change to a library's content. It runs inside the change's own
 * transaction: what it counts and announces is undone together with a change that fails.
 */

import type { DatabaseSync } from 'node:sqlite'
import type { Library } from '../../shared/items.ts'
import { MAX_EXPECTED_OUTPUT_ATTACHMENT_BYTES } from '../../shared/libraries.ts'
import { getDb } from './database.ts'
import { aiAppAccessFor, LIBRARY_MESSAGES, LibraryRuleError, requireLibrary } from './libraries.ts'
import { firstTouchOfLibrary, forgetTouchOfLibrary, isAiAppRequest } from './requestContext.ts'
import { syncHooks } from './syncHooks.ts'
import { onRollback } from './transactions.ts'

const AI_APP_CHANGE_RETENTION_DAYS = 35
const DAY_MS = 24 * 60 * 60 * 1000

type WriteListener = (libraryId: string) => void
const writeListeners = new Set<WriteListener>()

/**
 * Refuses what the current request may not change. `content` is false for a change of
 * the person's own marks only (rating, favourite), which readers may make too.
 */
export function assertCanWrite(
  db: DatabaseSync,
  libraryId: string,
  { content = true }: { content?: boolean } = {},
): Library {
  const library = requireVisibleLibrary(db, libraryId)
  if (content && library.role === 'reader') {
    // An AI app has no need of people's names.
    const reason = isAiAppRequest() ? null : syncHooks.whyReadOnly?.(libraryId)
    throw new LibraryRuleError(
      403,
      reason ?? LIBRARY_MESSAGES.readerCannotEdit,
      'LIBRARY_READ_ONLY',
    )
  }
  if (aiAppAccessFor(library) === 'read-only') {
    throw new LibraryRuleError(403, LIBRARY_MESSAGES.aiAppReadOnly, 'AI_APP_READ_ONLY')
  }
  if (isAiAppRequest() && firstTouchOfLibrary(libraryId)) {
    // The count goes with the transaction, so the request's next write counts again.
    onRollback(() => forgetTouchOfLibrary(libraryId))
    countAiAppChange(db, library, new Date())
  }
  syncHooks.writeListener?.(libraryId)
  tellWriteListeners(libraryId)
  return library
}

/** `refusal` is the sentence for an editor or reader. Writing needs `assertCanWrite` as well. */
export function assertOwner(db: DatabaseSync, libraryId: string, refusal: string): Library {
  const library = requireVisibleLibrary(db, libraryId)
  if (library.role !== 'owner') throw new LibraryRuleError(403, refusal, 'OWNER_ONLY')
  return library
}

/** The listener hears of every write inside its transaction. Gives the function that removes it. */
export function addWriteListener(listener: WriteListener): () => void {
  writeListeners.add(listener)
  return () => writeListeners.delete(listener)
}

/** For what another computer has written, which passes none of the rules here. */
export function tellWriteListeners(libraryId: string) {
  for (const listener of writeListeners) listener(libraryId)
}

/** Counts one request of an AI app; a library's budget starts anew with every clock hour in UTC. */
export function countAiAppChange(db: DatabaseSync, library: Library, now: Date) {
  const hour = hourBucket(now)
  const limit = library.settings.aiAppChangesPerHour
  const row = db
    .prepare('SELECT count FROM ai_app_changes WHERE library_id = ? AND hour = ?')
    .get(library.id, hour)
  if (limit !== null && Number(row?.count ?? 0) >= limit) {
    throw new LibraryRuleError(429, LIBRARY_MESSAGES.aiAppRateLimited, 'AI_APP_RATE_LIMIT')
  }
  db.prepare(`
    INSERT INTO ai_app_changes (library_id, hour, count) VALUES (?, ?, 1)
    ON CONFLICT (library_id, hour) DO UPDATE SET count = count + 1`).run(library.id, hour)
  db.prepare('DELETE FROM ai_app_changes WHERE library_id = ? AND hour < ?').run(
    library.id,
    hourBucket(daysBefore(now, AI_APP_CHANGE_RETENTION_DAYS)),
  )
}

/** AI apps' changes for each day (UTC) that had any, newest first. */
export function getAiAppChangeCounts(
  libraryId: string,
  days = 30,
): { day: string; count: number }[] {
  const rows = getDb()
    .prepare(`
      SELECT substr(hour, 1, 10) AS day, sum(count) AS count FROM ai_app_changes
      WHERE library_id = ? AND hour >= ? GROUP BY day ORDER BY day DESC`)
    .all(libraryId, hourBucket(daysBefore(new Date(), days)))
  return rows.map((row) => ({ day: String(row.day), count: Number(row.count) }))
}

export function teamAttachmentTooLargeMessage(limitBytes: number): string {
  if (limitBytes === MAX_EXPECTED_OUTPUT_ATTACHMENT_BYTES) {
    return LIBRARY_MESSAGES.teamAttachmentTooLarge
  }
  const megabytes = Math.max(1, Math.floor(limitBytes / (1024 * 1024)))
  return `Attachments in this team library can be up to ${megabytes} MB.`
}

function requireVisibleLibrary(db: DatabaseSync, libraryId: string): Library {
  const library = requireLibrary(db, libraryId)
  if (aiAppAccessFor(library) === 'off') {
    throw new LibraryRuleError(404, LIBRARY_MESSAGES.libraryNotFound)
  }
  return library
}

/** The hour of a time, such as "2026-03-01T09": their text order is the order of time. */
function hourBucket(time: Date): string {
  return time.toISOString().slice(0, 13)
}

function daysBefore(time: Date, days: number): Date {
  return new Date(time.getTime() - days * DAY_MS)
}
