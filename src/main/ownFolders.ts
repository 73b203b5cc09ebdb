/**
 * Folders that the application makes for itself, for backups and shared libraries. They may lie on a
 * drive that doesn't answer, so nothing here waits for one in place of everybody else.
 */

import { link, lstat, mkdir, readdir, rename, rmdir, unlink } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { AppError } from '../shared/errors.ts'
import { BACKUP_FOLDER_NAME, cleanFolderName } from '../shared/folderNames.ts'

/** Files that systems and cloud programs leave in folders, in lower case. */
const HOUSEKEEPING_FILES: readonly string[] = [
  'desktop.ini',
  'thumbs.db',
  '.ds_store',
  'icon\r',
  '.dropbox',
  '.dropbox.attr',
]

export function isHousekeepingFile(name: string): boolean {
  return HOUSEKEEPING_FILES.includes(name.toLowerCase())
}

/** The path of a folder that can be made in `parent`, named after `base`; a backup folder is reused. */
export async function newFolderIn(parent: string, base: string): Promise<string> {
  const path = join(parent, cleanFolderName(base) || 'Brindlewick')
  if (base === BACKUP_FOLDER_NAME || !(await isTaken(path))) return path
  for (let number = 2; ; number++) {
    const numbered = `${path} (${number})`
    if (!(await isTaken(numbered))) return numbered
  }
}

class OwnFolderError extends AppError {}

/** Takes one that is there already only when it is empty. */
export async function makeOwnFolder(path: string) {
  try {
    // Any other path leads elsewhere after the next start.
    if (!isAbsolute(path)) throw new Error('The path is relative.')
    await mkdir(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') {
      const message = 'Brindlewick couldn’t make a folder there. Choose another place.'
      throw new OwnFolderError(409, message, 'CANT_MAKE_FOLDER')
    }
    if (await isEmpty(path)) return
    const message = 'A folder of that name was just made there. Choose where again.'
    throw new OwnFolderError(409, message, 'FOLDER_TAKEN')
  }
}

/** Makes the folder for `work`, and takes it away again if that fails. */
export async function inOwnFolder<Result>(
  path: string,
  work: () => Promise<Result>,
): Promise<Result> {
  await makeOwnFolder(path)
  try {
    return await work()
  } catch (error) {
    await removeOwnFolderIfEmpty(path)
    throw error
  }
}

/** For a folder that was made for something that failed then. */
export async function removeOwnFolderIfEmpty(path: string) {
  // A shared folder may hold one for files that were being written.
  await removeEmptyFolder(join(path, '.tmp'))
  await removeEmptyFolder(path)
}

/** Leaves one that holds anything of anybody's, and never fails. */
export async function removeEmptyFolder(path: string) {
  if (!(await isEmpty(path))) return
  try {
    for (const name of await readdir(path)) await unlink(join(path, name))
    await rmdir(path)
  } catch {} // Somebody uses it again, or may keep it.
}

/** Gives a file that is whole its own name; false when another has it. */
export async function giveFreeName(draft: string, path: string): Promise<boolean> {
  try {
    await link(draft, path)
  } catch {
    if (await isTaken(path)) return false
    // Some drives have no links.
    await rename(draft, path)
  }
  return true
}

async function isTaken(path: string): Promise<boolean> {
  try {
    await lstat(path)
    return true
  } catch {
    return false
  }
}

/** Whether there is a folder with nothing in it but what systems leave there. */
async function isEmpty(path: string): Promise<boolean> {
  try {
    if (!(await lstat(path)).isDirectory()) return false
    const entries = await readdir(path, { withFileTypes: true })
    return entries.every((entry) => !entry.isDirectory() && isHousekeepingFile(entry.name))
  } catch {
    return false
  }
}
