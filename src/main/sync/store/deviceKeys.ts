/**
 * This computer's own keys, one set for every library it syncs. While one counts on them, they are never replaced
 * silently: where their file has gone, or can't be read, it has to join its libraries again.
 */

import { existsSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { AppError } from '../../../shared/errors.ts'
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'
import { dataFolder } from '../../dataFolder.ts'
import { getDb } from '../../storage/database.ts'
import { thisDeviceId } from '../../storage/device.ts'
import { getLibrary } from '../../storage/libraries.ts'
import { type DeviceKeys, deviceIdOf } from '../format/ids.ts'
import { decodeKeys, encodeKeys, newKeyPairs, wipeKeys } from '../format/keys.ts'
import { readJson } from '../format/readJson.ts'
import { syncHost } from '../host.ts'
import { deviceIsActive, findDevice } from '../members/record.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'
import { bindDeviceId } from './deviceId.ts'
import { writeAndCompare } from './keyFiles.ts'
import { loadChain } from './records.ts'
import { getSyncRow, listSyncRows } from './syncRow.ts'

/** The keys in use, and the file they were read from. */
let loaded: { path: string; keys: DeviceKeys } | null = null

/** Null while this computer has never needed any. */
export function loadDeviceKeys(): DeviceKeys | null {
  const path = keyPath()
  if (loaded?.path === path) return loaded.keys
  if (!existsSync(path)) return null
  const keys = readKeys(readFileSync(path), path)
  loaded = { path, keys }
  return keys
}

function loadOrCreateDeviceKeys(): DeviceKeys {
  const known = loadDeviceKeys()
  if (known) return known

  const path = keyPath()
  const stored = writeAndCompare(path, wrapNewKeys(), `Device key write/read mismatch at ${path}.`)
  const keys = readKeys(stored, path)
  loaded = { path, keys }
  return keys
}

/** Null also for keys that can't be read: whoever only asks for the id has to go on. */
export function heldDeviceId(): string | null {
  try {
    return loadDeviceKeys()?.deviceId ?? null
  } catch (error) {
    if (error instanceof AppError) return null
    throw error
  }
}

/** The keys, with this computer's rows and stamps carrying their id. Refused while libraries count on lost ones. */
export function ensureDeviceKeys(db: DatabaseSync): DeviceKeys {
  if (heldDeviceId() === null && lostDeviceId()) {
    throw new SyncError(409, SYNC_MESSAGES.keysLostElsewhere, 'KEYS_LOST')
  }
  return replaceLostDeviceKeys(db)
}

/** Keys that can't be read are put aside: no library counts on them, or this computer joins them all again. */
export function replaceLostDeviceKeys(db: DatabaseSync): DeviceKeys {
  const path = keyPath()
  if (heldDeviceId() === null && existsSync(path)) renameSync(path, `${path}.unreadable`)
  const device = loadOrCreateDeviceKeys()
  bindDeviceId(db, device)
  return device
}

/** Whose maker of something this computer is: it has an id also where its keys are lost. */
export function ensureDeviceId(db: DatabaseSync): string {
  return lostDeviceId() ? thisDeviceId(db) : ensureDeviceKeys(db).deviceId
}

/** What this computer is in its libraries by keys that it no longer has; null where all is well. */
export function lostDeviceId(): string | null {
  for (const row of listSyncRows()) {
    const lost = lostDeviceIdIn(row.library_id)
    if (lost) return lost
  }
  return null
}

export function lostDeviceIdIn(libraryId: string): string | null {
  const row = getSyncRow(libraryId)
  if (!row || (getLibrary(libraryId)?.location ?? null) === null) return null
  const head = loadChain(libraryId).at(-1)
  const isIn = (deviceId: string) => {
    const listed = head && findDevice(head, deviceId)
    return listed ? deviceIsActive(listed.member, listed.device) : false
  }
  const held = heldDeviceId()
  if (held && isIn(held)) return null
  const known = thisDeviceId(getDb())
  if (!held && (isIn(known) || row.pending_request)) return known
  // An earlier version made new keys all the same.
  const writer = lastWriter(libraryId)
  return writer !== held && writer && isIn(writer) ? writer : null
}

/** What this computer was when it last wrote there, by the header of its last page. */
export function lastWriter(libraryId: string): string | null {
  const row = getDb()
    .prepare('SELECT bytes FROM sync_own_pages WHERE library_id = ? ORDER BY page DESC LIMIT 1')
    .get(libraryId)
  const bytes = row?.bytes as Uint8Array | undefined
  const header = bytes && readJson(bytes.subarray(0, bytes.indexOf('\n'.charCodeAt(0))))
  return isPlainObject(header) && typeof header.deviceId === 'string' ? header.deviceId : null
}

/** Only for a computer that has to become another one. The next need makes new keys. */
export function discardDeviceKeys() {
  loaded = null
  rmSync(keyPath(), { force: true })
}

function wrapNewKeys(): Buffer {
  const made = newKeyPairs()
  try {
    return syncHost().keystore.wrap(JSON.stringify(encodeKeys(made)))
  } finally {
    wipeKeys(made)
  }
}

function keyPath(): string {
  return join(dataFolder(), 'device-keys.enc')
}

function readKeys(wrapped: Buffer, path: string): DeviceKeys {
  const keys = decodeKeys(parseJson(unwrap(wrapped)))
  if (!keys) throw new AppError(500, `The device keys at ${path} are damaged.`)
  return { deviceId: deviceIdOf(keys.signPublicKey), ...keys }
}

function unwrap(wrapped: Buffer): string {
  try {
    return syncHost().keystore.unwrap(wrapped)
  } catch {
    throw new AppError(
      500,
      "Brindlewick's device keys can't be unwrapped on this machine or user account. The data folder was probably copied from another computer; this computer has to join its libraries again.",
    )
  }
}
