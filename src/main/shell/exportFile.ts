/**
 * The window's exports. They go over the bridge: a page that is answered a file of two gigabytes
 * ends soon afterwards, with all text in it that isn't saved.
 */

import { open, rename, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { EXPORT_LIBRARY_CHANNEL } from '../../bridge/channels.ts'
import type { BridgeHost } from '../../platform/window/bridgeHost.ts'
import type { ChooseDownloadPath } from '../../platform/window/downloads.ts'
import { PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import { streamWorkspaceBundle } from '../bundles/write/streamWorkspaceBundle.ts'
import { isDbOpen } from '../storage/database.ts'
import { savingProblem } from '../storage/diskProblems.ts'
import { deleteSetting, readSetting, writeSetting } from '../storage/settingRows.ts'

/** The files that are being written; a program that is killed leaves them. */
const DRAFTS_KEY = 'internal:exportDrafts'
const drafts = new Set<string>()

/** For every start. Their folders may be slow, and nothing waits for them. */
export async function removeExportDrafts() {
  const left = readSetting(DRAFTS_KEY)
  if (!Array.isArray(left)) return
  deleteSetting(DRAFTS_KEY)
  await Promise.allSettled(left.map((path) => rm(String(path), { force: true })))
}

export function installExports(bridge: BridgeHost, choosePath: ChooseDownloadPath) {
  bridge.handle(EXPORT_LIBRARY_CHANNEL, async (defaultName, libraryId) => {
    const path = await choosePath(String(defaultName))
    if (path === null) return null
    await writeExport(libraryId ? String(libraryId) : PERSONAL_LIBRARY_ID, path)
    return { fileName: basename(path) }
  })
}

/** The file has its name only once it is whole: until then, an older one of that name stays. */
async function writeExport(libraryId: string, path: string) {
  const draft = join(dirname(path), `.${basename(path)}.part`)
  drafts.add(draft)
  noteDrafts()
  try {
    const file = await open(draft, 'w')
    try {
      await streamWorkspaceBundle(libraryId, (text) => file.appendFile(text))
      await file.sync()
    } finally {
      await file.close()
    }
    await rename(draft, path)
  } catch (error) {
    await rm(draft, { force: true }).catch(() => {})
    throw savingProblem(error) ?? error
  } finally {
    drafts.delete(draft)
    noteDrafts()
  }
}

function noteDrafts() {
  // Quitting ends an export, and must not open the library again.
  if (!isDbOpen()) return
  try {
    writeSetting(DRAFTS_KEY, [...drafts])
  } catch {
    // Where the library's disk is full, people save it to another one.
  }
}
