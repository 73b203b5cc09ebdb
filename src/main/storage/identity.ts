/** Who uses this computer: the profile, and whether the person has keys here. */

import { userInfo } from 'node:os'
import type { DatabaseSync } from 'node:sqlite'
import { cutText } from '../../shared/cutText.ts'
import type { IdentityNeed, IdentityStatus, Profile } from '../../shared/items.ts'
import { getDb } from './database.ts'
import { readDevice } from './device.ts'
import { syncHooks } from './syncHooks.ts'
import { onCommit, withTransaction } from './transactions.ts'

const MAX_DISPLAY_NAME_LENGTH = 80

export function getProfile(): Profile {
  const device = readDevice(getDb())
  const displayName = device.display_name ?? osUserName()
  return {
    deviceId: device.device_id,
    displayName,
    isDefault: device.display_name === null,
    deviceName: device.device_name ?? `${displayName}’s computer`,
    deviceNameIsDefault: device.device_name === null,
  }
}

/** An empty name goes back to the default. */
export function updateProfile(patch: { displayName?: string; deviceName?: string }): Profile {
  const db = getDb()
  withTransaction(db, () => {
    const device = readDevice(db)
    const displayName = storedName(patch.displayName, device.display_name)
    const deviceName = storedName(patch.deviceName, device.device_name)
    db.prepare('UPDATE this_device SET display_name = ?, device_name = ? WHERE singleton = 1').run(
      displayName,
      deviceName,
    )
    if (deviceName !== device.device_name) onCommit(() => syncHooks.deviceNameListener?.())
  })
  return getProfile()
}

export function getIdentityStatus(): IdentityStatus {
  const row = getDb()
    .prepare('SELECT created_at, first_need, kit_confirmed_at FROM identity_state')
    .get()
  return {
    exists: row !== undefined,
    createdAt: (row?.created_at as string) ?? null,
    firstNeed: (row?.first_need as IdentityNeed) ?? null,
    needsKitConfirmation: row?.kit_confirmed_at === null,
  }
}

/**
 * Makes the person's keys when something first needs them. Where sync isn't installed
 * nobody can make any: none are recorded then, so the next need still gets them. `askedAnew`: a library of which the
 * person says now that they have no keys for it elsewhere.
 */
export function ensureIdentity(need: IdentityNeed, db: DatabaseSync = getDb(), askedAnew?: string) {
  const setup = syncHooks.identitySetup
  if (!setup || (hasIdentity(db) && setup.hasPerson(db, askedAnew))) return
  setup.create(need, db)
  recordIdentity(db, need, null)
}

/** For keys that came from elsewhere with their kit: from another computer or a backup. */
export function markIdentityKnown(need: IdentityNeed) {
  const db = getDb()
  if (!hasIdentity(db)) recordIdentity(db, need, new Date().toISOString())
}

export function confirmRecoveryKit(): IdentityStatus {
  getDb()
    .prepare('UPDATE identity_state SET kit_confirmed_at = ? WHERE kit_confirmed_at IS NULL')
    .run(new Date().toISOString())
  return getIdentityStatus()
}

/** The person has new keys: until the kit for them is saved, they are reminded. */
export function expectNewKit() {
  getDb().prepare('UPDATE identity_state SET kit_confirmed_at = NULL').run()
}

function osUserName(): string {
  try {
    return userInfo().username.trim() || 'Me'
  } catch {
    // The account may have no entry in the system's list of users.
    return 'Me'
  }
}

function storedName(given: string | undefined, current: string | null): string | null {
  if (given === undefined) return current
  return cutText(given.trim(), MAX_DISPLAY_NAME_LENGTH) || null
}

function hasIdentity(db: DatabaseSync): boolean {
  return db.prepare('SELECT 1 FROM identity_state').get() !== undefined
}

function recordIdentity(db: DatabaseSync, need: IdentityNeed, kitConfirmedAt: string | null) {
  db.prepare(`
    INSERT OR REPLACE INTO identity_state (singleton, created_at, first_need, kit_confirmed_at)
    VALUES (1, ?, ?, ?)`).run(new Date().toISOString(), need, kitConfirmedAt)
}
