/** The entries of the data folder that belong to the store. */

import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { dataFolder } from '../dataFolder.ts'

export function dbFilePath(): string {
  return join(dataFolder(), 'brindlewick.db')
}

/** The database under the product's former name, taken over once. */
export function legacyDbFilePath(): string {
  return join(dataFolder(), 'marrow-gate.db')
}

/** A database file and the companions that SQLite may keep beside it. */
export function dbFileSet(path = dbFilePath()): string[] {
  return [path, `${path}-wal`, `${path}-shm`, `${path}-journal`]
}

export function attachmentsPath(): string {
  return join(dataFolder(), 'attachments')
}

/** The folder of the attachment files, made when it is missing. */
export function attachmentsDir(): string {
  const folder = attachmentsPath()
  mkdirSync(folder, { recursive: true })
  return folder
}

/**
 * Reads a database that may not be ours to change. The connection is read-only, since
 * any other moves the journal into the file when it closes.
 */
export function readDatabaseFile<Result>(path: string, read: (db: DatabaseSync) => Result): Result {
  try {
    return readAndClose(new DatabaseSync(path, { readOnly: true }), read)
  } catch (error) {
    if (!isUnfinishedWrite(error)) throw error
    return readAndClose(new DatabaseSync(path), read)
  }
}

function readAndClose<Result>(db: DatabaseSync, read: (db: DatabaseSync) => Result): Result {
  try {
    return read(db)
  } finally {
    db.close()
  }
}

/** A crash left half a write, which SQLite takes back before anything can be read. */
function isUnfinishedWrite(error: unknown): boolean {
  const SQLITE_READONLY_ROLLBACK = 776
  return error instanceof Error && 'errcode' in error && error.errcode === SQLITE_READONLY_ROLLBACK
}
