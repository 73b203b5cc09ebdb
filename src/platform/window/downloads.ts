/** Downloads of the window and of web tabs: the person says where each one goes. */

import { copyFileSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Session } from './protocol.ts'

/** Answers the path to save a download at, or null to drop it. */
export type ChooseDownloadPath = (fileName: string) => Promise<string | null>

/** The browser loads into a folder of ours; the finished file then moves to the chosen path. */
export async function watchDownloads(
  browser: Session,
  folder: string,
  choosePath: ChooseDownloadPath,
): Promise<void> {
  // What an interrupted download left behind belongs to nobody.
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(folder, { recursive: true })

  const finished = new Map<string, (completed: boolean) => void>()
  /** One question at a time. */
  let asking: Promise<unknown> = Promise.resolve()
  browser.on('Browser.downloadWillBegin', async ({ guid, suggestedFilename }) => {
    const completed = new Promise<boolean>((resolve) => finished.set(guid, resolve))
    try {
      const choice = asking.then(() => choosePath(suggestedFilename))
      asking = choice.catch(() => {})
      const path = await choice
      if (path === null) await browser.send('Browser.cancelDownload', { guid }).catch(() => {})
      if ((await completed) && path !== null) move(join(folder, guid), path)
    } catch (error) {
      console.error('[downloads] A download could not be saved:', error)
    }
    rmSync(join(folder, guid), { force: true })
  })
  browser.on('Browser.downloadProgress', ({ guid, state }) => {
    if (state === 'inProgress') return
    finished.get(guid)?.(state === 'completed')
    finished.delete(guid)
  })
  await browser.send('Browser.setDownloadBehavior', {
    behavior: 'allowAndName',
    downloadPath: folder,
    eventsEnabled: true,
  })
}

function move(from: string, to: string) {
  try {
    renameSync(from, to)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    copyFileSync(from, to) // another disk
  }
}
