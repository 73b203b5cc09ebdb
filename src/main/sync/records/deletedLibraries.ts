/** Libraries that were deleted for everyone: how each computer takes them off, and remembers them a while. */

import type { DatabaseSync } from 'node:sqlite'
import { removeLibraryFromThisPc } from '../../library/removeLibrary.ts'
import { getDb } from '../../storage/database.ts'
import { removeFromFolder } from '../folder/files.ts'
import { locationChanged } from '../folder/locations.ts'
import type { PassContext } from '../folder/passContext.ts'
import {
  isKnownPath,
  PAGES_DIR,
  REQUESTS_DIR,
  requestPath,
  TMP_DIR,
  VOUCHERS_DIR,
} from '../format/layout.ts'
import { LocationError, syncHost } from '../host.ts'

const DAY_MS = 24 * 60 * 60 * 1000
const DELETED_NOTICE_DAYS = 30

/** The library's file and member list stay, so that every computer learns that it was deleted. */
const CLEARED_FOLDERS = [PAGES_DIR, REQUESTS_DIR, VOUCHERS_DIR, TMP_DIR]

type DeletedLibrary = {
  libraryId: string
  libraryName: string
  /** The name of who deleted it. */
  deletedBy: string
  byMe: boolean
  deletedAt: string
}

/** The newest first. */
export function listDeletedLibraries(now = new Date()): DeletedLibrary[] {
  const rows = getDb()
    .prepare(`
      SELECT library_id AS libraryId, library_name AS libraryName, deleted_by AS deletedBy,
        by_me AS byMe, deleted_at AS deletedAt
      FROM deleted_libraries WHERE deleted_at >= ? ORDER BY deleted_at DESC`)
    .all(noticedSince(now)) as (Omit<DeletedLibrary, 'byMe'> & { byMe: number })[]
  return rows.map((row) => ({ ...row, byMe: row.byMe === 1 }))
}

export async function takeOffDeletedLibrary(
  ctx: PassContext,
  { deletedBy, byMe }: Pick<DeletedLibrary, 'deletedBy' | 'byMe'>,
) {
  const { libraryId, library, now, chain } = ctx
  if (!byMe) await removeOwnFiles(ctx)
  const note = (db: DatabaseSync) => {
    db.prepare('DELETE FROM deleted_libraries WHERE deleted_at < ?').run(noticedSince(now()))
    db.prepare(`
      INSERT OR REPLACE INTO deleted_libraries
        (library_id, library_name, deleted_by, by_me, deleted_at)
      VALUES (?, ?, ?, ?, ?)`).run(
      libraryId,
      library.name,
      deletedBy,
      byMe ? 1 : 0,
      now().toISOString(),
    )
  }
  // What others have deleted on purpose goes. They never saw what is only here.
  await removeLibraryFromThisPc(
    libraryId,
    async (leave) => !byMe && syncHost().copyDeleted(libraryId, chain, leave),
    note,
  )
  locationChanged()
}

/** Only files of the application's own: others may have put theirs there. */
export async function clearDeletedFolder(ctx: PassContext) {
  const { location } = ctx
  if (!location) return
  for (const folder of CLEARED_FOLDERS) {
    for (const { path } of await location.list(`${folder}/`)) {
      if (isKnownPath(path)) await removeFromFolder(ctx, path)
    }
  }
  await location.removeEmptyFolders(CLEARED_FOLDERS)
}

/** A folder that can't be reached keeps them: nobody reads them any more. */
async function removeOwnFiles(ctx: PassContext) {
  const { location, device, writable } = ctx
  if (!location || !writable) return
  const ownPages = `${PAGES_DIR}/${device.deviceId}`
  try {
    const vouchers = (await location.list(`${VOUCHERS_DIR}/`)).filter(({ path }) =>
      path.startsWith(`${VOUCHERS_DIR}/${device.deviceId}-`),
    )
    const pages = await location.list(`${ownPages}/`)
    for (const { path } of [...pages, ...vouchers]) {
      if (isKnownPath(path)) await removeFromFolder(ctx, path)
    }
    await removeFromFolder(ctx, requestPath(device.deviceId))
    await location.removeEmptyFolders([ownPages])
  } catch (error) {
    if (!(error instanceof LocationError)) throw error
  }
}

function noticedSince(now: Date): string {
  return new Date(now.getTime() - DELETED_NOTICE_DAYS * DAY_MS).toISOString()
}
