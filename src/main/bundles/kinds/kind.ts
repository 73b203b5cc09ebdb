import type { DatabaseSync, SQLInputValue } from 'node:sqlite'
import type { Library } from '../../../shared/items.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'
import type { ImportSummary } from '../../../shared/schemas/bundles.ts'
import { readNullable, readText, UNREADABLE } from '../../storage/encryption.ts'
import type { Row } from '../../storage/records.ts'
import type { Bundle, BundleList, BundleSource, Entry } from '../bundle.ts'
import type { ImportedIds } from '../import/importedIds.ts'

/** One list of a bundle: how its entries are written, checked and stored. */
export type BundleKind = {
  list: BundleList
  table: string
  /** SQL for the row ids (`number`) of the library `:library`, in their order. */
  ids: string
  entry(row: Row, target: ExportTarget): Entry
  check(bundle: Bundle, source: BundleSource): void
  /** Members that are stored as they are, but encrypted. */
  texts: readonly string[]
  insert(into: ImportTarget): void
}

/** What an entry can't say of itself while it is written. */
export type ExportTarget = {
  /** A text can't be read: an export ends here, a backup counts it and goes on without. */
  damaged(): void
  /** The file of an expected output, which follows behind the lists. */
  carry(file: CarriedFile): void
}
export type CarriedFile = { ref: string; name: string; filename: string; mimeType: string }

export type ImportTarget = {
  db: DatabaseSync
  library: Library
  bundle: Bundle
  ids: ImportedIds
  summary: ImportSummary
  /** In lower case. */
  variableNames: Set<string>
}

export function readStored(stored: unknown, { damaged }: ExportTarget): string {
  const text = readText(String(stored))
  if (text !== UNREADABLE) return text
  damaged()
  return ''
}

/** A stored text that may be absent: no member then. */
export function readOptional(stored: unknown, target: ExportTarget): string | undefined {
  return stored === null ? undefined : readStored(stored, target)
}

/** Undefined for none, and for one that is damaged. */
export function readStoredJson(stored: unknown, { damaged }: ExportTarget): unknown {
  const text = readNullable(stored as string | null)
  if (text === null) return undefined
  const value = text === UNREADABLE ? null : parseJson(text)
  if (value !== null && value !== undefined) return value
  damaged()
  return undefined
}

export function insertRow(db: DatabaseSync, table: string, row: Record<string, SQLInputValue>) {
  const columns = Object.keys(row)
  const values = columns.map(() => '?').join(', ')
  db.prepare(`INSERT INTO ${table} (${columns.join(', ')}) VALUES (${values})`).run(
    ...Object.values(row),
  )
}
