/**
 * Wraps keys so that only this account on this computer can use them. The wrapping key lies in
 * the system's keystore or, on a Linux without one, in a file of the account. Wrapped bytes are a
 * mark that names the place, then a nonce, a tag and the text, sealed by AES-256-GCM.
 */

import { createCipheriv, createDecipheriv, hkdfSync, randomBytes } from 'node:crypto'
import {
  accessSync,
  closeSync,
  constants,
  fsyncSync,
  linkSync,
  mkdirSync,
  openSync,
  readFileSync,
  rmSync,
  writeSync,
} from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { Entry } from '@napi-rs/keyring'
import { AppError } from '../shared/errors.ts'

export interface Keystore {
  canEncrypt(): boolean
  wrap(text: string): Buffer
  unwrap(bytes: Buffer): string
}

export function openKeystore(env: NodeJS.ProcessEnv = process.env): Keystore {
  const places = [systemPlace(), ...(process.platform === 'linux' ? [filePlace(env)] : [])]
  let usable: KeyPlace | null | undefined
  const usablePlace = () => {
    usable ??= places.find((place) => place.isUsable()) ?? null
    return usable
  }
  return {
    canEncrypt: () => usablePlace() !== null,
    wrap(text) {
      const place = usablePlace()
      if (!place) throw new Error('This computer has no keystore.')
      return seal(text, place.mark, place.key() ?? place.createKey())
    },
    unwrap(bytes) {
      // Only the place that the mark names can have the key: another one never stands in for it.
      const mark = bytes.subarray(0, MARK_LENGTH).toString()
      const place = places.find((place) => place.mark === mark)
      if (!place) throw new Error('These bytes were not wrapped by a keystore of this computer.')
      const key = place.key()
      if (!key) throw new AppError(500, place.missing)
      return open(bytes, key)
    },
  }
}

interface KeyPlace {
  mark: string
  /** What to tell the person when the key has gone that wrapped something. */
  missing: string
  isUsable(): boolean
  /** Null when there is none. */
  key(): Buffer | null
  createKey(): Buffer
}

const KEY_LENGTH = 32
const SERVICE = 'Brindlewick'
const IF_COPIED =
  'If you copied the data folder from another computer or account, export your library there and import the file here.'
const KEYSTORE_CLOSED =
  "The key that opens your library is in this computer's keystore, which doesn't open. It may be locked: unlock it, then start Brindlewick again."

/** Tried with Linux' Secret Service alone. */
function systemPlace(): KeyPlace {
  // Without this, a computer that has no Secret Service gets a keyring of the kernel,
  // which forgets everything at the next restart.
  const options = { linux: { store: 'secret-service' } } as const
  const entry = (account: string) => new Entry(SERVICE, account, options)
  const account = 'account-key'
  return {
    mark: 'BWK1',
    missing: `The key that opens your library is not in this computer's keystore. ${IF_COPIED}`,
    isUsable() {
      try {
        const probe = entry(`probe-${process.pid}`)
        const secret = randomBytes(KEY_LENGTH)
        probe.setSecret(secret)
        const kept = Buffer.from(probe.getSecret() ?? []).equals(secret)
        return probe.deleteCredential() && kept
      } catch {
        return false // there is no keystore, or it refuses us
      }
    },
    key() {
      try {
        const secret = entry(account).getSecret()
        return secret && Buffer.from(secret)
      } catch (cause) {
        // Who isn't told so believes that the library is lost.
        throw Object.assign(new AppError(500, KEYSTORE_CLOSED), { cause })
      }
    },
    createKey() {
      const key = randomBytes(KEY_LENGTH)
      entry(account).setSecret(key)
      return key
    },
  }
}

/**
 * Lies outside the data folder and is bound to this computer, so a copied data folder stays
 * closed. It keeps out other accounts, but no program that runs as this one.
 */
function filePlace(env: NodeJS.ProcessEnv): KeyPlace {
  const folder = join(env.XDG_STATE_HOME || join(homedir(), '.local', 'state'), 'brindlewick')
  const path = join(folder, 'account-key')
  /** As this run has read or made it: should the file go meanwhile, it is written again. */
  let secret: Buffer | null = null
  const key = () => {
    const found = readIfThere(path)
    if (!found) return null
    if (found.length !== KEY_LENGTH) throw new Error(`The key file ${path} is damaged.`)
    secret = found
    return Buffer.from(hkdfSync('sha256', found, machineId(), SERVICE, KEY_LENGTH))
  }
  return {
    mark: 'BWF1',
    missing: `The key file ${path} is not on this computer. Put it back to open your library. ${IF_COPIED}`,
    isUsable() {
      try {
        // The file itself waits for the first key to wrap: until then one may be missed here.
        mkdirSync(folder, { recursive: true, mode: 0o700 })
        accessSync(folder, constants.W_OK)
      } catch (error) {
        console.error('[keystore] The key file could not be made:', error)
        return false
      }
      console.warn(
        '[keystore] This computer offers no keystore: a key file of the account takes its place.',
      )
      return true
    },
    key,
    createKey() {
      createSecretFile(path, secret ?? randomBytes(KEY_LENGTH))
      const made = key()
      if (!made) throw new Error(`The key file ${path} has gone.`)
      return made
    },
  }
}

/** Another copy may be making the same file: the first one stays. */
function createSecretFile(path: string, secret: Buffer) {
  if (readIfThere(path)) return
  const draft = `${path}.${process.pid}`
  const file = openSync(draft, 'wx', 0o600)
  try {
    writeSync(file, secret)
    fsyncSync(file)
    linkSync(draft, path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  } finally {
    closeSync(file)
    rmSync(draft)
  }
}

function machineId(): string {
  const id = readIfThere('/etc/machine-id') ?? readIfThere('/var/lib/dbus/machine-id')
  return id?.toString().trim() ?? ''
}

function readIfThere(path: string): Buffer | null {
  try {
    return readFileSync(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw error
  }
}

const MARK_LENGTH = 4
const NONCE_LENGTH = 12
const TAG_LENGTH = 16

function seal(text: string, mark: string, key: Buffer): Buffer {
  const nonce = randomBytes(NONCE_LENGTH)
  const cipher = createCipheriv('aes-256-gcm', key, nonce).setAAD(Buffer.from(mark))
  const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return Buffer.concat([Buffer.from(mark), nonce, cipher.getAuthTag(), sealed])
}

function open(bytes: Buffer, key: Buffer): string {
  const [nonceAt, tagAt, textAt] = [
    MARK_LENGTH,
    MARK_LENGTH + NONCE_LENGTH,
    MARK_LENGTH + NONCE_LENGTH + TAG_LENGTH,
  ]
  const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(nonceAt, tagAt), {
    authTagLength: TAG_LENGTH,
  })
  decipher.setAAD(bytes.subarray(0, MARK_LENGTH)).setAuthTag(bytes.subarray(tagAt, textAt))
  return Buffer.concat([decipher.update(bytes.subarray(textAt)), decipher.final()]).toString()
}
