import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { cutText } from '../../shared/cutText.ts'

export const BACKUP_FOLDER_NAME = 'Brindlewick backups'

const MAX_NAME_IN_FOLDER = 60

/** The path of a folder that can be made in `parent`, named after `base`; a backup folder is reused. */
export function newFolderIn(parent: string, base: string): string {
  const path = join(parent, folderName(base))
  if (!existsSync(path) || base === BACKUP_FOLDER_NAME) return path
  for (let number = 2; ; number++) {
    const numbered = `${path} (${number})`
    if (!existsSync(numbered)) return numbered
  }
}

function folderName(base: string): string {
  const allowed = base
    .replace(/[<>:"/\\|?*\p{Cc}]/gu, '')
    .replace(/\s+/g, ' ')
    .trim()
  return cutText(allowed, MAX_NAME_IN_FOLDER).replace(/[. ]+$/, '') || 'Brindlewick'
}
