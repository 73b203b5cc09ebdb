/**
 * The rows of the `settings` table, each a key with the JSON text of its value. Keys
 * that begin with "internal:" belong to the module that names them, and never leave
 * the back end.
 */

import { getDb } from './database.ts'

export function readSetting(key: string, fallback: unknown = null): unknown {
  const row = getDb().prepare('SELECT value FROM settings WHERE key = ?').get(key)
  return row ? JSON.parse(String(row.value)) : fallback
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
