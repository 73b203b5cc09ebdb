/** Downloads of the window and of web tabs: the person says where each one goes. */

import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { copyFile, rename, rm } from 'node:fs/promises'
import { basename, dirname, format, join, parse } from 'node:path'
import type { Session } from './protocol.ts'

/** Answers the path to save a download at, or null to drop it. */
export type ChooseDownloadPath = (fileName: string) => Promise<string | null>

export interface DownloadOptions {
  chooseDownloadPath: ChooseDownloadPath
  /** The page doesn't hear of it, so nobody else would tell the person. */
  onDownloadFailed(fileName: string, error: Error): void
  /** Hears how many are running, each time that changes. They end with the browser. */
  onDownloadsRunning?(count: number): void
}

/**
 * The browser loads into a folder of ours; the finished file then moves to the chosen path. The
 * answer waits for the files that are on their way there.
 */
export async function watchDownloads(
  browser: Session,
  folder: string,
  { chooseDownloadPath, onDownloadFailed, onDownloadsRunning }: DownloadOptions,
): Promise<() => Promise<unknown>> {
  // What an interrupted download left behind belongs to nobody.
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(folder, { recursive: true })

  /** One question at a time. */
  let asking: Promise<unknown> = Promise.resolve()
  const moving = new Set<Promise<void>>()
  /** Where files are yet to come. */
  const awaited = new Set<string>()
  let running = 0
  function countRunning(change: 1 | -1) {
    running += change
    onDownloadsRunning?.(running)
  }
  browser.on('Browser.downloadWillBegin', async ({ guid, suggestedFilename }) => {
    countRunning(1)
    const end = browser.next(
      'Browser.downloadProgress',
      (progress) => progress.guid === guid && progress.state !== 'inProgress',
    )
    const completed = end.then(
      ({ state }) => state === 'completed',
      () => false, // the browser has crashed
    )
    const cancel = () => browser.send('Browser.cancelDownload', { guid }).catch(() => {})
    let path: string | null = null
    try {
      const choice = asking.then(() => chooseDownloadPath(suggestedFilename))
      asking = choice.catch(() => {})
      const chosen = await choice
      path = chosen && freePath(chosen, awaited)
      if (path === null) await cancel()
      else awaited.add(path)
      const isWhole = await completed
      if (path !== null) {
        if (!isWhole) throw new Error('The download broke off. Try it again.')
        const move = moveFile(join(folder, guid), path)
        moving.add(move)
        await move.finally(() => moving.delete(move))
      }
    } catch (error) {
      await cancel()
      onDownloadFailed(suggestedFilename, error as Error)
    }
    if (path !== null) awaited.delete(path)
    countRunning(-1)
    rmSync(join(folder, guid), { force: true })
  })
  await browser.send('Browser.setDownloadBehavior', {
    behavior: 'allowAndName',
    downloadPath: folder,
    eventsEnabled: true,
  })
  return () => Promise.allSettled(moving)
}

/** The dialog asks before a file is replaced, and knows of none that is still coming. */
function freePath(path: string, awaited: ReadonlySet<string>): string {
  if (!awaited.has(path)) return path
  const { dir, name, ext } = parse(path)
  for (let number = 2; ; number++) {
    const numbered = format({ dir, name: `${name} (${number})`, ext })
    if (!awaited.has(numbered) && !existsSync(numbered)) return numbered
  }
}

async function moveFile(from: string, to: string) {
  try {
    await rename(from, to)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    await copyToOtherDisk(from, to)
  }
}

/** The file has its name only once it is whole: until then, an older one of that name stays. */
async function copyToOtherDisk(from: string, to: string) {
  const draft = join(dirname(to), `.${basename(to)}.part`)
  try {
    await copyFile(from, draft)
    await rename(draft, to)
  } catch (error) {
    await rm(draft, { force: true }).catch(() => {})
    throw error
  }
}
