/**
 * A clock and a chance of this thread's own, so that what happens in it can be repeated. Stands
 * before every other import: the modules after it keep what they are given.
 */

import crypto from 'node:crypto'
import { syncBuiltinESMExports } from 'node:module'
import type { DatabaseSync } from 'node:sqlite'
import { Random } from './random.ts'

const RealDate = Date
let time = 0
let random = new Random(0)

export function setTime(now: number) {
  time = now
}

export function setChance(seed: number) {
  random = new Random(seed)
}

/** The triggers of a database tell the same time. */
export function shareTime(db: DatabaseSync) {
  db.function('strftime', { varargs: true }, () => new Date().toISOString())
}

globalThis.Date = class extends RealDate {
  constructor(...values: []) {
    super(...((values.length === 0 ? [time] : values) as []))
  }
  static override now() {
    return time
  }
} as DateConstructor

function randomBytes(count: number): Buffer {
  return Buffer.from(Array.from({ length: count }, () => Math.floor(random.next() * 256)))
}

function randomUUID(): string {
  const digits = randomBytes(16).toString('hex')
  return digits.replace(/^(.{8})(.{4}).(.{3}).(.{3})/, '$1-$2-4$3-8$4-')
}

/** For libsodium. */
const ownCrypto = {
  getRandomValues(values: Uint8Array | Uint32Array) {
    return values.fill(Math.floor(random.next() * 2 ** 32))
  },
}
/** Work that goes by the time it takes would end elsewhere in each run. */
let moments = 0

Object.defineProperty(globalThis, 'crypto', { value: ownCrypto })
Object.defineProperty(performance, 'now', { value: () => ++moments })
Object.assign(crypto, { randomBytes, randomUUID })
syncBuiltinESMExports()
