/** All that was ever said here of some items by those who might, as a new computer would read it. */

import type { DatabaseSync } from 'node:sqlite'
import { getDb } from '../../../storage/database.ts'
import { neededBy } from '../../changes/belongings/sendAgain.ts'
import { readItemRow } from '../../changes/items/columns.ts'
import type { ChangePayload } from '../../changes/items/payload.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { type ChangeLine, parsePage } from '../../format/pages.ts'
import type { ListedFile } from '../../host.ts'
import { inSlices } from '../../slices.ts'
import { readAllowed } from '../others/applyLine.ts'
import { type Author, authorOf, type ListView } from '../others/listView.ts'
import { appliedCount } from '../others/readState.ts'
import { isTaken, signedLines } from '../others/takenLines.ts'
import { ownPage, ownPageNames } from '../own/ownPages.ts'
import type { LateItem } from './lateItems.ts'
import { isGoneForGood } from './lateLines.ts'

export type CountingLine = { author: Author; line: ChangeLine; payload: ChangePayload }

/** They go with what they belong to. */
export const BELONGINGS: readonly string[] = ['note', 'expectedOutput', 'skillFile']

/** Null while some of it can't be had. `areAll`: nor is any gone for good. */
export async function countingLines(
  ctx: PassContext,
  view: ListView,
  files: readonly ListedFile[],
  items: readonly LateItem[],
): Promise<{ lines: CountingLine[]; areAll: boolean } | null> {
  const lines: CountingLine[] = []
  let areAll = true
  if (items.length === 0) return { lines, areAll }
  const isWanted = aboutAny(getDb(), items)
  const take = (author: Author, line: ChangeLine) => {
    const payload = readAllowed(ctx, view, line)
    if (typeof payload === 'object' && isWanted(payload)) lines.push({ author, line, payload })
  }
  for (const { deviceId } of view.head.members.flatMap(({ devices }) => devices)) {
    const author = authorOf(view, deviceId)!
    if (deviceId === ctx.device.deviceId) {
      await forOwnLines(ctx, (line) => take(author, line))
      continue
    }
    let taken = 0
    for await (const signed of signedLines(ctx, author, files)) {
      if (!signed || !isTaken(ctx, signed.line)) continue
      taken++
      take(author, signed.line)
    }
    if (taken === appliedCount(ctx.libraryId, deviceId)) continue
    if (!isGoneForGood(ctx, author, files)) return null
    areAll = false
  }
  return { lines, areAll }
}

async function forOwnLines({ libraryId }: PassContext, take: (line: ChangeLine) => void) {
  const pause = inSlices()
  for (const page of ownPageNames(libraryId)) {
    for (const line of parsePage(ownPage(libraryId, page)!).lines) {
      take(line)
      await pause()
    }
  }
}

/** Whether a line speaks of one of the items, or of what has gone with one that was deleted forever. */
export function aboutAny(db: DatabaseSync, items: readonly LateItem[]) {
  const ids = new Set(items.flatMap(({ kind, id }) => (kind === 'rating' ? [] : id)))
  const rated = new Set(items.map(({ id }) => id))
  const gone = new Set<unknown>(
    items.flatMap(({ kind, id }) =>
      (kind === 'block' || kind === 'prompt') && !readItemRow(db, kind, id) ? id : [],
    ),
  )
  return ({ kind, id, row }: ChangePayload): boolean => {
    if ((kind === 'rating' ? rated : ids).has(id)) return true
    const hasOwner = kind === 'version' || BELONGINGS.includes(kind)
    return hasOwner && [...neededBy(row), row.itemId].some((owner) => gone.has(owner))
  }
}
