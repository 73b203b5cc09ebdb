import { type BackupFrequency, type BackupStatus, MAX_BACKUP_KEEP } from '../../shared/backups.ts'
import { removeOwnFolderIfEmpty } from '../ownFolders.ts'
import { getDb } from '../storage/database.ts'
import { ensureIdentity } from '../storage/identity.ts'
import { withTransaction } from '../storage/transactions.ts'
import { ensureDeviceId } from '../sync/store/deviceKeys.ts'
import { BackupError } from './backupError.ts'
import { type BackupConfig, readBackupConfig, writeBackupConfig } from './config.ts'
import { assertWritableFolder, makeOrReuseBackupFolder } from './folder.ts'
import { getBackupStatus } from './run.ts'

type Patch = {
  folder?: string | undefined
  createFolder?: boolean | undefined
  frequency?: BackupFrequency | undefined
  keep?: number | undefined
}

export async function updateBackupSettings(patch: Patch): Promise<BackupStatus> {
  const { folder, createFolder = false, frequency, keep } = patch
  const changes: Partial<BackupConfig> = {}
  if (keep !== undefined) {
    if (!Number.isInteger(keep) || keep < 1 || keep > MAX_BACKUP_KEEP) {
      throw new BackupError('keepRange')
    }
    changes.keep = keep
  }
  if (frequency) changes.frequency = frequency
  // Nothing tries again then, and the bell would ask for it for ever.
  if (frequency === 'off') changes.lastError = null
  if (folder !== undefined) {
    await prepareFolder(folder, createFolder)
    const db = getDb()
    withTransaction(db, () => {
      // A backup is sealed to the person, who may have no keys yet.
      ensureIdentity('backups', db)
      ensureDeviceId(db)
    })
    changes.folder = folder
    changes.lastError = null
    // In another folder there is none yet, so the next is due at once.
    if (folder !== readBackupConfig().folder) changes.lastBackupAt = null
  }
  writeBackupConfig(changes)
  return getBackupStatus()
}

async function prepareFolder(folder: string, create: boolean) {
  const isNew = create && (await makeOrReuseBackupFolder(folder))
  try {
    await assertWritableFolder(folder)
  } catch (error) {
    if (isNew) await removeOwnFolderIfEmpty(folder)
    throw error
  }
}
