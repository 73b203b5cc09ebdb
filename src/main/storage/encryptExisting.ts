/** Encrypts what older versions stored in plain. A run that was interrupted is finished by the next. */

import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { writeWholeFile } from './durableFiles.ts'
import {
  decryptBuffer,
  ENCRYPTED_MARK,
  encryptBuffer,
  encryptString,
  isEncrypted,
} from './encryption.ts'
import { attachmentsPath } from './files.ts'

/**
 * Table and column names go into the SQL as text, since they can't be bound as values: this list
 * must stay fixed in the code.
 */
const PLAIN_COLUMNS = [
  ['blocks', 'content'],
  ['block_versions', 'content'],
  ['prompts', 'static_text'],
  ['prompt_versions', 'static_text'],
  ['variables', 'value'],
  ['notes', 'content'],
  ['expected_outputs', 'content'],
] as const

const DONE = JSON.stringify('v1')

/**
 * The mark is written last, so a run that breaks off starts over with every table. That works
 * because each step passes over what is already encrypted.
 */
export function migrateContentEncryption(db: DatabaseSync) {
  const mark = db.prepare('SELECT value FROM settings WHERE key = ?').get(ENCRYPTED_MARK)
  if (mark?.value === DONE) return
  for (const [table, column] of PLAIN_COLUMNS) encryptColumn(db, table, column)
  migrateAttachmentFiles(db)
  db.prepare('INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)').run(ENCRYPTED_MARK, DONE)
}

function encryptColumn(db: DatabaseSync, table: string, column: string) {
  const update = db.prepare(`UPDATE ${table} SET ${column} = ? WHERE id = ?`)
  const rows = db.prepare(`SELECT id, ${column} AS text FROM ${table}`).all()
  for (const { id, text } of rows) {
    // Skips NULL, and texts from an earlier run, which would otherwise be encrypted twice.
    if (typeof text === 'string' && !isEncrypted(text)) update.run(encryptString(text), id!)
  }
}

function migrateAttachmentFiles(db: DatabaseSync) {
  const folder = attachmentsPath()
  const update = db.prepare('UPDATE expected_outputs SET attachment_path = ? WHERE id = ?')
  // A comparison with NULL is never true, so rows without a path are left out too.
  const rows = db
    .prepare('SELECT id, attachment_path AS name FROM expected_outputs WHERE attachment_path <> ?')
    .all('')
  for (const { id, name } of rows) {
    const plainName = String(name)
    if (plainName.endsWith('.enc')) continue
    // The row for "a.txt" becomes "a.txt.enc" only once that file exists. After a crash between
    // the two, the next run finds the encrypted file alone and still corrects the row.
    if (encryptAttachment(join(folder, plainName))) update.run(`${plainName}.enc`, id!)
  }
}

/** Gives whether the attachment now exists in its encrypted form. */
function encryptAttachment(plainPath: string): boolean {
  const encryptedPath = `${plainPath}.enc`
  if (!existsSync(plainPath)) return existsSync(encryptedPath)
  // A cut-short file of an earlier run doesn't decrypt: the plain one is then the only copy.
  if (!isWholeFile(encryptedPath))
    writeWholeFile(encryptedPath, encryptBuffer(readFileSync(plainPath)))
  // The plain file goes last, when the encrypted one is known to decrypt or has just been written
  // whole.
  rmSync(plainPath)
  return true
}

function isWholeFile(encryptedPath: string): boolean {
  if (!existsSync(encryptedPath)) return false
  try {
    decryptBuffer(readFileSync(encryptedPath))
    return true
  } catch {
    return false
  }
}
