/*
 * Lists the backups in a folder and, if it holds one, in its subfolder named BACKUP_FOLDER_NAME.
 * Both are read as maps from name to path and merged, so a name appears once. An entry without a
 * backup's name, a readable header or a size drops out of the list without failing it, while a
 * folder that can't be read fails the whole call.
 */
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { BackupFileInfo } from '../../shared/backups.ts'
import { compareCodeUnits } from '../../shared/compareCodeUnits.ts'
import { BACKUP_FOLDER_NAME } from '../../shared/folderNames.ts'
import { getDb } from '../storage/database.ts'
import { thisDeviceId } from '../storage/device.ts'
import { heldPersonIds } from '../sync/store/personKeys.ts'
import { BackupError } from './backupError.ts'
import { readBackupConfig } from './config.ts'
import { parseBackupFileName } from './fileNames.ts'
import { onDrive } from './folder.ts'
import { readFileHeader } from './retention.ts'

/** The backups in a folder or place, by default the folder that is set, newest first. */
export async function listBackups(asked?: string): Promise<BackupFileInfo[]> {
  const folder = asked || readBackupConfig().folder
  if (!folder) return []
  const paths = await pathsIn(folder)
  if (paths.has(BACKUP_FOLDER_NAME)) {
    // A name that lies in both places keeps the path from the outer folder.
    for (const [name, path] of await pathsIn(join(folder, BACKUP_FOLDER_NAME))) {
      paths.getOrInsert(name, path)
    }
  }
  const deviceId = thisDeviceId(getDb())
  const held = heldPersonIds()
  const found = await Promise.all(
    [...paths].map(async ([fileName, path]) => {
      // The name is checked first, so a file with any other name is never opened.
      const named = parseBackupFileName(fileName)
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
  // UTC times in ISO form sort as text, and b goes first: 2024-05-02T08:00 comes before
  // 2024-05-01T09:00.
  return found.flat().sort((a, b) => compareCodeUnits(b.createdAt, a.createdAt))
}

/** Everything that lies there, by its name. */
async function pathsIn(folder: string): Promise<Map<string, string>> {
  const names = await onDrive(folder, () => readdir(folder)).catch(() => {
    throw new BackupError('couldntOpen')
  })
  return new Map(names.map((name) => [name, join(folder, name)]))
}
