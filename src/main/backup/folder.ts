// The folder that the person chose. It may lie in a cloud or on a drive that has gone, so nothing
// here blocks the program.

import { open, rm, stat, unlink } from 'node:fs/promises'
import { join } from 'node:path'
import type { Bytes } from '../bundles/json/parseJsonChunks.ts'
import { giveFreeName, makeOwnFolder } from '../ownFolders.ts'
import { assertOutsideLibraries } from '../sync/folder/otherLibraries.ts'
import { Turns } from '../sync/folder/turns.ts'
import { BACKUP_MESSAGES, BackupError } from './backupError.ts'
import { backupFileName, temporaryName } from './fileNames.ts'

const MOST_COPIES = 999
/** No space on the drive, or none left for this account. */
const FULL = new Set(['ENOSPC', 'EDQUOT'])

/** To flush a large backup to a slow drive may take minutes. */
const HANGS_AFTER_MS = 30 * 60 * 1000
const drives = new Map<string, Turns>()

/** A call that never comes back fails in the end, and the next ones at once. */
export function onDrive<Result>(folder: string, call: () => Promise<Result>): Promise<Result> {
  return drives.getOrInsertComputed(folder, () => new Turns(HANGS_AFTER_MS)).take(call)
}

/** True when the folder had to be made. */
export async function makeOrReuseBackupFolder(path: string): Promise<boolean> {
  const isThere = await stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  )
  if (isThere) return false
  await assertOutsideLibraries(path)
  await makeOwnFolder(path)
  return true
}

export async function assertWritableFolder(path: string) {
  try {
    const probe = join(path, temporaryName())
    await onDrive(path, async () => {
      await (await open(probe, 'wx')).close()
      await unlink(probe)
    })
  } catch {
    throw new BackupError('couldntWrite')
  }
}

/** The folder can't take the file; anything else that fails is no fault of the folder. */
export class FolderWriteError extends Error {
  /** What the person reads. */
  get reason(): string {
    const { cause } = this
    const isFull = cause instanceof Error && 'code' in cause && FULL.has(String(cause.code))
    return isFull ? BACKUP_MESSAGES.folderFull : BACKUP_MESSAGES.couldntWrite
  }
}

/** Writes a file under a hidden name and gives it its own once it is whole; returns that name. */
export async function writeBackupFile(
  folder: string,
  bytes: Bytes,
  { deviceName, startedAt }: { deviceName: string; startedAt: Date },
): Promise<string> {
  const draft = join(folder, temporaryName())
  const inFolder = <Result>(step: () => Promise<Result>) => onDrive(folder, step).catch(refuse)
  const file = await inFolder(() => open(draft, 'wx'))
  try {
    try {
      for await (const piece of bytes) await inFolder(() => file.appendFile(piece))
      await inFolder(() => file.sync())
    } finally {
      await inFolder(() => file.close())
    }
    for (let copy = 1; copy <= MOST_COPIES; copy++) {
      const name = backupFileName(deviceName, startedAt, copy)
      if (await inFolder(() => giveFreeName(draft, join(folder, name)))) return name
    }
    throw new FolderWriteError('Every name is taken.')
  } finally {
    await onDrive(folder, () => rm(draft, { force: true })).catch(() => {})
  }
}

function refuse(cause: unknown): never {
  throw new FolderWriteError('The folder takes no file.', { cause })
}
