/**
 * The person's texts and attachment files are stored encrypted (AES-256-GCM) under one
 * content key. The key lies beside the database, wrapped by the system's keystore, so a
 * copied data folder opens for nobody else.
 *
 * A stored text is "enc:v1:" and the Base64 of nonce, ciphertext and tag; a file holds the
 * same three as bytes. Texts without the prefix are older than the encryption and read as they are.
 */

import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { appendFileSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Keystore } from '../../platform/keystore.ts'
import { isPackaged } from '../../platform/packaged.ts'
import { AppError } from '../../shared/errors.ts'
import { dataFolder } from '../dataFolder.ts'
import { publishExclusively } from './durableFiles.ts'
import { dbFilePath, legacyDbFilePath, readDatabaseFile } from './files.ts'
import { assertDatabaseNotLost } from './lostDatabase.ts'

const PREFIX = 'enc:v1:'
const CIPHER = 'aes-256-gcm'
const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16

/** The settings row that says: this database's texts are encrypted. */
export const ENCRYPTED_MARK = 'internal:contentEncryptionMigrated'

class ContentKeyError extends AppError {
  constructor(message: string, cause?: unknown) {
    super(500, message)
    this.cause = cause
  }
}

let contentKey: Buffer | null = null
let generation = 0

/** Loads the content key, or makes one on the first start. Comes before the database opens. */
export function initContentKey(keystore: Keystore) {
  if (contentKey) return
  const canEncrypt = keystore.canEncrypt()
  if (process.env.BRINDLEWICK_DEBUG_ENCRYPTION) writeDebugLine(canEncrypt)
  if (!canEncrypt) throw keystoreUnavailable()

  const path = join(dataFolder(), 'content-key.enc')
  contentKey = existsSync(path) ? loadKey(path, keystore) : createKey(path, keystore)
  generation += 1
}

/** Ends the use of this data folder's content. */
export function forgetContentKey() {
  contentKey = null
}

/** For the threads of this process that read the library. */
export function shareContentKey(): Uint8Array {
  return Uint8Array.from(getKey())
}

export function takeContentKey(key: Uint8Array) {
  contentKey = Buffer.from(key)
  generation += 1
}

/** Rises with every key: what was worked out from texts under another one is stale. */
export function contentKeyGeneration(): number {
  return generation
}

export function isEncrypted(value: unknown): value is string {
  return typeof value === 'string' && value.startsWith(PREFIX)
}

export function encryptString(text: string): string {
  return PREFIX + encryptBuffer(Buffer.from(text, 'utf8')).toString('base64')
}

/** Fails for a value that was altered; gives one without the prefix back unchanged. */
export function decryptString(stored: string): string {
  if (!isEncrypted(stored)) return stored
  return decryptBuffer(Buffer.from(stored.slice(PREFIX.length), 'base64')).toString('utf8')
}

/**
 * Stands for a text or file that was altered or cut. One of them must not take the rest of its
 * row with it, or the list that the row stands in.
 */
export const UNREADABLE: unique symbol = Symbol('unreadable')
export type Unreadable = typeof UNREADABLE

/** What `decryptString` gives, for readers that can go on without the text. */
export function readText(stored: string): string | Unreadable {
  return readOr(() => decryptString(stored))
}

export function readNullable(stored: string | null): string | Unreadable | null {
  return stored === null ? null : readText(stored)
}

export function readBuffer(bytes: Uint8Array): Buffer | Unreadable {
  return readOr(() => decryptBuffer(bytes))
}

function readOr<Plain>(decrypt: () => Plain): Plain | Unreadable {
  try {
    return decrypt()
  } catch (error) {
    // Without a key nothing can be read, and no text is to blame.
    if (!contentKey) throw error
    return UNREADABLE
  }
}

export function encryptNullable(text: string | null): string | null {
  return text === null ? null : encryptString(text)
}

export function encryptBuffer(bytes: Uint8Array): Buffer {
  const nonce = nextNonce()
  const cipher = createCipheriv(CIPHER, getKey(), nonce, { authTagLength: TAG_BYTES })
  return Buffer.concat([nonce, cipher.update(bytes), cipher.final(), cipher.getAuthTag()])
}

export function decryptBuffer(bytes: Uint8Array): Buffer {
  const nonce = bytes.subarray(0, NONCE_BYTES)
  const decipher = createDecipheriv(CIPHER, getKey(), nonce, { authTagLength: TAG_BYTES })
  decipher.setAuthTag(bytes.subarray(-TAG_BYTES))
  const plain = decipher.update(bytes.subarray(NONCE_BYTES, -TAG_BYTES))
  // Holds no bytes in this cipher, but is where a value that was altered fails.
  decipher.final()
  return plain
}

const NONCES_AT_ONCE = 256
let nonces = Buffer.alloc(0)

/** To ask the system for each one takes as long as to encrypt a short text. */
function nextNonce(): Buffer {
  if (nonces.length === 0) nonces = randomBytes(NONCES_AT_ONCE * NONCE_BYTES)
  const nonce = nonces.subarray(0, NONCE_BYTES)
  nonces = nonces.subarray(NONCE_BYTES)
  return nonce
}

function getKey(): Buffer {
  if (!contentKey) throw new Error('Content key not initialized. Call initContentKey() first.')
  return contentKey
}

function loadKey(path: string, keystore: Keystore): Buffer {
  let text: string
  try {
    text = keystore.unwrap(readFileSync(path))
  } catch (cause) {
    // The keystore knows which key it misses.
    if (cause instanceof AppError) {
      throw new ContentKeyError(
        `${cause.message} To begin a new library here, or to restore a backup, first move the folder ${dataFolder()} to another place, then start Brindlewick again.`,
        cause,
      )
    }
    throw new ContentKeyError(
      `Brindlewick's content key at ${path} cannot be unwrapped on this machine or user account. This usually means the userData folder was copied from a different computer or user account — the encryption key is tied to the original account and can't be transferred by copying files. Your data isn't lost, but it can't be read here. Restore it instead from an exported file (Settings → Backup & data → Export on the original install, then Import… here).`,
      cause,
    )
  }
  const key = Buffer.from(text, 'base64')
  if (key.length !== KEY_BYTES) {
    throw new ContentKeyError(`Content key at ${path} is corrupt (wrong length).`)
  }
  return key
}

function createKey(path: string, keystore: Keystore): Buffer {
  assertDatabaseNotLost()
  if ([dbFilePath(), legacyDbFilePath()].some(holdsEncryptedTexts)) {
    throw new ContentKeyError(
      `Brindlewick's content key is missing at ${path}. Put the file back to open your library.`,
    )
  }
  const key = randomBytes(KEY_BYTES)
  const wrapped = wrapKey(key.toString('base64'), keystore)
  // A key file is whole from its first moment: half of one would block every later start.
  const draft = `${path}.tmp`
  try {
    writeFileSync(draft, wrapped, { mode: 0o600, flush: true })
    const found = readFileSync(draft)
    if (!found.equals(wrapped)) {
      throw new ContentKeyError(
        `Content key write/read mismatch at ${path}: wrote ${wrapped.length} bytes, read back ${found.length}. This usually means the OS is redirecting the write to a shadow location (UWP/MSIX sandbox virtualization, antivirus). Confirm pinRealUserDataPath ran before initContentKey.`,
      )
    }
    publishExclusively(draft, path)
  } finally {
    rmSync(draft, { force: true })
  }
  return key
}

/** Some keystores say that they can encrypt and then can't give back what they were given. */
function wrapKey(text: string, keystore: Keystore): Buffer {
  try {
    const wrapped = keystore.wrap(text)
    if (keystore.unwrap(wrapped) === text) return wrapped
  } catch (cause) {
    throw keystoreUnavailable(cause)
  }
  throw keystoreUnavailable()
}

function keystoreUnavailable(cause?: unknown) {
  return new ContentKeyError(
    "Content encryption unavailable: Brindlewick's keystore cannot access an OS keystore. Refusing to fall back to unencrypted storage.",
    cause,
  )
}

function holdsEncryptedTexts(databasePath: string): boolean {
  if (!existsSync(databasePath)) return false
  return readDatabaseFile(databasePath, (db) => {
    const hasSettings = db.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'settings'").get()
    if (!hasSettings) return false
    // The second key is how the oldest databases call the first.
    const mark = db.prepare('SELECT 1 FROM settings WHERE key IN (?, ?)')
    return mark.get(ENCRYPTED_MARK, 'contentEncryptionMigrated') !== undefined
  })
}

function writeDebugLine(canEncrypt: boolean) {
  const folder = dataFolder()
  const line = `[${new Date().toISOString()}] isPackaged=${isPackaged()} userData=${folder} isEncryptionAvailable=${canEncrypt}\n`
  try {
    appendFileSync(join(folder, 'encryption-debug.log'), line)
  } catch {
    // The line only helps to find a fault; it must not become one.
  }
}
