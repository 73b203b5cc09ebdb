/** A real library in a folder of its own, for one test. */

import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Keystore } from '../../platform/keystore.ts'
import { setDataFolder } from '../dataFolder.ts'
import { closeDb, getDb } from './database.ts'
import { forgetContentKey, initContentKey } from './encryption.ts'
import { dbFilePath } from './files.ts'

export const testKeystore: Keystore = {
  canEncrypt: () => true,
  wrap: (text) => Buffer.from(text),
  unwrap: (bytes) => bytes.toString(),
}

/** What ends with a test; a `TestContext` is one. */
export type Ending = { after(end: () => void): void }

/** A new database, as its bytes: copying it is much faster than making one for each test. */
let newDatabase: Buffer | null = null

/** Opens an empty library; it is closed and removed after the test. Gives its data folder. */
export function openTestLibrary(t: Ending): string {
  const folder = openTestFolder(t)
  initContentKey(testKeystore)
  if (newDatabase) writeFileSync(dbFilePath(), newDatabase)
  else newDatabase = makeDatabase()
  // It never has to outlive a power cut.
  getDb().exec('PRAGMA synchronous = OFF')
  return folder
}

/** Makes an empty data folder the one in use, with nothing opened in it yet. */
export function openTestFolder(t: Ending): string {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-'))
  setDataFolder(folder)
  t.after(() => {
    closeDb()
    forgetContentKey()
    // What a browser was writing there may come a moment after its end.
    rmSync(folder, { recursive: true, maxRetries: 9 })
  })
  return folder
}

function makeDatabase(): Buffer {
  getDb()
  // Closing moves everything out of the journal, into the one file.
  closeDb()
  return readFileSync(dbFilePath())
}
