/**
 * The tables as data, and how a migration builds its part of them. Every column
 * stands under the schema version that brought it, so a file at any version can be
 * made again. What a released version brought never changes: files hold it.
 */

import type { DatabaseSync } from 'node:sqlite'
import { ACTIVITY_INDEXES, ACTIVITY_TABLES } from './activityTables.ts'
import { LIBRARY_INDEXES, LIBRARY_TABLES } from './libraryTables.ts'
import { SYNC_INDEXES, SYNC_TABLES } from './syncTables.ts'
import type { Index, Table } from './table.ts'

const TABLES: readonly Table[] = [...LIBRARY_TABLES, ...SYNC_TABLES, ...ACTIVITY_TABLES]
const INDEXES: readonly Index[] = [...LIBRARY_INDEXES, ...SYNC_INDEXES, ...ACTIVITY_INDEXES]

/**
 * Adds the tables, columns and indexes that came with one version, each only where it
 * is missing: files from before the versions were numbered hold many of them already.
 * A new table gets what came later, up to `latest`, at once: to add a column, SQLite reads
 * the whole schema again.
 */
export function extendSchema(db: DatabaseSync, version: number, latest: number) {
  for (const table of TABLES) {
    const columns = table.columns[version]
    if (!columns) continue
    if (version === firstVersion(table)) createTable(db, table, latest)
    for (const definition of columns) ensureColumn(db, table.name, definition)
  }
  for (const { name, since, on, unique } of INDEXES) {
    if (since !== version) continue
    db.exec(`CREATE ${unique ? 'UNIQUE INDEX' : 'INDEX'} IF NOT EXISTS ${name} ON ${on}`)
  }
}

function ensureColumn(db: DatabaseSync, table: string, definition: string) {
  if (!hasColumn(db, table, columnName(definition))) {
    db.exec(`ALTER TABLE ${table} ADD COLUMN ${definition}`)
  }
}

export function hasColumn(db: DatabaseSync, table: string, column: string): boolean {
  const columns = db.prepare('SELECT 1 FROM pragma_table_info(?) WHERE name = ?')
  return columns.get(table, column) !== undefined
}

/** The names of a table's columns as they were at one version. */
export function columnsAt(tableName: string, version: number): Set<string> {
  const table = TABLES.find(({ name }) => name === tableName)
  return new Set(table && definitionsAt(table, version).map(columnName))
}

/** Objects list keys that are whole numbers in rising order, so the columns stand in theirs. */
function definitionsAt(table: Table, version: number): string[] {
  const versions = Object.entries(table.columns).filter(([since]) => Number(since) <= version)
  return versions.flatMap(([, columns]) => columns)
}

function createTable(db: DatabaseSync, table: Table, version: number) {
  const columns = definitionsAt(table, version)
  const key = table.primaryKey ? [`PRIMARY KEY (${table.primaryKey})`] : []
  db.exec(`CREATE TABLE IF NOT EXISTS ${table.name} (\n  ${[...columns, ...key].join(',\n  ')}\n)`)
}

function firstVersion(table: Table): number {
  return Number(Object.keys(table.columns)[0])
}

function columnName(definition: string): string {
  return definition.slice(0, definition.indexOf(' '))
}
