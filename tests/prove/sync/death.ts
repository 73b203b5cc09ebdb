/**
 * A computer that goes off in the middle of its work: between two commits, or two calls of a shared
 * folder. With a power cut it also loses what it had committed, but not yet flushed to the disk.
 */

import { closeSync, copyFileSync, ftruncateSync, openSync, statSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import { dbFilePath } from '../../../src/main/storage/files.ts'
import type { FolderLocation } from '../../../src/main/sync/host.ts'

/** After so many moments. A power cut keeps less than all of what was committed without a flush. */
export type Death = { after: number; keepsUnflushed: number }

/** What remains of the database after a power cut lies beside it under this ending. */
export const REMAINS = '.remains'

let left = Number.POSITIVE_INFINITY
let keepsUnflushed = 1
/** The journal up to there is on the disk. */
let flushed = 0
let isFlushing = false

export function dieLater(death: Death) {
  left = death.after
  keepsUnflushed = death.keepsUnflushed
}

export function liveOn() {
  left = Number.POSITIVE_INFINITY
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

/** Counts each call twice: as it begins, and as it has ended. */
export function mortal(folder: FolderLocation): FolderLocation {
  return new Proxy(folder, {
    get(target, name) {
      const value = Reflect.get(target, name)
      if (typeof value !== 'function') return value
      return async (...args: unknown[]) => {
        passMoment()
        const result = await value.apply(target, args)
        passMoment()
        return result
      }
    },
  })
}

function passMoment() {
  if (left-- > 0) return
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
