/**
 * This computer's own keys, one set for every library it syncs. They are never replaced silently:
 * a data folder copied to another computer can't open them, and has to join its libraries again.
 */

import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { AppError } from '../../../shared/errors.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'
import { dataFolder } from '../../dataFolder.ts'
import { type DeviceKeys, deviceIdOf } from '../format/ids.ts'
import { decodeKeys, encodeKeys, newKeyPairs, wipeKeys } from '../format/keys.ts'
import { syncHost } from '../host.ts'
import { bindDeviceId } from './deviceId.ts'
import { writeAndCompare } from './keyFiles.ts'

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

/** The keys, with this computer's rows and stamps carrying their id. */
export function ensureDeviceKeys(db: DatabaseSync): DeviceKeys {
  const device = loadOrCreateDeviceKeys()
  bindDeviceId(db, device)
  return device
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
