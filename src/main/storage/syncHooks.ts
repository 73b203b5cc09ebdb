/**
 * What the store calls of sync. Sync installs these once, before the database opens;
 * as long as it hasn't, the library is one computer's own and nobody is told.
 */

import type { DatabaseSync } from 'node:sqlite'
import type { IdentityNeed } from '../../shared/items.ts'

type IdentitySetup = {
  /** Makes the person's keys and recovery kit, inside the caller's transaction. */
  create: (need: IdentityNeed, db: DatabaseSync) => void
  /**
   * Whether somebody is behind an identity that was recorded: not who only asked to join and wasn't let in. What the
   * library `askedAnew` was asked before says nothing.
   */
  hasPerson: (db: DatabaseSync, askedAnew?: string) => boolean
}

type SyncHooks = {
  identitySetup: IdentitySetup | null
  /** Hears of every write that passes the write rules, inside its transaction. */
  writeListener: ((libraryId: string) => void) | null
  /** Hears that this computer's name has changed. */
  deviceNameListener: (() => void) | null
  /** Why a reader can't change a library, for the person. */
  whyReadOnly: ((libraryId: string) => string) | null
}

export const syncHooks: SyncHooks = {
  identitySetup: null,
  writeListener: null,
  deviceNameListener: null,
  whyReadOnly: null,
}

export function setIdentitySetup(setup: IdentitySetup | null) {
  syncHooks.identitySetup = setup
}

export function setWriteListener(listener: SyncHooks['writeListener']) {
  syncHooks.writeListener = listener
}

export function setDeviceNameListener(listener: SyncHooks['deviceNameListener']) {
  syncHooks.deviceNameListener = listener
}

export function setWhyReadOnly(why: SyncHooks['whyReadOnly']) {
  syncHooks.whyReadOnly = why
}
