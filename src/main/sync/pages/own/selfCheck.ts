/**
 * Puts this computer's own pages right, as cloud programs lose, cut and confuse files. A line under
 * its own signature that it never wrote means that its keys are in use twice: then it writes no more.
 */

import { getDb } from '../../../storage/database.ts'
import { headOf } from '../../folder/context.ts'
import { noteOversized, readCapped, type Unread } from '../../folder/files.ts'
import type { PassContext, PassNotes } from '../../folder/passContext.ts'
import { stopAsCopy } from '../../folder/stopAsCopy.ts'
import { limits, PAGE_FILE_RE, PAGES_DIR, pagePath } from '../../format/layout.ts'
import {
  type ChangeLine,
  hasTooManyRows,
  parsePage,
  sHash,
  verifyChange,
} from '../../format/pages.ts'
import type { ListedFile } from '../../host.ts'
import { boundaryOf } from '../../members/authority.ts'
import { inSlices } from '../../slices.ts'
import { clearIssue, listIssues } from '../../store/issues.ts'
import { isOverdue } from '../../store/patience.ts'
import { cachedTags, cacheTag } from '../others/pageTags.ts'
import { ownPage, ownPageNames, putOwnPage } from './ownPages.ts'

/** `files` are all of the folder's. Tells whether this computer may write. */
export async function selfCheck(
  ctx: PassContext,
  files: readonly ListedFile[],
  tags: ReadonlyMap<string, string>,
  notes: PassNotes,
): Promise<boolean> {
  if (ctx.row.stopped === 'clone') return false
  if (isOffPin(ctx)) {
    stopAsCopy(ctx)
    return false
  }
  const { libraryId, device } = ctx
  const missing = new Set(ownPageNames(libraryId))
  let mayWrite = true
  for (const file of files) {
    const [, deviceId, page] = PAGE_FILE_RE.exec(file.path) ?? []
    if (deviceId !== device.deviceId) continue
    const isKept = missing.delete(page)
    if (tags.get(file.path) === file.tag) continue
    const copy = isKept ? ownPage(libraryId, page) : null
    switch (await compare(ctx, file.path, copy)) {
      case 'written twice':
        stopAsCopy(ctx)
        return false
      case 'not-available':
        notes.notAvailable.add(file.path)
        // It has more than is known here: this computer may have been restored from an old backup.
        if (file.size > (copy?.length ?? 0) && !isWaitOver(ctx, file.path)) mayWrite = false
        break
      case 'too-large':
        if (copy) await putOwnPage(ctx, page, notes)
        else {
          noteOversized(libraryId, file.path)
          cacheTag(libraryId, file.path, file.tag)
        }
        break
      case 'other':
        if (copy) await putOwnPage(ctx, page, notes)
        else cacheTag(libraryId, file.path, file.tag)
        break
      case 'same':
        // Else it changed between being listed and being read.
        if (copy?.length === file.size) cacheTag(libraryId, file.path, file.tag)
        clearIssue(libraryId, 'altered', file.path)
    }
  }
  for (const page of missing) await putOwnPage(ctx, page, notes)
  return mayWrite
}

/** Whether the member list vouches for a line of this computer that another copy of it has written. */
function isOffPin(ctx: PassContext): boolean {
  const { libraryId, device, row } = ctx
  const pin = boundaryOf(headOf(ctx)!, device.deviceId)
  if (!pin) return false
  if (pin.seq > row.seq) return true
  const line = getDb()
    .prepare('SELECT s FROM sync_signed WHERE library_id = ? AND seq = ?')
    .get(libraryId, pin.seq)
  return line !== undefined && sHash(String(line.s)) !== pin.hash
}

function isWaitOver({ libraryId, now }: PassContext, path: string): boolean {
  return listIssues(libraryId).some(
    ({ code, key, first_seen: since }) =>
      code === 'waiting-for-cloud' && key === path && isOverdue(libraryId, since, now()),
  )
}

/** Whether the folder has every page of this computer as it is stored here. */
export async function ownPagesStand(ctx: PassContext): Promise<boolean> {
  const { libraryId, location, device } = ctx
  const files = await location!.list(`${PAGES_DIR}/${device.deviceId}/`)
  const tagAt = new Map(files.map(({ path, tag }) => [path, tag]))
  const compared = cachedTags(libraryId, `${PAGES_DIR}/${device.deviceId}/`)
  for (const page of ownPageNames(libraryId)) {
    const path = pagePath(device.deviceId, page)
    const tag = tagAt.get(path)
    if (tag !== undefined && tag === compared.get(path)) continue
    if ((await compare(ctx, path, ownPage(libraryId, page))) !== 'same') return false
  }
  return true
}

async function compare(
  ctx: PassContext,
  path: string,
  copy: Uint8Array | null,
): Promise<Unread | 'same' | 'other' | 'written twice'> {
  const bytes = await readCapped(ctx.location!, path, limits.pageBytes)
  if (typeof bytes === 'string') return bytes
  if (copy && Buffer.compare(bytes, copy) === 0) return 'same'
  if (hasTooManyRows(bytes)) return 'too-large'
  return (await hasForeignLine(ctx, parsePage(bytes).lines)) ? 'written twice' : 'other'
}

/** Whether somebody else has written here under this computer's signature. */
async function hasForeignLine(
  { libraryId, syncId, device }: PassContext,
  lines: readonly ChangeLine[],
): Promise<boolean> {
  const signed = getDb().prepare('SELECT s FROM sync_signed WHERE library_id = ? AND seq = ?')
  const pause = inSlices()
  for (const line of lines) {
    // Anybody can put lines here that it wrote in another library.
    if (line.h.deviceId !== device.deviceId || line.h.libraryId !== syncId) continue
    if (signed.get(libraryId, line.h.seq)?.s === line.s) continue
    await pause()
    if (verifyChange(line, device.signPublicKey)) return true
  }
  return false
}
