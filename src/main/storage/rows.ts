import type { DatabaseSync, SQLInputValue } from 'node:sqlite'

type Values = Record<string, SQLInputValue>

/** Names of columns come from our own lists, never from outside. */
export function insertRow(db: DatabaseSync, table: string, values: Values) {
  const names = Object.keys(values)
  // By their places: to look for each name takes longer than many a row.
  db.prepare(
    `INSERT INTO ${table} (${names.join(', ')}) VALUES (${names.map(() => '?').join(', ')})`,
  ).run(...Object.values(values))
}

export function updateRow(db: DatabaseSync, table: string, id: string, values: Values) {
  const sets = Object.keys(values).map((name) => `${name} = :${name}`)
  db.prepare(`UPDATE ${table} SET ${sets.join(', ')} WHERE id = :id`).run({ ...values, id })
}
