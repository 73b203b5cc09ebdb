/**
 * The files of expected outputs, encrypted, in the attachments folder. A file is there as
 * long as its row: a write that is undone removes it, a delete does so only once committed.
 * Its row keeps its name, so files of older versions, plain and without ".enc", still open.
 */

import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { cutText } from '../../shared/cutText.ts'
import { writeWholeFile } from '../storage/durableFiles.ts'
import { decryptBuffer, encryptBuffer } from '../storage/encryption.ts'
import { attachmentsDir } from '../storage/files.ts'
import { onRollback } from '../storage/transactions.ts'

const ENCRYPTED = '.enc'
/** Common file systems allow 255 bytes; four are for the ending of a file that is being written. */
const MAX_NAME_BYTES = 251

/** The stored name of an expected output's file, from the name that the person gave it. */
export function attachmentName(outputId: string, filename: string): string {
  const room = MAX_NAME_BYTES - Buffer.byteLength(`${outputId}-${ENCRYPTED}`)
  return `${outputId}-${cutToBytes(sanitizeFilename(filename), room)}${ENCRYPTED}`
}

/** Writes a file for the transaction that is open. */
export function writeAttachment(name: string, bytes: Uint8Array) {
  onRollback(() => deleteAttachmentFile(name))
  writeWholeFile(join(attachmentsDir(), name), encryptBuffer(bytes))
}

/** Null when the file is missing. */
export function readAttachment(name: string): Buffer | null {
  const path = join(attachmentsDir(), name)
  if (!existsSync(path)) return null
  const bytes = readFileSync(path)
  return name.endsWith(ENCRYPTED) ? decryptBuffer(bytes) : bytes
}

export function deleteAttachmentFile(name: string) {
  try {
    rmSync(join(attachmentsDir(), name))
  } catch {
    // Its row is gone, so nothing finds the file any more.
  }
}

export function sanitizeFilename(filename: string): string {
  return filename.replace(/[/\\?%*:|"<>\p{Cc}]/gu, '_').trim() || 'attachment'
}

function cutToBytes(text: string, bytes: number): string {
  const { read } = new TextEncoder().encodeInto(text, new Uint8Array(bytes))
  return cutText(text, read)
}
