/**
 * What computers suffer: calls of a shared folder that fail, and going off in the middle of the work,
 * between two commits or two such calls. What was committed is on the disk by then.
 */

import { hash } from 'node:crypto'
import { DatabaseSync } from 'node:sqlite'
import { type FolderLocation, LocationError } from '../../../src/main/sync/host.ts'

export type Trouble = {
  /** So many calls of the folder succeed, and the next one doesn't. */
  failsAfter?: number
  /** This share of the files hasn't been brought down by the cloud. */
  withholds?: number
  /** The computer goes off after so many moments. */
  goesOffAfter?: number
}

const NEVER = Number.POSITIVE_INFINITY
let callsLeft = NEVER
let withheld = 0
let momentsLeft = NEVER

export function setTrouble(trouble: Trouble) {
  callsLeft = trouble.failsAfter ?? NEVER
  withheld = trouble.withholds ?? 0
  momentsLeft = trouble.goesOffAfter ?? NEVER
}

const { exec } = DatabaseSync.prototype
DatabaseSync.prototype.exec = function (this: DatabaseSync, sql: string) {
  if (sql !== 'COMMIT') return exec.call(this, sql)
  passMoment()
  exec.call(this, sql)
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
  process.exit()
}
