/** All that was ever said here of some items by those who might, as a new computer would read it. */

import type { DatabaseSync } from 'node:sqlite'
import { neededBy } from '../../changes/belongings/sendAgain.ts'
import { readItemRow } from '../../changes/items/columns.ts'
import type { ChangePayload } from '../../changes/items/payload.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { type ChangeLine, parsePage } from '../../format/pages.ts'
import type { ListedFile } from '../../host.ts'
import { inSlices } from '../../slices.ts'
import { readAllowed } from '../others/applyLine.ts'
import { type Author, authorOf, type ListView } from '../others/listView.ts'
import { ownPage, ownPageNames } from '../own/ownPages.ts'
import type { LateItem } from './lateItems.ts'
import { findTaken } from './lateLines.ts'

export type CountingLine = { author: Author; line: ChangeLine; payload: ChangePayload }

/** It goes with what it belongs to. */
export function isBelonging(kind: string): kind is 'note' | 'expectedOutput' | 'skillFile' {
  return ['note', 'expectedOutput', 'skillFile'].includes(kind)
}

/**
 * Differs once it is worth looking again for what was missing: with each new file, and every ten minutes, since one that
 * the cloud has brought down again looks as before. Files that are there change with each save.
 */
export function lookOf({ now }: PassContext, files: readonly ListedFile[]): string {
  const time = now().toISOString().slice(0, '2027-01-01T00:0'.length)
  return [...files.map(({ path }) => path), time].join()
}

/** As far as it can be had now; `isWhole` where that is all. Of what those in `gone` said, some is gone for good. */
export async function countingLines(
  ctx: PassContext,
  view: ListView,
  files: readonly ListedFile[],
  isWanted: ((payload: ChangePayload) => boolean) | false | null,
): Promise<{ lines: CountingLine[]; gone: Author[]; isWhole: boolean }> {
  const lines: CountingLine[] = []
  const gone: Author[] = []
  let isWhole = true
  if (!isWanted) return { lines, gone, isWhole }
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
    const found = await findTaken(ctx, author, files, ({ line }) => take(author, line))
    if (!found) isWhole = false
    if (found === 'some') gone.push(author)
  }
  return { lines, gone, isWhole }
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
  return ({ kind, id, op, row }: ChangePayload): boolean => {
    if ((kind === 'rating' ? rated : ids).has(id)) return true
    // Who deletes a comment doesn't say of what it was.
    if (isBelonging(kind) && op === 'delete') return gone.size > 0 && !readItemRow(db, kind, id)
    const hasOwner = kind === 'version' || isBelonging(kind)
    return hasOwner && [...neededBy(row), row.itemId].some((owner) => gone.has(owner))
  }
}
