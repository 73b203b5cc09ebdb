import { createHash } from 'node:crypto'
import { readAttachment } from '../../src/main/library/attachments.ts'
import { getDb } from '../../src/main/storage/database.ts'
import { decryptString } from '../../src/main/storage/encryption.ts'

/** What differs between two libraries that were made by the same steps. */
const OF_ONE_LIBRARY = ['list_changes', 'list_change_state', 'settings', 'sqlite_sequence']
const IDS = /[0-9a-f]{8}(-?[0-9a-f]{4}){3}-?[0-9a-f]{12}/g
const TIMES = /\d{4}-\d\d-\d\dT[\d:.]+Z/g

/**
 * A digest of everything that the library holds, attachments too. Texts are read in plain, an id
 * counts by where it appears first, and a time only by whether there is one.
 */
export function libraryState(): string {
  const db = getDb()
  const tables = db
    .prepare("SELECT name FROM sqlite_schema WHERE type = 'table' ORDER BY name")
    .all()
    .map(({ name }) => String(name))
    .filter((name) => !OF_ONE_LIBRARY.includes(name))
  const rows = tables.map((table) => db.prepare(`SELECT * FROM ${table} ORDER BY rowid`).all())
  const files = db
    .prepare('SELECT attachment_path AS name FROM expected_outputs WHERE attachment_path NOT NULL')
    .all()
    .map(({ name }) => String(readAttachment(String(name))))

  const places = new Map<string, string>()
  const placeOf = (id: string) => places.getOrInsertComputed(id, () => `id ${places.size}`)
  const text = JSON.stringify([rows, files], (_key, value) =>
    typeof value === 'string' ? decryptString(value) : value,
  )
  return createHash('sha256')
    .update(text.replaceAll(IDS, placeOf).replaceAll(TIMES, 'time'))
    .digest('hex')
}
