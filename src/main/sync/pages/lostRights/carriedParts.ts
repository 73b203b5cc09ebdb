/**
 * Dan rewrites a block, and is removed before the approving computer has read that. Eva has read it, but hasn't heard
 * of the removal, and archives the block: her line carries his text along. Her change counts, and his text doesn't: the
 * others, who have it by her line, get the text as it was before.
 */

import type { DatabaseSync } from 'node:sqlite'
import { thisDeviceId } from '../../../storage/device.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import { afterTime } from '../../../storage/schema/partTimes.ts'
import type { Steps } from '../../../storage/transactions.ts'
import { resend } from '../../changes/items/outbox.ts'
import {
  hasParts,
  heldTimes,
  type PartedKind,
  saveTimes,
  sentTimes,
} from '../../changes/items/partTimes.ts'
import type { ChangePayload } from '../../changes/items/payload.ts'
import type { ChangeLine } from '../../format/pages.ts'
import type { Author } from '../others/listView.ts'

type Change = { line: ChangeLine; payload: ChangePayload }
export type CarriedPart = { kind: PartedKind; id: string; part: string; ts: string }

/** Gives what tells, of a line that counts, what it carries along of late changes. */
export function* carriedOf(
  late: readonly (Change & { author: Author })[],
  counting: readonly (Change & { author: Author })[],
): Steps<(change: Change) => CarriedPart[]> {
  const keyOf = ({ id, part, ts }: CarriedPart) => `${id} ${part} ${ts}`
  const changed = new Map<string, Author>()
  for (const change of late) {
    for (const part of partsIn(change, { areNew: true })) changed.set(keyOf(part), change.author)
    yield
  }
  // If Dan may write again, or is back under new keys, he has sent the same again, and that counts.
  for (const change of counting) {
    for (const part of partsIn(change, { areNew: false })) {
      const by = changed.get(keyOf(part))
      if (by && isBack(change.author, by)) changed.delete(keyOf(part))
    }
    yield
  }
  return (change) => partsIn(change, { areNew: false }).filter((part) => changed.has(keyOf(part)))
}

function isBack({ device }: Author, { device: lost }: Author): boolean {
  const isLater = lost.revokedIn !== null && device.approvedIn >= lost.revokedIn
  return isLater || device.deviceId === lost.deviceId
}

function partsIn({ line, payload }: Change, { areNew }: { areNew: boolean }): CarriedPart[] {
  const { kind, id } = payload
  if (!hasParts(kind)) return []
  return [...sentTimes(kind, payload, line.h)].flatMap(([part, { ts, isNew }]) =>
    isNew === areNew ? { kind, id, part, ts } : [],
  )
}

/** Whatever else was said of these parts is newer. */
export function asOldest(payload: ChangePayload, parts: readonly CarriedPart[]): ChangePayload {
  if (parts.length === 0) return payload
  const oldest = Object.fromEntries(parts.map(({ part }) => [part, '']))
  return { ...payload, changedAt: { ...payload.changedAt, ...oldest } }
}

/** As an edit of this computer right after the late one: a line that arrives meanwhile leaves it waiting. */
export function sendAsBefore(
  db: DatabaseSync,
  libraryId: string,
  { kind, id, part, ts }: CarriedPart,
) {
  const times = new Map(heldTimes(db, libraryId, kind, id))
  if (times.get(part)!.ts > ts || !readClock(db, libraryId, kind, id)) return
  times.set(part, { ts: afterTime(ts), deviceId: thisDeviceId(db), from: ts, isNew: true })
  saveTimes(db, libraryId, id, times)
  resend(db, libraryId, [{ kind, id }])
}
