/**
 * The password that unlocks the window. Only a slow, salted hash of it is kept, and
 * every check of a typed one waits its turn behind the failures before it.
 */

import { randomBytes, scryptSync, timingSafeEqual } from 'node:crypto'
import { APP_LOCK_MIN_PASSWORD_LENGTH, SHORT_PASSWORD } from '../../shared/appLock.ts'
import { AppError } from '../../shared/errors.ts'
import { logDiagnosticsEvent } from '../log/log.ts'
import { getDb } from '../storage/database.ts'
import { APP_LOCK_HASH_KEY, hasSetting, readSetting, writeSetting } from '../storage/settingRows.ts'
import { withTransaction } from '../storage/transactions.ts'
import { createAttemptLimiter } from './attemptLimiter.ts'

const SALT_KEY = 'internal:appLockSalt'
const SALT_BYTES = 16
const HASH_BYTES = 64
const SCRYPT_COST = 16_384

/** One for the whole back end: guesses on one route slow down those on every other. */
const unlockAttempts = createAttemptLimiter()

class AppLockPasswordError extends AppError {
  constructor() {
    super(400, SHORT_PASSWORD)
  }
}

export function assertPasswordLength(password: string) {
  if (password.length < APP_LOCK_MIN_PASSWORD_LENGTH) throw new AppLockPasswordError()
}

/** Turns the lock on with this password, or gives it another one. */
export function setAppLockPassword(password: string) {
  assertPasswordLength(password)
  const salt = randomBytes(SALT_BYTES)
  const hash = hashPassword(password.normalize('NFC'), salt)
  // A new salt beside the old hash would lock the person out.
  withTransaction(getDb(), () => {
    writeSetting(SALT_KEY, salt.toString('base64'))
    writeSetting(APP_LOCK_HASH_KEY, hash.toString('base64'))
    writeSetting('appLockEnabled', true)
  })
  unlockAttempts.reset()
  logDiagnosticsEvent('info', 'lock', 'App Lock password set or changed')
}

export function clearAppLockPassword() {
  withTransaction(getDb(), () => {
    getDb().prepare('DELETE FROM settings WHERE key IN (?, ?)').run(SALT_KEY, APP_LOCK_HASH_KEY)
    writeSetting('appLockEnabled', false)
  })
  unlockAttempts.reset()
  logDiagnosticsEvent('info', 'lock', 'App Lock turned off')
}

export function isAppLockConfigured(): boolean {
  return hasSetting(APP_LOCK_HASH_KEY)
}

/** The one check that routes may use: it answers only after the delay that was earned. */
export async function verifyAppLockPasswordLimited(password: string): Promise<boolean> {
  const accepted = await unlockAttempts.attempt(() => verifyAppLockPassword(password))
  if (accepted) logDiagnosticsEvent('info', 'lock', 'App Lock password accepted')
  else logDiagnosticsEvent('warn', 'lock', 'App Lock password refused')
  return accepted
}

function verifyAppLockPassword(password: string): boolean {
  const [salt, stored] = [SALT_KEY, APP_LOCK_HASH_KEY].map((key) => {
    const text = readSetting(key)
    return typeof text === 'string' ? Buffer.from(text, 'base64') : null
  })
  if (!salt || !stored) return false
  return spellingsOf(password).some((spelling) => {
    const hash = hashPassword(spelling, salt)
    return hash.length === stored.length && timingSafeEqual(hash, stored)
  })
}

/**
 * Keyboards differ in whether an accent is a sign of its own. New passwords are stored without such
 * signs; an older one is stored as it was typed.
 */
function spellingsOf(password: string): IteratorObject<string> {
  return new Set([password.normalize('NFC'), password, password.normalize('NFD')]).values()
}

function hashPassword(password: string, salt: Buffer): Buffer {
  return scryptSync(password, salt, HASH_BYTES, { N: SCRYPT_COST, r: 8, p: 1 })
}
