import type { DatabaseSync } from 'node:sqlite'
import type { EmbeddedBlockSnapshot, Library } from '../../../shared/items.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'
import type { ImportSummary } from '../../../shared/schemas/bundles.ts'
import { readNullable, readText, UNREADABLE } from '../../storage/encryption.ts'
import type { Row } from '../../storage/records.ts'
import type { Bundle, BundleList, BundleSource, Entry } from '../bundle.ts'
import type { ImportedIds } from './importedIds.ts'

/** One list of a bundle: how its entries are written, checked and stored. */
export type BundleKind = {
  list: BundleList
  /** What a refusal calls one entry. */
  thing: string
  table: string
  /** SQL for the row ids (`number`) of the library `:library`, in their order. */
  ids: string
  entry(row: Row, target: ExportTarget): Entry
  /** Gives what refuses an entry that can't be stored. */
  check(bundle: Bundle, source: BundleSource): (entry: Entry) => void
  /** What must hold between the entries of a chosen file. */
  checkTogether?(bundle: Bundle): void
  /** Members that are stored as they are, but encrypted. */
  texts: readonly string[]
  insert(into: ImportTarget): void
}

/** What an entry can't say of itself while it is written. */
export type ExportTarget = {
  /** A text can't be read: an export ends here, a backup counts it and goes on without. */
  damaged(): void
  /** A file that should be there isn't: a backup counts it as well, an export goes on. */
  gone(): void
  /** The words of those blocks that lie in a library which doesn't come along. */
  textsElsewhere(blockIds: readonly string[]): EmbeddedBlockSnapshot[]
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
  /** Of the variables that the library has already, by the key of what reads the same. */
  variableNames: ReadonlySet<string>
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

/** Undefined for none, and for one that is damaged or has another form. */
export function readStoredJson<Value>(
  stored: unknown,
  isValue: (value: unknown) => value is Value,
  { damaged }: ExportTarget,
): Value | undefined {
  const text = readNullable(stored as string | null)
  if (text === null) return undefined
  const value = text === UNREADABLE ? null : parseJson(text)
  if (isValue(value)) return value
  damaged()
  return undefined
}
