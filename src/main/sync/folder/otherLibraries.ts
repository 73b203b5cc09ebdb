/**
 * Libraries one within the other's folder. Whoever shares the outer one finds files there that aren't part of
 * it, and may delete them.
 */

import { lstat, realpath } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { BACKUP_FOLDER_NAME } from '../../../shared/folderNames.ts'
import { isKnownPath, LIBRARY_FILE, RECORD_DIR } from '../format/layout.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'

/** For a folder that the application makes: no library's may stand above it. */
export async function assertOutsideLibraries(folder: string) {
  let above = await realpath(dirname(folder)).catch(() => dirname(folder))
  for (;;) {
    if ((await isThere(above, LIBRARY_FILE)) && (await isThere(above, RECORD_DIR))) {
      throw new SyncError(409, SYNC_MESSAGES.insideLibrary, 'FOLDER_TAKEN')
    }
    if (above === dirname(above)) return
    above = dirname(above)
  }
}

function isThere(folder: string, name: string): Promise<boolean> {
  return lstat(join(folder, name)).then(
    () => true,
    () => false,
  )
}

/** The folders of other libraries among a folder's files, each with the "/" at its end. */
export function innerLibraries(paths: readonly string[]): string[] {
  return paths
    .filter((path) => path.endsWith(`/${LIBRARY_FILE}`))
    .map((path) => path.slice(0, -LIBRARY_FILE.length))
}

/** What nobody needs in a library's folder. Earlier versions put other libraries and backups there, too. */
export function unexpectedPaths(paths: readonly string[]): string[] {
  const unknown = paths.filter((path) => !isKnownPath(path))
  const inner = innerLibraries(unknown)
  return unknown.filter(
    (path) =>
      !path.startsWith(`${BACKUP_FOLDER_NAME}/`) &&
      !inner.some((folder) => path.startsWith(folder) && isKnownPath(path.slice(folder.length))),
  )
}
