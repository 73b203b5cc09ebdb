/**
 * Saves numbered items one after the other and answers each save with its number, until
 * somebody kills it: node killedWriter.ts DATA_FOLDER
 */

import { writeSync } from 'node:fs'
import { setDataFolder } from '../../src/main/dataFolder.ts'
import { getDb } from '../../src/main/storage/database.ts'
import { encryptString, initContentKey } from '../../src/main/storage/encryption.ts'
import { testKeystore } from '../../src/main/storage/testLibrary.ts'
import { stampRow, withTransaction } from '../../src/main/storage/transactions.ts'
import { assertCanWrite } from '../../src/main/storage/writeRules.ts'

answer('ready')
setDataFolder(process.argv[2]!)
initContentKey(testKeystore)
const saved = getDb().prepare('SELECT count(*) AS n FROM blocks').get()?.n as number
for (let number = saved + 1; ; number++) {
  save(number)
  answer(String(number))
}

/** One save touches several tables, as those of the library do. */
function save(number: number) {
  const db = getDb()
  const id = String(number)
  const now = new Date().toISOString()
  withTransaction(db, () => {
    assertCanWrite(db, 'local')
    db.prepare('INSERT INTO folders (id, name, created_at, updated_at) VALUES (?, ?, ?, ?)').run(
      id,
      id,
      now,
      now,
    )
    db.prepare(`
      INSERT INTO blocks (id, type, name, content, folder_id, created_at, updated_at)
      VALUES (?, 'Note', ?, ?, ?, ?, ?)`).run(id, id, encryptString(id), id, now, now)
    withTransaction(db, () => {
      db.prepare(`
        INSERT INTO block_versions (id, block_id, name, type, content, created_at)
        VALUES (?, ?, ?, 'Note', ?, ?)`).run(id, id, id, encryptString(id), now)
      stampRow(db, 'blocks', id)
    })
  })
}

function answer(text: string) {
  writeSync(1, `${text}\n`)
}
