/**
 * The bytes of a backup: "BWBACKUP", the version, the length of a header in the clear, the header,
 * a nonce, and the contents encrypted under a key that is sealed to the person. The header's bytes
 * are bound to the contents. Files are written and read in pieces, whatever their size.
 */

import { createCipheriv, createDecipheriv } from 'node:crypto'
import type { FileHandle } from 'node:fs/promises'
import { isPlainObject } from '../../shared/isPlainObject.ts'
import type { Bytes } from '../bundles/json/parseJsonChunks.ts'
import { newSymmetricKey, openSealed, randomBytes, sealTo, wipe } from '../sync/format/crypto.ts'
import type { PersonKeys } from '../sync/format/ids.ts'
import { readJson } from '../sync/format/readJson.ts'
import { hChaCha20 } from './hChaCha20.ts'

const BACKUP_MAGIC = Buffer.from('BWBACKUP')
const VERSION = 1
const BACKUP_FORMAT = 'bw-backup/1'
/** Magic, version and the header's length. */
const FIXED_BYTES = 13
const MAX_HEADER_BYTES = 8192
const NONCE_BYTES = 24
const TAG_BYTES = 16
const KEY_BYTES = 32
const PIECE_BYTES = 1024 * 1024

export type BackupFileHeader = {
  format: typeof BACKUP_FORMAT
  personId: string
  deviceId: string
  createdAt: string
  /** The file's own key, which only the person can open. */
  sealedKey: string
}

/** The file's bytes are no backup. */
export class BackupFormatError extends Error {
  constructor() {
    super('Not a backup file.')
  }
}

/** Encrypts the contents piece by piece; gives the bytes of the file. */
export async function* sealBackup(
  contents: Bytes,
  seal: Pick<BackupFileHeader, 'personId' | 'deviceId' | 'createdAt'>,
  encryptionPublicKey: Uint8Array,
): Bytes {
  const key = newSymmetricKey()
  try {
    const { personId, deviceId, createdAt } = seal
    const sealedKey = sealTo(key, encryptionPublicKey)
    const fields = { format: BACKUP_FORMAT, personId, deviceId, createdAt, sealedKey }
    const header = Buffer.from(JSON.stringify(fields))
    const start = Buffer.alloc(FIXED_BYTES)
    BACKUP_MAGIC.copy(start)
    start.writeUInt8(VERSION, BACKUP_MAGIC.length)
    start.writeUInt32BE(header.length, BACKUP_MAGIC.length + 1)
    const nonce = randomBytes(NONCE_BYTES)
    yield Buffer.concat([start, header, nonce])

    const cipher = withKey(key, nonce, (innerKey, innerNonce) =>
      createCipheriv('chacha20-poly1305', innerKey, innerNonce, { authTagLength: TAG_BYTES }),
    )
    cipher.setAAD(header, { plaintextLength: 0 })
    for await (const piece of contents) yield cipher.update(piece)
    cipher.final()
    yield cipher.getAuthTag()
  } finally {
    wipe(key)
  }
}

type Head = { header: BackupFileHeader; bytes: Buffer; nonce: Buffer; contentsAt: number }

export async function readHeader(file: FileHandle): Promise<BackupFileHeader> {
  return (await readHead(file)).header
}

/** The file couldn't be read, say since its drive has gone: that is no damage. */
export class BackupUnreachableError extends Error {
  constructor(cause: unknown) {
    super('The backup can’t be read now.', { cause })
  }
}

/**
 * Null when these keys don't open the file, or when it was changed: its seal is checked before
 * anything of it is used. Each call of what it gives reads the contents anew, and fails at their
 * end if the file was changed since.
 */
export async function openBackup(
  file: FileHandle,
  keys: PersonKeys,
): Promise<{ contents: () => Bytes; close: () => void } | null> {
  const head = await readHead(file)
  const key = openSealed(head.header.sealedKey, keys)
  if (key?.length !== KEY_BYTES) {
    wipe(key)
    return null
  }
  const contents = () => decrypt(file, head, key)
  const close = () => wipe(key)
  try {
    for await (const _piece of contents()) {
      // Only the seal at the end matters.
    }
    return { contents, close }
  } catch (error) {
    close()
    if (error instanceof BackupUnreachableError) throw error
    return null
  }
}

async function* decrypt(
  file: FileHandle,
  { bytes, nonce, contentsAt }: Head,
  key: Uint8Array,
): Bytes {
  const decipher = withKey(key, nonce, (innerKey, innerNonce) =>
    createDecipheriv('chacha20-poly1305', innerKey, innerNonce, { authTagLength: TAG_BYTES }),
  )
  decipher.setAAD(bytes, { plaintextLength: 0 })
  const end = (await file.stat()).size - TAG_BYTES
  decipher.setAuthTag(await readAt(file, end, TAG_BYTES))
  for (let at = contentsAt; at < end; at += PIECE_BYTES) {
    yield decipher.update(await readAt(file, at, Math.min(PIECE_BYTES, end - at)))
  }
  decipher.final()
}

async function readHead(file: FileHandle): Promise<Head> {
  const start = await readAt(file, 0, FIXED_BYTES)
  const length = start.readUInt32BE(BACKUP_MAGIC.length + 1)
  const isBackup =
    start.subarray(0, BACKUP_MAGIC.length).equals(BACKUP_MAGIC) &&
    start.readUInt8(BACKUP_MAGIC.length) === VERSION &&
    length >= 2 &&
    length <= MAX_HEADER_BYTES
  if (!isBackup) throw new BackupFormatError()
  const bytes = await readAt(file, FIXED_BYTES, length)
  const nonce = await readAt(file, FIXED_BYTES + length, NONCE_BYTES)
  return {
    header: parseHeader(bytes),
    bytes,
    nonce,
    contentsAt: FIXED_BYTES + length + NONCE_BYTES,
  }
}

function parseHeader(bytes: Uint8Array): BackupFileHeader {
  let header: unknown
  try {
    header = readJson(bytes)
  } catch {
    throw new BackupFormatError()
  }
  if (!isPlainObject(header) || header.format !== BACKUP_FORMAT) throw new BackupFormatError()
  const { personId, deviceId, createdAt, sealedKey } = header
  const members = [personId, deviceId, createdAt, sealedKey]
  if (members.some((member) => typeof member !== 'string')) throw new BackupFormatError()
  return header as BackupFileHeader
}

async function readAt(file: FileHandle, at: number, length: number): Promise<Buffer> {
  if (at < 0) throw new BackupFormatError()
  const bytes = Buffer.alloc(length)
  let filled = 0
  while (filled < length) {
    const read = file.read(bytes, filled, length - filled, at + filled)
    const { bytesRead } = await read.catch((cause) => {
      throw new BackupUnreachableError(cause)
    })
    if (bytesRead === 0) throw new BackupFormatError()
    filled += bytesRead
  }
  return bytes
}

/** XChaCha20 is ChaCha20 under a key made of the first part of the nonce. */
function withKey<Result>(
  key: Uint8Array,
  nonce: Uint8Array,
  make: (key: Uint8Array, nonce: Uint8Array) => Result,
): Result {
  const innerKey = hChaCha20(key, nonce)
  try {
    return make(innerKey, Buffer.concat([Buffer.alloc(4), nonce.subarray(16)]))
  } finally {
    wipe(innerKey)
  }
}
