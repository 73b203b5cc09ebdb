/** Values between a row, where texts are under this computer's own key, and a payload, where they are plain. */

import type { DatabaseSync, SQLInputValue } from 'node:sqlite'
import {
  encryptString,
  readNullable,
  UNREADABLE,
  type Unreadable,
} from '../../../storage/encryption.ts'
import type { Row } from '../../../storage/records.ts'
import { KINDS, type Kind } from './kinds.ts'
import type { SyncedKind } from './payload.ts'

type Coded = Pick<Kind, 'columns' | 'encrypted'>

export function plainValue(
  { encrypted }: Coded,
  column: string,
  stored: Row[string] | undefined,
): unknown {
  if (stored == null) return null
  if (stored instanceof Uint8Array) return Buffer.from(stored).toString('base64')
  return encrypted.includes(column) ? readNullable(String(stored)) : stored
}

/** All columns that travel, in their order; or that one of their texts can't be read. */
export function plainRow(kind: Coded, row: Row): Record<string, unknown> | Unreadable {
  const plain: Record<string, unknown> = {}
  for (const column of Object.keys(kind.columns)) {
    const value = plainValue(kind, column, row[column])
    if (value === UNREADABLE) return UNREADABLE
    plain[column] = value
  }
  return plain
}

/** The value was checked against its type. */
export function storedValue(
  { columns, encrypted }: Coded,
  column: string,
  value: unknown,
): SQLInputValue {
  if (value === null) return null
  if (columns[column] === 'blob?') return Buffer.from(String(value), 'base64')
  return encrypted.includes(column) ? encryptString(String(value)) : (value as SQLInputValue)
}

/** In whatever library the item lies. */
export function readItemRow(db: DatabaseSync, kind: SyncedKind, id: string): Row | null {
  return db.prepare(`SELECT * FROM ${KINDS[kind].table} WHERE id = ?`).get(id) ?? null
}

export function storedRow(
  kind: Coded,
  row: Record<string, unknown>,
): Record<string, SQLInputValue> {
  return Object.fromEntries(
    Object.keys(kind.columns).map((column) => [
      column,
      storedValue(kind, column, row[column] ?? null),
    ]),
  )
}
