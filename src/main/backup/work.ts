// One backup or one restore at a time, and whether changes wait for a backup.

import { BackupError } from './backupError.ts'
import { readBackupConfig, writeBackupConfig } from './config.ts'

let working: 'backup' | 'restore' | null = null
/** Null until it is first asked for. */
let changesWait: boolean | null = null

export function isBackupRunning(): boolean {
  return working === 'backup'
}

export function isRestoreRunning(): boolean {
  return working === 'restore'
}

/** Refuses while another one runs, from before its first wait to its end. */
export async function workAlone<Result>(
  kind: 'backup' | 'restore',
  work: () => Promise<Result>,
): Promise<Result> {
  if (working) throw new BackupError(working === 'backup' ? 'backupRunning' : 'restoreRunning')
  working = kind
  try {
    return await work()
  } finally {
    working = null
  }
}

export function hasBackupChanges(): boolean {
  changesWait ??= readBackupConfig().dirty
  return changesWait
}

/** Stored once for a run of changes, not for each. */
export function noteBackupChange() {
  if (hasBackupChanges()) return
  changesWait = true
  writeBackupConfig({ dirty: true })
}

/**
 * From here on, changes belong to the next backup. They stay stored as waiting until this one is
 * written: the program may end before.
 */
export function takeBackupChanges() {
  changesWait = false
}

/** After a backup: gives what is to be stored. */
export function settleBackupChanges(isWritten: boolean): { dirty: boolean } {
  changesWait = !isWritten || changesWait === true
  return { dirty: changesWait }
}

/** For another data folder. */
export function forgetBackupChanges() {
  changesWait = null
}
