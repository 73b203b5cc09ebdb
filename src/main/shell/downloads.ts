/*
 * Gives each download its path: the person is asked for one, unless an environment variable names
 * a folder that takes the file without a question.
 */
import { mkdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { FileDialogs } from '../../platform/dialogs.ts'
import type { ChooseDownloadPath } from '../../platform/window/downloads.ts'
import { inDownloads, TEST_DOWNLOADS_DIR_ENV } from '../downloadsFolder.ts'

/** Where a download of the window or of a web tab goes. */
export function askForDownloads(dialogs: FileDialogs): ChooseDownloadPath {
  return async (suggestedName) => {
    // Only the last part of the name counts: `../a/x.txt` becomes `x.txt`.
    const fileName = basename(suggestedName)
    const folder = process.env[TEST_DOWNLOADS_DIR_ENV]
    if (!folder) {
      return dialogs.chooseSavePath({ title: fileName, startPath: inDownloads(fileName) })
    }
    mkdirSync(folder, { recursive: true })
    return join(folder, fileName)
  }
}
