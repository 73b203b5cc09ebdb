/**
 * The rows of the `settings` table, each a key with the JSON text of its value. Keys
 * that begin with "internal:" belong to the module that names them, and never leave
 * the back end.
 */

import { parseJson } from '../../shared/json/parseJson.ts'
import { getDb } from './database.ts'

/** Belongs to the app lock. Whether there is one also answers for a damaged `appLockEnabled`. */
export const APP_LOCK_HASH_KEY = 'internal:appLockHash'

/** Null when there is no such row, or one that can't be read. */
export function readSetting(key: string): unknown {
  const row = getDb().prepare('SELECT value FROM settings WHERE key = ?').get(key)
  return row ? (parseSetting(row.value) ?? null) : null
}

/** Undefined for a value that can't be read: its setting then counts as the default. */
export function parseSetting(stored: unknown): unknown {
  return parseJson(String(stored))
}

export function hasSetting(key: string): boolean {
  return getDb().prepare('SELECT 1 FROM settings WHERE key = ?').get(key) !== undefined
}

/**
 * Changes the row where there is one. Put in anew it would count as a change for the
 * person's other computers, even with the value that it had.
 */
export function writeSetting(key: string, value: unknown) {
  getDb()
    .prepare(`
      INSERT INTO settings (key, value) VALUES (?, ?)
      ON CONFLICT (key) DO UPDATE SET value = excluded.value`)
    .run(key, JSON.stringify(value))
}

export function deleteSetting(key: string) {
  getDb().prepare('DELETE FROM settings WHERE key = ?').run(key)
}
