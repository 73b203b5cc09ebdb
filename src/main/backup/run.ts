/*
 * Makes a backup and records how it went. runBackup hands writeBackup to workAlone; the contents
 * go from compressBackupContents through sealBackup to writeBackupFile, which pulls the bytes
 * piece by piece. The outcome is stored in the config, where getBackupStatus reads it. Without a
 * folder or an identity the call rejects, while a failure during the writing is stored as
 * lastError and gives null.
 */
import type { BackupStatus } from '../../shared/backups.ts'
import { errorKind } from '../log/log.ts'
import { getDb, isDbOpen } from '../storage/database.ts'
import { diskProblem } from '../storage/diskProblems.ts'
import { getIdentityStatus, getProfile } from '../storage/identity.ts'
import { withTransaction } from '../storage/transactions.ts'
import { fromB64 } from '../sync/format/crypto.ts'
import { ensureDeviceId } from '../sync/store/deviceKeys.ts'
import { checkedPersonPublic, readPersonPublic } from '../sync/store/personKeys.ts'
import { BACKUP_MESSAGES, BackupError } from './backupError.ts'
import { type BackupConfig, readBackupConfig, writeBackupConfig } from './config.ts'
import { compressBackupContents } from './contents.ts'
import { FolderWriteError, writeBackupFile } from './folder.ts'
import { sealBackup } from './format.ts'
import { applyRetention, removeOldDrafts } from './retention.ts'
import { isBackupRunning, settleBackupChanges, takeBackupChanges, workAlone } from './work.ts'

export function getBackupStatus(): BackupStatus {
  const { folder, frequency, keep, lastBackupAt, lastError, missing } = readBackupConfig()
  return {
    folder,
    frequency,
    keep,
    lastBackupAt,
    lastError,
    missing,
    running: isBackupRunning(),
    identityExists:
      getIdentityStatus().exists && (readPersonPublic() ?? checkedPersonPublic()) !== null,
    deviceName: getProfile().deviceName,
  }
}

/** Null as the name of a backup that didn't finish: the status says why. */
export async function runBackup(
  now: () => Date = () => new Date(),
): Promise<{ fileName: string | null; status: BackupStatus }> {
  // The config and the time are read inside the callback, so they are those of the moment the work
  // starts.
  const fileName = await workAlone('backup', () => writeBackup(readBackupConfig(), now()))
  return { fileName, status: getBackupStatus() }
}

async function writeBackup(config: BackupConfig, startedAt: Date): Promise<string | null> {
  const { folder } = config
  if (!folder) throw new BackupError('noFolder')
  const person = checkedPersonPublic()
  // Both refusals come before the config is written, so they leave lastError and the waiting
  // changes as they were.
  if (!person || !getIdentityStatus().exists) throw new BackupError('notReady')

  const createdAt = startedAt.toISOString()
  // Another folder may be chosen meanwhile: for that one, this backup counts in no way.
  const counts = () => readBackupConfig().folder === folder
  // On a full disk this fails, and the changes go on waiting.
  writeBackupConfig({ lastAttemptAt: createdAt })
  // settleBackupChanges below is the counterpart: it gets true only when the file was written and
  // its folder is still the chosen one.
  takeBackupChanges()
  try {
    const deviceId = withTransaction(getDb(), () => ensureDeviceId(getDb()))
    const { deviceName } = getProfile()
    let missing = 0
    const contents = compressBackupContents({
      createdAt,
      deviceName,
      // The count is read only after writeBackupFile has returned, since the contents are pulled
      // while it writes.
      damaged: () => void missing++,
    })
    const seal = { personId: person.personId, deviceId, createdAt }
    const bytes = sealBackup(contents, seal, fromB64(person.encryptionPublicKey))
    const fileName = await writeBackupFile(folder, bytes, { deviceName, startedAt })

    // A backup with something missing leaves the earlier whole one in place, and retention spares
    // that: with keep at 3, a whole backup followed by three incomplete ones stays as a fourth
    // file.
    const lastWhole = missing === 0 ? fileName : config.lastWhole
    const { personId } = person
    const done = { lastBackupAt: createdAt, lastError: null, missing, lastWhole, personId }
    // Spreading false adds nothing, so after a change of folder only what settleBackupChanges
    // gives is written.
    writeBackupConfig({ ...(counts() && done), ...settleBackupChanges(counts()) })
    // The backup is there, whatever becomes of the old ones.
    const { keep } = readBackupConfig()
    // keep is the value read just now, as config dates from before the backup and the setting may
    // have changed since.
    const kept = { keep, deviceId, now: startedAt, spared: [fileName, lastWhole] }
    await applyRetention(folder, kept).catch(() => {})
    await removeOldDrafts(folder, startedAt).catch(() => {})
    return fileName
  } catch (error) {
    // Quitting ends a backup, and must not open the library again. The changes still wait.
    if (!isDbOpen()) return null
    const isFolder = error instanceof FolderWriteError
    if (!isFolder) console.warn(`[backup] a backup didn't finish: ${errorKind(error)}`)
    const lastError = isFolder
      ? error.reason
      : (diskProblem(error)?.message ?? BACKUP_MESSAGES.failed)
    // An error from a folder that is no longer the chosen one isn't stored against the new one.
    writeBackupConfig({ ...(counts() && { lastError }), ...settleBackupChanges(false) })
    return null
  }
}
