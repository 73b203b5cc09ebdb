/** The items that somebody changed when they had no right to any more, as far as those changes were read here. */

import { getDb } from '../../../storage/database.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import { isItemKind } from '../../changes/items/kinds.ts'
import { allItems } from '../../changes/items/outbox.ts'
import { hasParts, heldTimes } from '../../changes/items/partTimes.ts'
import type { SyncedKind } from '../../changes/items/payload.ts'
import type { PassContext } from '../../folder/passContext.ts'
import type { ListedFile } from '../../host.ts'
import { authorOf, type ListView } from '../others/listView.ts'
import { everApplied } from '../others/readState.ts'
import { findTaken, type LateLine, lateLine, rightsLost } from './lateLines.ts'

/** Of stars, `memberId` gave them. */
export type LateItem = { kind: SyncedKind | 'rating'; id: string; memberId: string }

export type Late = { lines: LateLine[]; items: LateItem[] }

/** What one of the `former` member lists allowed. Null while some of the lines can't be had. */
export async function findLate(
  ctx: PassContext,
  view: ListView,
  former: readonly PassContext['chain'][],
  files: readonly ListedFile[],
): Promise<Late | null> {
  const { libraryId, chain } = ctx
  const lines: LateLine[] = []
  const items = new Map<string, LateItem>()
  const add = (item: LateItem) => items.set(Object.values(item).join(), item)
  for (const { deviceId } of view.head.members.flatMap(({ devices }) => devices)) {
    const { last } = everApplied(libraryId, deviceId)
    if (deviceId === ctx.device.deviceId || last === 0) continue
    const lost = rightsLost(former, chain, deviceId, last)
    if (lost.length === 0) continue
    const author = authorOf(view, deviceId)!
    const { memberId } = author.member
    const found = await findTaken(ctx, author, files, (signed) => {
      for (const line of lateLine(ctx, author, signed, lost)) {
        const { kind, id } = line.payload
        lines.push(line)
        if (kind !== 'version') add({ kind, id, memberId })
      }
    })
    if (!found) return null
    const wrote = lost.some(({ rights }) => rights.includes('upsert'))
    const others = found === 'some' && wrote ? lastChangedBy(libraryId, deviceId) : []
    for (const item of others) add({ ...item, memberId })
  }
  return { lines, items: [...items.values()] }
}

/** Without all lines, nobody can tell which of the changes were late. Those of others speak of all that count. */
function lastChangedBy(libraryId: string, deviceId: string) {
  const db = getDb()
  return allItems(db, libraryId).flatMap(({ kind, id }) => {
    // A comment would become the words of whoever wrote it again.
    if (!isItemKind(kind) || kind === 'note') return []
    const parts = hasParts(kind) ? heldTimes(db, libraryId, kind, id).values() : []
    const times = [readClock(db, libraryId, kind, id), ...parts]
    return times.some((time) => time?.deviceId === deviceId) ? { kind, id } : []
  })
}
