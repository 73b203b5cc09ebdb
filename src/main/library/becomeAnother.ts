/**
 * On computers with two libraries, one id can't stand for an item in each. Where somebody took an
 * item to another library and it is brought back here, it goes on under a new id, with all that
 * hangs on it; and what names it here names the new one.
 */

import { hash, randomUUID } from 'node:crypto'
import type { DatabaseSync, SQLInputValue } from 'node:sqlite'
import { type EntityType, PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import { withNewIds } from '../../shared/packs.ts'
import { IN_JSON_IDS } from '../storage/conditions.ts'
import type { Row } from '../storage/records.ts'
import { insertRow } from '../storage/rows.ts'
import { ITEM_TABLES as SYNCED_TABLES } from '../storage/schema/syncCapture.ts'
import { getSettings, settingsChangedInBackground, updateSettings } from '../storage/settings.ts'
import { finish, onCommit, type Steps, withoutSyncCapture } from '../storage/transactions.ts'
import { keepComings } from './comings.ts'
import { NAMES, nameNext, PARTS, PLACES, REMARKS, withIds } from './idColumns.ts'
import { embeddedBlockIds, ITEM_TABLES } from './itemState.ts'

/**
 * `movedAt` is when it went there. "resend": nobody has asked for it, and each of a person's computers does so; what
 * somebody changes meanwhile is newer. Gives the new id. Inside the caller's transaction.
 */
export function becomeAnother(
  db: DatabaseSync,
  libraryId: string,
  entityType: EntityType,
  id: string,
  movedAt: string,
  op: 'upsert' | 'resend',
): string {
  const nextId = idsOfReturned(db, entityType, id, movedAt).at(-1)!
  const rows = rowsOf(db, libraryId, entityType, id)
  const ids = idsAs([nextId], id, rows)
  replaceRows(db, libraryId, rows, ids)
  keepComings(db, libraryId, ids)
  finish(nameNext(db, NAMES, [libraryId, PERSONAL_LIBRARY_ID], ids))
  if (libraryId === PERSONAL_LIBRARY_ID) renamePackItems(ids)
  tellOthers(db, libraryId, rows, ids, op)
  return nextId
}

/** The ids of an item and of all that hangs on it, after it has gone on as another one, and perhaps another. */
function idsAs(
  nextIds: readonly string[],
  id: string,
  rows: readonly StoredRow[],
): Map<string, string> {
  const ids = rows.map(({ row }) => String(row.id))
  const next = ids.map((own) => [own, nextIds.reduce(idOfReturned, own)] as const)
  return new Map([...next, [id, nextIds.at(-1)!]])
}

/** The column that says what each version is of. */
const VERSIONED = new Map([
  ['block_versions', ['blocks', 'block_id']],
  ['prompt_versions', ['prompts', 'prompt_id']],
  ['prompt_file_versions', ['prompts', 'prompt_id']],
])

/**
 * Somebody else has brought an item back as another one. That came by lines, which bring no history: it gets
 * the one that this computer has, up to a time if that is given, but for words that it `isKnown` to have already.
 */
export function copyHistory(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: { kind: EntityType; id: string },
  nextIds: readonly string[],
  until: string | null,
  isKnown: (table: string, version: Row) => boolean,
) {
  const rows = rowsOf(db, libraryId, kind, id)
  const ids = idsAs(nextIds, id, rows)
  const has = (table: string, rowId: SQLInputValue) =>
    db.prepare(`SELECT 1 FROM ${table} WHERE id = ?`).get(rowId) !== undefined
  for (const { table, row } of rows) {
    const versioned = VERSIONED.get(table)
    if (!versioned || (until !== null && String(row.created_at) > until)) continue
    const version = renamed(row, ids)
    const [items, column] = versioned
    const isNew = has(items, version[column]) && !has(table, version.id)
    if (isNew && !isKnown(table, version)) insertRow(db, table, version)
  }
}

type NamedItem = { kind: string; id: string }

/**
 * For items of a library that nobody else has. What names them in `namedIn` names the new ones. Gives the
 * new ids by the old ones.
 */
export function* giveOtherIds(
  db: DatabaseSync,
  libraryId: string,
  named: readonly NamedItem[],
  namedIn: readonly string[],
): Steps<ReadonlyMap<string, string>> {
  // Some may have been moved or removed before this write had its turn.
  const items: NamedItem[] = []
  for (const item of named) {
    if (isIn(db, libraryId, item)) items.push(item)
    yield
  }
  // All of them first: versions of prompts name blocks, too.
  const ids = new Map(items.map(({ id }) => [id, randomUUID() as string]))
  const renameVariable = db.prepare('UPDATE variables SET id = ? WHERE id = ? AND workspace_id = ?')
  for (const { kind, id } of items) {
    if (kind === 'block' || kind === 'prompt') {
      const rows = rowsOf(db, libraryId, kind, id)
      for (const { row } of rows) ids.getOrInsertComputed(String(row.id), () => randomUUID())
      replaceRows(db, libraryId, rows, ids)
    }
    if (kind === 'folder') replaceFolder(db, libraryId, id, ids.get(id)!)
    if (kind === 'variable') renameVariable.run(ids.get(id)!, id, libraryId)
    yield
  }
  keepComings(db, libraryId, ids)
  yield* nameNext(db, NAMES, namedIn, ids)
  if (libraryId === PERSONAL_LIBRARY_ID) renamePackItems(ids)
  return ids
}

function renamePackItems(ids: ReadonlyMap<string, string>) {
  const { packItems } = getSettings()
  const renamed = withNewIds(packItems, ids)
  if (JSON.stringify(renamed) === JSON.stringify(packItems)) return
  updateSettings({ packItems: renamed })
  // The window would otherwise write its older record over this one.
  onCommit(settingsChangedInBackground)
}

/** What belongs to an item gets its new id with that. */
const NAMED_TABLES = new Map([
  ...Object.entries(ITEM_TABLES),
  ['folder', 'folders'],
  ['variable', 'variables'],
])

function isIn(db: DatabaseSync, libraryId: string, { kind, id }: NamedItem): boolean {
  const table = NAMED_TABLES.get(kind)
  if (!table) return false
  const row = db.prepare(`SELECT 1 FROM ${table} WHERE id = ? AND workspace_id = ?`)
  return row.get(id, libraryId) !== undefined
}

function replaceFolder(db: DatabaseSync, libraryId: string, id: string, nextId: string) {
  const folder = db
    .prepare('SELECT * FROM folders WHERE id = ? AND workspace_id = ?')
    .get(id, libraryId)
  if (!folder) return
  insertRow(db, 'folders', { ...folder, id: nextId })
  for (const [table, column] of PLACES) {
    db.prepare(`UPDATE ${table} SET ${column} = ? WHERE ${column} = ?`).run(nextId, id)
  }
  db.prepare('DELETE FROM folders WHERE id = ?').run(id)
}

function replaceRows(
  db: DatabaseSync,
  libraryId: string,
  rows: readonly StoredRow[],
  ids: ReadonlyMap<string, string>,
) {
  for (const { table, row } of rows) insertRow(db, table, renamed(row, ids))
  withoutSyncCapture(db, () => {
    // Those that others have given to the one in the other library may be here already.
    if (libraryId !== PERSONAL_LIBRARY_ID) {
      db.prepare(`DELETE FROM item_ratings WHERE library_id = ? AND entity_id ${IN_JSON_IDS}`).run(
        libraryId,
        JSON.stringify(rows.map(({ row }) => row.id)),
      )
    }
    // The files of expected outputs go on with the new rows.
    for (const { table, row } of rows.toReversed()) {
      db.prepare(`DELETE FROM ${table} WHERE id = ?`).run(row.id!)
    }
  })
}

/** The same on every computer: so all know which one took the place of the one that was moved. */
export function idOfReturned(id: string, movedAt: string): string {
  const hex = hash('sha256', `${id} ${movedAt}`)
  return hex.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12}).*/, '$1-$2-$3-$4-$5')
}

/** Those of what was restored in its place already, since another owner may have done so, and a free one. */
export function idsOfReturned(
  db: DatabaseSync,
  entityType: EntityType,
  id: string,
  movedAt: string,
): string[] {
  const ids = [idOfReturned(id, movedAt)]
  while (isTaken(db, entityType, ids.at(-1)!)) ids.push(idOfReturned(ids.at(-1)!, movedAt))
  return ids
}

export function isTaken(db: DatabaseSync, entityType: EntityType, id: string): boolean {
  return db.prepare(`SELECT 1 FROM ${ITEM_TABLES[entityType]} WHERE id = ?`).get(id) !== undefined
}

/** A removal for good tells nobody, but this one has to be heard. */
function tellOthers(
  db: DatabaseSync,
  libraryId: string,
  rows: readonly StoredRow[],
  ids: ReadonlyMap<string, string>,
  op: 'upsert' | 'resend',
) {
  const tellAs = db.prepare(`
    UPDATE sync_outbox SET op = ? WHERE library_id = ? AND kind = ? AND item_id = ?`)
  const tell = db.prepare(`
    INSERT INTO sync_outbox (library_id, kind, item_id, op, created_at)
    SELECT id, ?, ?, 'delete', ? FROM libraries WHERE id = ? AND location IS NOT NULL`)
  const now = new Date().toISOString()
  // What belongs to the item comes after it, and stays with it.
  for (const [kind, table] of SYNCED_TABLES) {
    for (const { row } of rows.filter((stored) => stored.table === table)) {
      tellAs.run(op, libraryId, kind, ids.get(String(row.id))!)
      tell.run(kind, row.id!, now, libraryId)
    }
  }
}

type StoredRow = { table: string; row: Row }

/**
 * The item and all that hangs on it here, each after what it belongs to. What belongs to the one in
 * the other library may have come already.
 */
function rowsOf(
  db: DatabaseSync,
  libraryId: string,
  entityType: EntityType,
  id: string,
): StoredRow[] {
  const rowsIn = (table: string, condition: string, ids: readonly string[]) =>
    db
      .prepare(
        `SELECT * FROM ${table} WHERE ${condition} ${IN_JSON_IDS} ORDER BY created_at, rowid`,
      )
      .all(JSON.stringify(ids))
      .filter((row) => (row.workspace_id ?? libraryId) === libraryId)
      .map((row) => ({ table, row }))
  const itemRows = (kind: EntityType, ids: readonly string[]) => [
    ...rowsIn(ITEM_TABLES[kind], 'id', ids),
    ...rowsIn(`${kind}_versions`, `${kind}_id`, ids),
    ...rowsIn('notes', `entity_type = '${kind}' AND entity_id`, ids),
    ...rowsIn('expected_outputs', `entity_type = '${kind}' AND entity_id`, ids),
  ]
  if (entityType === 'block') return itemRows('block', [id])
  return [
    ...itemRows('prompt', [id]),
    ...rowsIn('prompt_files', 'prompt_id', [id]),
    ...rowsIn('prompt_file_versions', 'prompt_id', [id]),
    ...itemRows('block', embeddedBlockIds(db, [id])),
  ]
}

const ID_COLUMNS = new Set(['id', ...[...NAMES, ...REMARKS, ...PARTS].map(([, column]) => column)])

export function renamed(row: Row, ids: ReadonlyMap<string, string>): Row {
  const values = Object.entries(row).map(([column, value]) => [
    column,
    typeof value === 'string' && ID_COLUMNS.has(column) ? withIds(value, ids) : value,
  ])
  return { ...Object.fromEntries(values), ...('copied' in row && { copied: 0 }) }
}
