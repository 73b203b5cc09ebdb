/** The names of folders that the application makes, as the screens announce them. */

import { cutText } from './cutText.ts'

export const BACKUP_FOLDER_NAME = 'Brindlewick backups'

const MAX_NAME_IN_FOLDER = 60

/** A name that every system takes for a folder; empty when nothing of it is left. */
export function cleanFolderName(name: string): string {
  const allowed = name
    .replace(/[<>:"/\\|?*\p{Cc}]/gu, '')
    .replace(/\s+/g, ' ')
    .trim()
  return cutText(allowed, MAX_NAME_IN_FOLDER).replace(/[. ]+$/, '')
}
