/** The last answers for variables that ask for their value each time. They stay on this computer. */

import type { Variable } from '../../../shared/items.ts'
import { getDb } from '../../storage/database.ts'
import { encryptString, readText, UNREADABLE, type Unreadable } from '../../storage/encryption.ts'
import { readSetting } from '../../storage/settingRows.ts'
import { onSettingsStored } from '../../storage/settings.ts'
import { withTransaction } from '../../storage/transactions.ts'

const RUNTIME_HISTORY_LIMIT = 5

onSettingsStored(({ rememberRuntimeValues }) => {
  if (!rememberRuntimeValues) clearRuntimeValueHistory(null)
})

/** Keeps the newest answers of each variable; blank ones aren't worth offering again. */
export function rememberRuntimeValues(entries: readonly { name: string; value: string }[]) {
  if (readSetting('rememberRuntimeValues') === false) return
  const db = getDb()
  const now = new Date().toISOString()
  const insert = 'INSERT INTO runtime_variable_history (name, value, used_at) VALUES (?, ?, ?)'
  withTransaction(db, () => {
    for (const { name, value } of entries) {
      if (value.trim() === '') continue
      const older = storedValues(name)
      const others = older.filter((stored) => stored.value !== value && stored.value !== '')
      const kept = others.slice(0, RUNTIME_HISTORY_LIMIT - 1)
      for (const stored of older) {
        if (!kept.includes(stored)) forgetValue(stored.id)
      }
      db.prepare(insert).run(name, encryptString(value), now)
    }
  })
}

/** Newest first. */
export function getRuntimeValueHistory(name: string): string[] {
  return storedValues(name)
    .slice(0, RUNTIME_HISTORY_LIMIT)
    .flatMap(({ value }) => (value === UNREADABLE ? [] : value))
}

/** Forgets the answers for one variable; null: those for all. */
export function clearRuntimeValueHistory(name: string | null) {
  const db = getDb()
  if (name === null) db.prepare('DELETE FROM runtime_variable_history').run()
  else db.prepare('DELETE FROM runtime_variable_history WHERE name = ?').run(name)
}

/**
 * An answer that was picked from a list goes with its entry: it would come back as the last one. If it
 * is the last one, it stays empty: the one before it was meant for another text.
 */
export function forgetGoneChoices({ name, choices }: Variable, now: Variable) {
  const gone = choices.filter((choice) => !now.choices.includes(choice))
  if (gone.length === 0) return
  const empty = getDb().prepare('UPDATE runtime_variable_history SET value = ? WHERE id = ?')
  for (const [index, { id, value }] of storedValues(name).entries()) {
    if (value === UNREADABLE || !gone.includes(value)) continue
    if (index === 0) empty.run(encryptString(''), id)
    else forgetValue(id)
  }
}

function storedValues(name: string): { id: number; value: string | Unreadable }[] {
  return getDb()
    .prepare(
      'SELECT id, value FROM runtime_variable_history WHERE name = ? ORDER BY used_at DESC, id DESC',
    )
    .all(name)
    .map((row) => ({ id: Number(row.id), value: readText(String(row.value)) }))
}

function forgetValue(id: number) {
  getDb().prepare('DELETE FROM runtime_variable_history WHERE id = ?').run(id)
}
