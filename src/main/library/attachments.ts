/**
 * The files of expected outputs, encrypted, in the attachments folder. A file is there as long as
 * its row: a write that is undone removes it, a delete does so only once committed. Its row keeps
 * its name, so files of older versions, plain and without ".enc", still open.
 *
 * The bytes wait under another name until a transaction keeps them. They then get a name that is
 * free, so the file of the row that they replace stays whole until the commit.
 */

import { randomUUID } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { cutText } from '../../shared/cutText.ts'
import { IN_JSON_IDS } from '../storage/conditions.ts'
import { getDb } from '../storage/database.ts'
import { publishExclusively } from '../storage/durableFiles.ts'
import { encryptBuffer, readBuffer, type Unreadable } from '../storage/encryption.ts'
import { attachmentsDir } from '../storage/files.ts'
import { onCommit, onRollback } from '../storage/transactions.ts'

const ENCRYPTED = '.enc'
const WAITING = `${ENCRYPTED}.tmp`
/** Common file systems allow 255 bytes. */
const MAX_NAME_BYTES = 251
/** Ids from other computers may be longer than the ones made here. */
const MAX_ID_BYTES = 100

/** A file that no row names yet; `size` is that of its plain bytes. */
export type WaitingFile = { path: string; size: number }

/** Writes the bytes for a later transaction. What none has kept, its maker drops. */
export function holdAttachment(bytes: Uint8Array): WaitingFile {
  const path = join(attachmentsDir(), `${randomUUID()}${WAITING}`)
  try {
    writeFileSync(path, encryptBuffer(bytes), { flush: true })
  } catch (error) {
    rmSync(path, { force: true })
    throw error
  }
  return { path, size: bytes.length }
}

/**
 * Gives a waiting file its name, for the row that the open transaction writes. If that is undone, the
 * file waits again: the write may be tried anew.
 */
export function keepAttachment(file: WaitingFile, outputId: string, filename: string): string {
  const name = freeName(outputId, filename)
  const path = join(attachmentsDir(), name)
  onRollback(() => renameSync(path, file.path))
  publishExclusively(file.path, path)
  return name
}

export function dropAttachment(file: WaitingFile) {
  rmSync(file.path, { force: true })
}

/** Writes a file for the transaction that is open, and gives its name. */
export function writeAttachment(bytes: Uint8Array, outputId: string, filename: string): string {
  const file = holdAttachment(bytes)
  try {
    const name = keepAttachment(file, outputId, filename)
    onRollback(() => dropAttachment(file))
    return name
  } catch (error) {
    dropAttachment(file)
    throw error
  }
}

/** For every start: a program that was killed leaves the files that it was writing. */
export function removeWaitingAttachments() {
  const folder = attachmentsDir()
  for (const name of readdirSync(folder)) {
    if (name.endsWith(WAITING)) rmSync(join(folder, name), { force: true })
  }
}

export function hasAttachment(name: string): boolean {
  return existsSync(join(attachmentsDir(), name))
}

/** Null when the file is missing. */
export function readAttachment(name: string): Buffer | Unreadable | null {
  const path = join(attachmentsDir(), name)
  if (!existsSync(path)) return null
  const bytes = readFileSync(path)
  return name.endsWith(ENCRYPTED) ? readBuffer(bytes) : bytes
}

/** For rows that the open transaction removes or changes. A file that a row still names stays. */
export function deleteAttachmentsOnCommit(names: readonly string[]) {
  if (names.length === 0) return
  onCommit(() => {
    const rows = getDb()
      .prepare(`SELECT attachment_path FROM expected_outputs WHERE attachment_path ${IN_JSON_IDS}`)
      .all(JSON.stringify(names))
    const named = new Set(rows.map((row) => row.attachment_path))
    names.filter((name) => !named.has(name)).forEach(deleteAttachmentFile)
  })
}

function deleteAttachmentFile(name: string) {
  try {
    rmSync(join(attachmentsDir(), name))
  } catch {
    // Its row is gone, so nothing finds the file any more.
  }
}

function freeName(outputId: string, filename: string): string {
  for (let number = 1; ; number++) {
    const name = attachmentName(outputId, filename, number)
    if (!existsSync(join(attachmentsDir(), name))) return name
  }
}

/** The stored name of an expected output's file, from the name that the person gave it. */
export function attachmentName(outputId: string, filename: string, number = 1): string {
  const id = cutToBytes(sanitizeFilename(outputId), MAX_ID_BYTES)
  const start = number === 1 ? `${id}-` : `${id}-${number}-`
  const room = MAX_NAME_BYTES - Buffer.byteLength(start + ENCRYPTED)
  return start + cutToBytes(sanitizeFilename(filename), room) + ENCRYPTED
}

function sanitizeFilename(filename: string): string {
  return filename.replace(/[/\\?%*:|"<>\p{Cc}]/gu, '_').trim() || 'attachment'
}

function cutToBytes(text: string, bytes: number): string {
  const { read } = new TextEncoder().encodeInto(text, new Uint8Array(bytes))
  return cutText(text, read)
}
