/**
 * The one connection to the library's database. Every store operation asks `getDb`
 * for it on each use; long reads take a snapshot, so that writing goes on meanwhile.
 */

import { chmodSync, existsSync, rmSync, statSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import { AppError } from '../../shared/errors.ts'
import { Connection, ON_THE_DISK } from './connection.ts'
import { flushFile, moveDurably } from './durableFiles.ts'
import { dbFilePath, dbFileSet, legacyDbFilePath, readDatabaseFile } from './files.ts'
import { migrateFromJson } from './legacyImport.ts'
import { assertDatabaseNotLost, holdsDatabase } from './lostDatabase.ts'
import {
  getSchemaVersion,
  LATEST_SCHEMA_VERSION,
  NewerLibraryError,
  runMigrations,
} from './migrations/runMigrations.ts'
import { createReadIndexes } from './readIndexes.ts'
import { noteEntryTimes } from './schema/entryTimes.ts'
import { notePartTimes } from './schema/partTimes.ts'

const JOURNAL_SIZE_LIMIT_BYTES = 64 * 1024 * 1024
/** Lists read thousands of rows in no order of the file: with less, pages are read over and over. */
const PAGE_CACHE_KIB = 64 * 1024
const SNAPSHOT_BUSY_TIMEOUT_MS = 5000
const SMALL_LIBRARY_BYTES = 6 * 1024 * 1024
const OWNER_WRITES = 0o200

/** A read-only connection that keeps seeing the library as it was when the snapshot was taken. */
type ReadSnapshot = { db: DatabaseSync; close: () => void }

let shared: DatabaseSync | null = null
const snapshots = new Set<ReadSnapshot>()
const closeListeners = new Set<() => void>()

export function getDb(): DatabaseSync {
  shared ??= openDatabase()
  return shared
}

/**
 * Another connection that writes, for `longTransaction.ts`. Of each page that a statement changes, the old one
 * is kept: in a file, that takes a fifth of a long write. Never in memory on the shared connection: there, each
 * statement in a transaction inside another one would go through all that were kept before it.
 */
export function openAside(): DatabaseSync {
  const db = new Connection(dbFilePath())
  db.exec(`
    ${ON_THE_DISK}
    PRAGMA temp_store = MEMORY;
    PRAGMA wal_autocheckpoint = 0;
    PRAGMA cache_size = -${PAGE_CACHE_KIB / 4};
  `)
  notePartTimes(db)
  noteEntryTimes(db)
  return db
}

/** Within the body, which never awaits, the library is read and written through that connection. */
export function throughDb<Result>(db: DatabaseSync, body: () => Result): Result {
  const usual = shared
  shared = db
  try {
    return body()
  } finally {
    shared = usual
  }
}

export function isDbOpen(): boolean {
  return shared !== null
}

/** Hears that the library is about to be closed. */
export function onDbClosing(listener: () => void) {
  closeListeners.add(listener)
}

/** Some hundred items: whatever is done with all of them takes a moment. */
export function isSmallLibrary(): boolean {
  const size = getDb().prepare(
    'SELECT page_count * page_size AS bytes FROM pragma_page_count, pragma_page_size',
  )
  return Number(size.get()?.bytes) <= SMALL_LIBRARY_BYTES
}

export function closeDb() {
  for (const listener of closeListeners) listener()
  for (const snapshot of [...snapshots]) snapshot.close()
  const db = shared
  if (!db) return
  shared = null
  try {
    db.exec('PRAGMA wal_checkpoint(TRUNCATE)')
  } catch {
    // The journal then stays beside the file, and the next opening reads it.
  }
  db.close()
}

export function currentSchemaVersion(): number {
  return getSchemaVersion(getDb())
}

/** False where the disk allows no write-ahead journal: a second reader would then block writes. */
export function canReadAside(): boolean {
  const mode = getDb().prepare('PRAGMA journal_mode').get()?.journal_mode
  return String(mode).toLowerCase() === 'wal'
}

/** Makes this thread one that only reads: `getDb` gives a connection that can't write. */
export function openForReading() {
  shared = new Connection(dbFilePath(), { readOnly: true, timeout: SNAPSHOT_BUSY_TIMEOUT_MS })
}

/** Null where nothing can be read beside the shared connection; the caller then reads that. */
export function openReadSnapshot(): ReadSnapshot | null {
  if (!canReadAside()) return null
  const db = new DatabaseSync(dbFilePath(), {
    readOnly: true,
    timeout: SNAPSHOT_BUSY_TIMEOUT_MS,
  })
  try {
    db.exec('BEGIN')
    // The view of the data begins with the first read, not with BEGIN.
    db.prepare('SELECT count(*) FROM sqlite_schema').get()
  } catch (error) {
    db.close()
    throw error
  }
  const snapshot: ReadSnapshot = {
    db,
    close() {
      if (snapshots.delete(snapshot)) db.close()
    },
  }
  snapshots.add(snapshot)
  return snapshot
}

function openDatabase(): DatabaseSync {
  const path = dbFilePath()
  const legacyPath = legacyDbFilePath()
  assertDatabaseNotLost()
  if (!holdsDatabase(path)) {
    if (holdsDatabase(legacyPath)) takeOverLegacyFile(legacyPath, path)
    else createDatabase(path)
  }

  freeCompanions(path)
  refuseNewerLibrary(path)
  const db = new Connection(path)
  try {
    runMigrations(db)
    applyPragmas(db)
    createReadIndexes(db)
    notePartTimes(db)
    noteEntryTimes(db)
  } catch (error) {
    db.close()
    throw error
  }
  return db
}

/**
 * They get the rights of the database when they are made. From a time when that was read-only, they would
 * keep it so for ever.
 */
function freeCompanions(path: string) {
  const { mode } = statSync(path)
  for (const companion of dbFileSet(path).slice(1)) {
    const found = statSync(companion, { throwIfNoEntry: false })
    if (found && mode & OWNER_WRITES && !(found.mode & OWNER_WRITES)) chmodSync(companion, mode)
  }
}

function applyPragmas(db: DatabaseSync) {
  db.exec(`
    PRAGMA journal_mode = WAL;
    ${ON_THE_DISK}
    PRAGMA journal_size_limit = ${JOURNAL_SIZE_LIMIT_BYTES};
    PRAGMA cache_size = -${PAGE_CACHE_KIB};
  `)
}

/**
 * Makes the file under another name and gives it its own when everything is in: so a
 * database that exists is complete, and the older JSON files are read once or not at all.
 */
function createDatabase(path: string) {
  const draft = `${path}.new`
  removeDatabase(draft)
  try {
    fillNewDatabase(draft)
    flushFile(draft)
  } catch (error) {
    removeDatabase(draft)
    throw error
  }
  giveName(draft, path)
}

function fillNewDatabase(path: string) {
  const db = new DatabaseSync(path)
  try {
    // A draft that a crash cuts short is thrown away: it needs no safety on the disk.
    db.exec('PRAGMA journal_mode = MEMORY; PRAGMA synchronous = OFF')
    runMigrations(db)
    migrateFromJson(db)
  } finally {
    db.close()
  }
}

/** The last commits may still stand in the old file's journal, which SQLite finds by its name. */
function takeOverLegacyFile(legacyPath: string, path: string) {
  refuseNewerLibrary(legacyPath)
  const db = new DatabaseSync(legacyPath)
  try {
    db.exec('SELECT count(*) FROM sqlite_schema; PRAGMA wal_checkpoint(TRUNCATE)')
  } finally {
    db.close()
  }
  // The last program to close a database removes its journal.
  if (existsSync(`${legacyPath}-wal`)) {
    throw new AppError(
      500,
      `Another program has ${legacyPath} open. Close it, then start Brindlewick again.`,
    )
  }
  giveName(legacyPath, path)
}

function giveName(from: string, path: string) {
  // A journal that outlived its database would be played into the one that takes its name.
  for (const companion of dbFileSet(path).slice(1)) rmSync(companion, { force: true })
  moveDurably(from, path)
}

/** Looks through a read-only connection: any other would write to the file as it closes. */
function refuseNewerLibrary(path: string) {
  const version = readDatabaseFile(path, getSchemaVersion)
  if (version > LATEST_SCHEMA_VERSION) throw new NewerLibraryError(version, LATEST_SCHEMA_VERSION)
}

function removeDatabase(path: string) {
  for (const file of dbFileSet(path)) rmSync(file, { force: true })
}
