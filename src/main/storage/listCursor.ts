/**
 * Cursors of the list feed. One stands for the moment at which its list was read: the database
 * and its generation, the newest change by then, and which list of which libraries it was. With
 * it, a reader gets only what is newer. A cursor that doesn't fit is no error: its reader gets
 * the whole list, and a new cursor.
 */

import { createHash } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { IN_JSON_IDS } from './conditions.ts'
import { isWriting } from './connection.ts'
import { visibleScope } from './libraries.ts'
import { LIST_CHANGE_TRIGGERS } from './schema/listChanges.ts'

export type ListName =
  | 'blocks'
  | 'archived-blocks'
  | 'prompts'
  | 'archived-prompts'
  | 'folders'
  | 'variables'
  | 'version-counts'
  | 'unresolved-variables'
  | 'searched-texts'
  | 'simultaneous-edits'

export type ChangeKind =
  'block' | 'block-usage' | 'block-rating' | 'prompt' | 'folder' | 'variable' | 'vars'

type ListRead = {
  /** For the reader's next read; empty when the list may change unseen. */
  cursor: string
  /** The number of the last change that the reader knows; null: it needs the whole list. */
  after: number | null
}

/** Comes before the list is read: what changes meanwhile is then sent once more, never lost. */
export function startListRead(
  db: DatabaseSync,
  list: ListName,
  libraryIds: readonly string[],
  since: string,
): ListRead {
  const state = feedState(db)
  if (!state) return { cursor: '', after: null }
  const { newest } = state
  const head = `${state.database}.${state.generation}`
  const key = scopeKey(db, list, libraryIds)
  const [, itsHead, change, itsKey] = /^([0-9a-f]+\.\d+)\.(\d+)\.([0-9a-f]+)$/.exec(since) ?? []
  const fits = itsHead === head && itsKey === key && Number(change) <= newest
  return { cursor: `${head}.${newest}.${key}`, after: fits ? Number(change) : null }
}

/**
 * The same for the window, which sees every library and is told what left a list: nothing but
 * another database makes it read a list anew.
 */
export function startNewsRead(db: DatabaseSync, list: ListName, since: string): ListRead {
  const state = feedState(db)
  if (!state) return { cursor: '', after: null }
  const head = `${list} ${state.database} `
  const change = since.startsWith(head) ? Number(since.slice(head.length)) : Number.NaN
  return { cursor: `${head}${state.newest}`, after: change <= state.newest ? change : null }
}

/** Which things of these kinds have changed after the change of that number. */
export function changedIds(
  db: DatabaseSync,
  after: number,
  kinds: readonly ChangeKind[],
): string[] {
  // The plus: without it, SQLite goes through all that was ever changed of these kinds.
  const rows = db
    .prepare(`SELECT DISTINCT entity_id FROM list_changes WHERE seq > ? AND +kind ${IN_JSON_IDS}`)
    .all(after, JSON.stringify(kinds))
  return rows.map((row) => String(row.entity_id))
}

/** `newest`: the number of the last change. */
type FeedState = { database: string; generation: number; newest: number }

/** Null when changes may go unrecorded, or are not settled yet because a transaction is open. */
function feedState(db: DatabaseSync): FeedState | null {
  if (isWriting(db) || !hasTriggers(db)) return null
  const state = db
    .prepare(`
      SELECT db_id AS database, generation,
        (SELECT coalesce(max(seq), 0) FROM list_changes) AS newest
      FROM list_change_state`)
    .get()
  return (state as FeedState | undefined) ?? null
}

const connectionsWithTriggers = new WeakMap<DatabaseSync, boolean>()

function hasTriggers(db: DatabaseSync): boolean {
  const known = connectionsWithTriggers.get(db)
  if (known !== undefined) return known
  const found = db
    .prepare(
      `SELECT count(*) AS count FROM sqlite_schema WHERE type = 'trigger' AND name ${IN_JSON_IDS}`,
    )
    .get(JSON.stringify(LIST_CHANGE_TRIGGERS))
  const has = found?.count === LIST_CHANGE_TRIGGERS.length
  connectionsWithTriggers.set(db, has)
  return has
}

/** Differs as soon as the reader may see other libraries, an AI app for instance. */
function scopeKey(db: DatabaseSync, list: ListName, libraryIds: readonly string[]): string {
  const scope = JSON.stringify([list, libraryIds.toSorted(), visibleScope(db).toSorted()])
  return createHash('sha256').update(scope).digest('hex').slice(0, 12)
}
