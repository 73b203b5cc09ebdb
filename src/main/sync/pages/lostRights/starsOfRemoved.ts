/**
 * Nobody can send the stars of somebody else. Of those that people gave just before they were removed, some may have
 * been read here, and don't count: what these items had before is read once more.
 */

import { textsOf } from '../../../../shared/json/textsOf.ts'
import { getDb } from '../../../storage/database.ts'
import { forget } from '../../../storage/remembered/recall.ts'
import { readSetting, writeSetting } from '../../../storage/settingRows.ts'
import { withoutSyncCapture } from '../../../storage/transactions.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { limits, PAGE_FILE_RE } from '../../format/layout.ts'
import type { ListedFile } from '../../host.ts'
import { boundaryFor } from '../../members/authority.ts'
import { letOthersIn } from '../../slices.ts'
import { readLine } from '../others/applyLine.ts'
import { catchUp } from '../others/catchUp.ts'
import { authorOf, type ListView } from '../others/listView.ts'
import { isTakenLine, linesOfPage } from '../others/takenLines.ts'

/** `files` are all of the folder's. */
export async function settleStarsOfRemoved(
  ctx: PassContext,
  view: ListView,
  files: readonly ListedFile[],
) {
  // Holds a list of marks, one for each removal that is settled, so later passes skip it.
  const setting = `internal:starsSettled:${ctx.libraryId}`
  for (const { memberId, removedIn, devices } of view.head.members) {
    // With the version in it, a member removed in 4, taken back and removed again in 9 has two
    // marks, and the second removal is settled by itself.
    const removal = `${memberId}:${removedIn}`
    // Read anew for each member, since the round before may have added a mark that the write below
    // would otherwise drop.
    const settled = textsOf(readSetting(setting))
    if (removedIn === null || settled.includes(removal)) continue
    const ids = new Set(devices.map(({ deviceId }) => deviceId))
    const pages = files.filter(({ path }) => ids.has(PAGE_FILE_RE.exec(path)?.[1] ?? ''))
    const late = await itemsWithLateStars(ctx, view, pages)
    // Without a mark, the next call tries this removal again.
    if (!late) continue
    if (late.size > 0) {
      // Must come before the second reading, so that what is remembered of the late star doesn't
      // stand against an earlier one.
      forgetStars(ctx, memberId, late)
      const isLate = ({ kind, id }: { kind: string; id: string }) =>
        kind === 'rating' && late.has(id)
      await catchUp(ctx, view, pages, isLate, { ofRemoved: true })
    }
    writeSetting(setting, [...settled, removal])
  }
}

/** By their ids; null while a page can't be had. */
async function itemsWithLateStars(
  ctx: PassContext,
  view: ListView,
  pages: readonly ListedFile[],
): Promise<ReadonlySet<string> | null> {
  const late = new Set<string>()
  for (const { path } of pages) {
    const lines = await linesOfPage(ctx, path)
    // Half a set would let the caller mark the removal as settled with late stars still unseen.
    if (!lines) return null
    const author = authorOf(view, path.split('/')[1])!
    for (const line of lines) {
      const { deviceId, seq } = line.h
      // Late is a line that was taken here though the chain has no boundary for it.
      if (boundaryFor(ctx.chain, deviceId, seq) || !isTakenLine(ctx, author, line)) continue
      // Rights aren't asked here, only what the line says. What is larger than a mark comes back
      // as a string and is passed over.
      const said = readLine(ctx, line, limits.markBytes)
      if (typeof said === 'object' && said.kind === 'rating') late.add(said.id)
    }
    await letOthersIn()
  }
  return late
}

function forgetStars({ libraryId }: PassContext, memberId: string, ids: ReadonlySet<string>) {
  const db = getDb()
  // Without capture, these deletions stay on this computer and aren't sent as changes.
  withoutSyncCapture(db, () => {
    for (const id of ids) {
      for (const table of ['item_ratings', 'sync_early_ratings']) {
        db.prepare(
          `DELETE FROM ${table} WHERE library_id = ? AND member_id = ? AND entity_id = ?`,
        ).run(libraryId, memberId, id)
      }
      forget(db, libraryId, 'rating', [id, memberId])
    }
  })
}
