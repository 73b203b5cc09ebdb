/**
 * The pages that this computer has written, as it keeps them itself: the folder's copies are put right
 * by these. Lines are only ever added, so a page grows at its end.
 */

import type { DatabaseSync } from 'node:sqlite'
import { getDb } from '../../../storage/database.ts'
import { writeToFolder } from '../../folder/files.ts'
import type { PassContext, PassNotes } from '../../folder/passContext.ts'
import { PAGES_DIR, pagePath } from '../../format/layout.ts'
import { LocationError } from '../../host.ts'
import { lastWriter } from '../../store/deviceKeys.ts'
import { cachedTags, cacheTag, forgetTag } from '../others/pageTags.ts'

export function ownPageNames(libraryId: string): string[] {
  return getDb()
    .prepare('SELECT page FROM sync_own_pages WHERE library_id = ? ORDER BY page')
    .all(libraryId)
    .map(({ page }) => String(page))
}

/** A larger one than asked for isn't read. */
export function ownPage(
  libraryId: string,
  page: string,
  maxBytes = Number.MAX_SAFE_INTEGER,
): Uint8Array | null {
  const row = getDb()
    .prepare(`
      SELECT bytes FROM sync_own_pages
      WHERE library_id = ? AND page = ? AND length(bytes) <= ?`)
    .get(libraryId, page, maxBytes)
  return (row?.bytes as Uint8Array | undefined) ?? null
}

/** In place of its tag, until a self-check finds the folder's copy in order. */
const WRITTEN = 'written'

/** The last line of this computer whose page has got into the folder. */
export function lastInFolder(libraryId: string): number {
  const written = cachedTags(libraryId, `${PAGES_DIR}/`)
  const deviceId = lastWriter(libraryId)
  const missing = ownPageNames(libraryId).find((page) => !written.has(pagePath(deviceId!, page)))
  const row = getDb()
    .prepare(`
      SELECT seq FROM sync_signed WHERE library_id = :libraryId AND page < coalesce(:missing, 'a')
      ORDER BY seq DESC LIMIT 1`)
    .get({ libraryId, missing: missing ?? null })
  return Number(row?.seq ?? 0)
}

/** Until the folder's copy was read and found equal, every self-check writes it again. */
export function saveOwnPage(
  db: DatabaseSync,
  libraryId: string,
  deviceId: string,
  page: string,
  bytes: Uint8Array,
) {
  db.prepare(
    'INSERT OR REPLACE INTO sync_own_pages (library_id, page, bytes) VALUES (?, ?, ?)',
  ).run(libraryId, page, bytes)
  forgetTag(libraryId, pagePath(deviceId, page), db)
}

/**
 * Puts a page into the folder as it is here, once its lines are committed and so on the disk: a computer that
 * forgot a line which others have read would take itself for a second copy.
 */
export async function putOwnPage(ctx: PassContext, page: string, notes: PassNotes) {
  if (!ctx.writable) return
  const path = pagePath(ctx.device.deviceId, page)
  try {
    await writeToFolder(ctx, path, ownPage(ctx.libraryId, page)!, 'replace')
    cacheTag(ctx.libraryId, path, WRITTEN)
  } catch (error) {
    if (!(error instanceof LocationError)) throw error
    // The next self-check repeats it. Until then this library isn't in step.
    if (error.code === 'full') notes.isFull = true
    else notes.notAvailable.add(path)
  }
}
