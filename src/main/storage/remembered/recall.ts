/** Notes, changes and forgets what `kinds.ts` describes. */

import type { DatabaseSync } from 'node:sqlite'
import { ITEM_TABLES } from '../schema/syncCapture.ts'
import { type Key, REMEMBERED, type Remembered, type RememberedKind, wordOf } from './kinds.ts'

const FAR_AHEAD_MS = 100 * 365.25 * 24 * 60 * 60 * 1000

/**
 * Each edit of an item is later than the one before. Were any time taken, one change at the end of all
 * times would leave none for those that follow. Clocks that are some years ahead are only wrong.
 */
export function isFarAhead(ts: string, now = new Date()): boolean {
  return Date.parse(ts) - now.getTime() > FAR_AHEAD_MS
}

const kinds = Object.keys(REMEMBERED) as RememberedKind[]
const KIND_OF_WORD = new Map(kinds.map((kind) => [wordOf(kind), kind]))
const COLUMNS = Object.fromEntries(
  kinds.map((kind) => {
    const held = Object.entries(REMEMBERED[kind].columns)
    return [kind, held.map(([column, name]) => `, ${column} AS "${name}"`).join('')]
  }),
)

export function recall<K extends RememberedKind>(
  db: DatabaseSync,
  libraryId: string,
  kind: K,
  key: Key<K>,
): Remembered<K> | null {
  const row = db
    .prepare(`
      SELECT ts AS at${COLUMNS[kind]} FROM sync_item_clock
      WHERE library_id = ? AND kind = ? AND item_id = ?`)
    .get(libraryId, wordOf(kind), keyText(key))
  if (!row) return null
  const { at, ...held } = row
  // One that an older version took leaves no room for edits.
  return isFarAhead(String(at)) ? null : (held as Remembered<K>)
}

/** All of a kind, with their keys. */
export function recallAll<K extends RememberedKind>(
  db: DatabaseSync,
  libraryId: string,
  kind: K,
): (Remembered<K> & { key: Key<K> })[] {
  return db
    .prepare(`
      SELECT item_id AS key${COLUMNS[kind]} FROM sync_item_clock
      WHERE library_id = ? AND kind = ? ORDER BY item_id`)
    .all(libraryId, wordOf(kind))
    .map((row) => ({ ...row, key: namesIn(kind, String(row.key)) })) as never
}

/** The libraries in which that is noted. */
export function librariesThatRecall<K extends RememberedKind>(
  db: DatabaseSync,
  kind: K,
  key: Key<K>,
): string[] {
  return db
    .prepare(`
      SELECT library_id AS id FROM sync_item_clock
      WHERE library_id IN (SELECT id FROM libraries) AND kind = ? AND item_id = ?`)
    .all(wordOf(kind), keyText(key))
    .map(({ id }) => String(id))
}

export function remember<K extends RememberedKind>(
  db: DatabaseSync,
  libraryId: string,
  kind: K,
  key: Key<K>,
  held: Remembered<K>,
) {
  const values = { ts: '', device_id: '', row_hash: null, seed: 0 }
  for (const [column, name] of Object.entries(REMEMBERED[kind].columns)) {
    Object.assign(values, { [column]: held[name as keyof Remembered<K>] })
  }
  db.prepare(`
    INSERT OR REPLACE INTO sync_item_clock (library_id, kind, item_id, ts, device_id, row_hash, seed)
    VALUES (?, ?, ?, ?, ?, ?, ?)`).run(
    ...[libraryId, wordOf(kind), keyText(key)],
    ...Object.values(values),
  )
}

export function forget<K extends RememberedKind>(
  db: DatabaseSync,
  libraryId: string,
  kind: K,
  key: Key<K>,
) {
  forgetRow(db, libraryId, wordOf(kind), keyText(key))
}

/** In all libraries. */
export function forgetAll(db: DatabaseSync, kind: RememberedKind) {
  db.prepare('DELETE FROM sync_item_clock WHERE kind = ?').run(wordOf(kind))
}

/** As if this computer had never heard of the item. But its history may still be from elsewhere. */
export function forgetItem(db: DatabaseSync, libraryId: string, id: string) {
  db.prepare(`
    DELETE FROM sync_item_clock WHERE library_id = :libraryId AND kind <> 'came'
      AND (item_id = :id OR item_id >= :id || ':' AND item_id < :id || ';')`).run({ libraryId, id })
}

/** The library's folder is forgotten, or another one is chosen: what said something of that alone goes. */
export function forgetWithFolder(db: DatabaseSync, libraryId: string) {
  const rows = db
    .prepare('SELECT kind AS word, item_id AS key FROM sync_item_clock WHERE library_id = ?')
    .all(libraryId) as { word: string; key: string }[]
  // All are looked at before any goes: some depend on others.
  const spent = rows.filter(({ word, key }) => !isKeptWithoutFolder(db, libraryId, word, key))
  for (const { word, key } of spent) forgetRow(db, libraryId, word, key)
}

function isKeptWithoutFolder(
  db: DatabaseSync,
  libraryId: string,
  word: string,
  key: string,
): boolean {
  const kind = KIND_OF_WORD.get(word)
  if (!kind) return false
  const { outlivesFolder } = REMEMBERED[kind]
  if (outlivesFolder === 'no') return false
  const [id] = namesIn(kind, key)
  if (outlivesFolder === 'unless moved away') {
    return !recall(db, libraryId, 'movedAway', [id, 'block'])
  }
  const table = ITEM_TABLES.get(kind)
  return (table ? [table] : [...ITEM_TABLES.values()]).some(
    (owners) =>
      db.prepare(`SELECT 1 FROM ${owners} WHERE id = ? AND workspace_id = ?`).get(id, libraryId) !==
      undefined,
  )
}

function forgetRow(db: DatabaseSync, libraryId: string, word: string, key: string) {
  db.prepare('DELETE FROM sync_item_clock WHERE library_id = ? AND kind = ? AND item_id = ?').run(
    libraryId,
    word,
    key,
  )
}

function keyText(key: readonly string[]): string {
  return key.join(':')
}

/** An id that came from elsewhere may have a ":" itself. What follows it in a key never has. */
export function namesIn(kind: RememberedKind, key: string): string[] {
  const parts = key.split(':')
  const last = parts.splice(parts.length - (REMEMBERED[kind].key.length - 1))
  return [parts.join(':'), ...last]
}
