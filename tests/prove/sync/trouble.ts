/**
 * What computers suffer: calls of a shared folder that fail, and going off in the middle of the work,
 * between two commits or two such calls. A power cut also takes what had been committed, but not yet
 * flushed to the disk.
 */

import { hash } from 'node:crypto'
import {
  closeSync,
  copyFileSync,
  existsSync,
  ftruncateSync,
  openSync,
  renameSync,
  statSync,
} from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import { dbFilePath } from '../../../src/main/storage/files.ts'
import { type FolderLocation, LocationError } from '../../../src/main/sync/host.ts'

export type Trouble = {
  /** So many calls of the folder succeed, and the next one doesn't. */
  failsAfter?: number
  /** This share of the files hasn't been brought down by the cloud. */
  withholds?: number
  /** The computer goes off after so many moments. */
  goesOffAfter?: number
  /** A power cut keeps less than all of what wasn't flushed. */
  keepsUnflushed?: number
}

/** What remains of the database after a power cut lies beside it under this ending. */
const REMAINS = '.remains'

const NEVER = Number.POSITIVE_INFINITY
let callsLeft = NEVER
let withheld = 0
let momentsLeft = NEVER
let keepsUnflushed = 1
/** The journal up to there is on the disk. */
let flushed = 0
let isFlushing = false

export function setTrouble(trouble: Trouble) {
  callsLeft = trouble.failsAfter ?? NEVER
  withheld = trouble.withholds ?? 0
  momentsLeft = trouble.goesOffAfter ?? NEVER
  keepsUnflushed = trouble.keepsUnflushed ?? 1
}

/** Before the database is opened again. */
export function takeRemains() {
  for (const file of [dbFilePath(), `${dbFilePath()}-wal`]) {
    if (existsSync(`${file}${REMAINS}`)) renameSync(`${file}${REMAINS}`, file)
  }
}

/** The journal has to keep everything from now on. */
export function watchDatabase(db: DatabaseSync) {
  db.exec('PRAGMA wal_checkpoint(TRUNCATE); PRAGMA wal_autocheckpoint = 0')
  flushed = 0
}

const { exec } = DatabaseSync.prototype
DatabaseSync.prototype.exec = function (this: DatabaseSync, sql: string) {
  if (sql.startsWith('PRAGMA synchronous')) isFlushing = sql.endsWith('FULL')
  if (sql !== 'COMMIT') return exec.call(this, sql)
  passMoment()
  exec.call(this, sql)
  if (isFlushing) flushed = journalSize()
  passMoment()
}

export function troubled(folder: FolderLocation): FolderLocation {
  return new Proxy(folder, {
    get(target, name) {
      const value = Reflect.get(target, name)
      if (typeof value !== 'function') return value
      return async (...args: unknown[]) => {
        passMoment()
        // A probe tells of trouble, but never fails.
        if (name !== 'probe' && callsLeft-- === 0)
          throw new LocationError('io', 'The folder is in trouble.')
        if (name === 'read' && isWithheld(String(args[0])))
          throw new LocationError('not-available', 'Not yet.')
        const result = await value.apply(target, args)
        passMoment()
        return result
      }
    },
  })
}

/** The same files each time, for the same share. */
function isWithheld(path: string): boolean {
  return Number.parseInt(hash('sha256', `${withheld} ${path}`).slice(0, 8), 16) / 2 ** 32 < withheld
}

function passMoment() {
  if (momentsLeft-- > 0) return
  if (keepsUnflushed < 1) keepRemains()
  process.exit()
}

function keepRemains() {
  const [path, journal] = [dbFilePath(), `${dbFilePath()}-wal`]
  copyFileSync(path, `${path}${REMAINS}`)
  copyFileSync(journal, `${journal}${REMAINS}`)
  const size = flushed + Math.floor(keepsUnflushed * (journalSize() - flushed))
  const file = openSync(`${journal}${REMAINS}`, 'r+')
  ftruncateSync(file, size)
  closeSync(file)
}

function journalSize(): number {
  return statSync(`${dbFilePath()}-wal`).size
}
