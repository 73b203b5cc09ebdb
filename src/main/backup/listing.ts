import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { BackupFileInfo } from '../../shared/backups.ts'
import { compareCodeUnits } from '../../shared/compareCodeUnits.ts'
import { getDb } from '../storage/database.ts'
import { thisDeviceId } from '../storage/device.ts'
import { heldPersonIds } from '../sync/store/personKeys.ts'
import { BackupError } from './backupError.ts'
import { readBackupConfig } from './config.ts'
import { parseBackupFileName } from './fileNames.ts'
import { onDrive } from './folder.ts'
import { readFileHeader } from './retention.ts'

/** The backups in a folder, by default the one that is set, newest first. */
export async function listBackups(asked?: string): Promise<BackupFileInfo[]> {
  const folder = asked || readBackupConfig().folder
  if (!folder) return []
  const names = await onDrive(folder, () => readdir(folder)).catch(() => {
    throw new BackupError('couldntOpen')
  })
  const deviceId = thisDeviceId(getDb())
  const held = heldPersonIds()
  const found = await Promise.all(
    names.map(async (fileName) => {
      const named = parseBackupFileName(fileName)
      const path = join(folder, fileName)
      const header = named && (await readFileHeader(path))
      if (!header) return []
      const size = (await stat(path).catch(() => null))?.size
      if (size === undefined) return []
      return {
        fileName,
        deviceName: named.deviceName,
        createdAt: header.createdAt,
        sizeBytes: size,
        thisDevice: header.deviceId === deviceId,
        needsKit: !held.has(header.personId),
      }
    }),
  )
  return found.flat().sort((a, b) => compareCodeUnits(b.createdAt, a.createdAt))
}
