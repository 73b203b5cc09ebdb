/**
 * The variable names in stored texts, so that a repeated report decrypts no text again. A name
 * list is found by what its text is encrypted to: a text that is written anew is another one.
 */

import type { DatabaseSync } from 'node:sqlite'
import { contentKeyGeneration } from '../../storage/encryption.ts'

const MAX_ENTRIES = 100_000

/** In the order of their last use. */
const namesByText = new Map<string, readonly string[]>()
let filledFrom: { db: DatabaseSync; keyGeneration: number } | null = null

/**
 * The SQL term that tells a stored text from all others; null for one that isn't encrypted.
 * Its random beginning would do, and its end and length cost little. `kind` is SQL too: texts
 * of different kinds are read by different rules.
 */
export function storedTextKey(kind: string, column: string): string {
  return `CASE WHEN ${column} GLOB 'enc:v1:????????????????*' THEN ${kind} || '|'
    || substr(${column}, 8, 16) || '|' || octet_length(${column}) || '|' || substr(${column}, -24) END`
}

/** Comes before every use: another library or key leaves nothing of the last one. */
export function bindVariableNamesCache(db: DatabaseSync) {
  const keyGeneration = contentKeyGeneration()
  if (filledFrom?.db === db && filledFrom.keyGeneration === keyGeneration) return
  namesByText.clear()
  filledFrom = { db, keyGeneration }
}

export function cachedVariableNames(textKey: string): readonly string[] | undefined {
  const names = namesByText.get(textKey)
  if (names) {
    namesByText.delete(textKey)
    namesByText.set(textKey, names)
  }
  return names
}

export function rememberVariableNames(textKey: string, names: readonly string[]) {
  namesByText.delete(textKey)
  namesByText.set(textKey, Object.freeze([...names]))
  for (const oldest of namesByText.keys()) {
    if (namesByText.size <= MAX_ENTRIES) break
    namesByText.delete(oldest)
  }
}

export function keepOnlyVariableNames(textKeys: ReadonlySet<string>) {
  for (const textKey of namesByText.keys()) {
    if (!textKeys.has(textKey)) namesByText.delete(textKey)
  }
}

export function clearVariableNamesCache() {
  namesByText.clear()
}
