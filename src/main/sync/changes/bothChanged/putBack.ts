/**
 * What somebody wrote last before they were removed, or could only read, doesn't count; but others may have taken it
 * before they heard of that. What the approving computer has counts: it sends such an item again as it is there,
 * dated right after those changes, so that whatever was done on top of them stays. Who made them, or had changed
 * the item in between, keeps their own (`wins`, `mergeParts`).
 */

import type { DatabaseSync } from 'node:sqlite'
import { parseJson } from '../../../../shared/json/parseJson.ts'
import { thisDeviceId } from '../../../storage/device.ts'
import { readClock, type Stamp, writeClock } from '../../../storage/remembered/clocks.ts'
import type { PartTime } from '../../../storage/remembered/partTimes.ts'
import { forget, recall, remember } from '../../../storage/remembered/recall.ts'
import { afterTime } from '../../../storage/schema/partTimes.ts'
import { newer } from '../items/clocks.ts'
import { type ItemKey, resend } from '../items/outbox.ts'
import { hasParts, heldTimes, saveTimes, sentTimes } from '../items/partTimes.ts'
import type { ChangeMeta, ChangePayload, OutboxRow } from '../items/payload.ts'

/** When what doesn't count changed the parts of an item last; under no name, when the item was last changed before. */
type Passed = Record<string, string>

/** For a change that doesn't count. What it was made on may arrive later, and then is put back, too. */
export function putBackFrom(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  { ts, deviceId }: Pick<ChangeMeta, 'ts' | 'deviceId'>,
) {
  const { kind } = payload
  const passed = readPassed(db, libraryId, payload)
  const parts: Passed = passed?.parts ?? {}
  if (hasParts(kind)) {
    for (const [part, time] of sentTimes(kind, payload, { ts, deviceId })) {
      if (time.isNew && time.ts > (parts[part] ?? '')) parts[part] = time.ts
    }
  }
  const change = { ts, deviceId, seed: 0 }
  const last = passed && newer(passed.change, change) ? passed.change : change
  notePassed(db, libraryId, payload, last, parts)
  putBack(db, libraryId, payload)
}

/** Does nothing while the item was never heard of. */
export function putBack(db: DatabaseSync, libraryId: string, { kind, id }: ItemKey) {
  const passed = readPassed(db, libraryId, { kind, id })
  const clock = readClock(db, libraryId, kind, id)
  if (!passed || !clock) return
  const times = new Map<string, PartTime>()
  let hasOlder = newer(passed.change, clock)
  if (hasParts(kind)) {
    for (const [part, held] of heldTimes(db, libraryId, kind, id)) {
      const ts = Object.hasOwn(passed.parts, part) ? passed.parts[part] : ''
      // Of the same time, it is that very change, by way of somebody who had read it.
      if (ts <= held.ts) {
        times.set(part, held)
        continue
      }
      const madeAt = held.madeAt ?? held.ts
      const back = { ts: afterTime(ts), deviceId: thisDeviceId(db), from: null, isNew: false }
      times.set(part, { ...back, madeAt })
      hasOlder = true
    }
  }
  if (!hasOlder) return forgetPassed(db, libraryId, { kind, id })
  notePassed(db, libraryId, { kind, id }, passed.change, { '': clock.ts, ...passed.parts })
  resend(db, libraryId, [{ kind, id }])
  if (times.size > 0) saveTimes(db, libraryId, id, times)
  if (newer(passed.change, clock)) {
    writeClock(db, libraryId, kind, id, { ...passed.change, rowHash: '' })
  }
}

export function isToBePutBack(db: DatabaseSync, libraryId: string, item: ItemKey): boolean {
  return readPassed(db, libraryId, item) !== null
}

/** For the line of an item: since when all of it is as it is, if the line only puts it back. */
export function putBackSince(
  db: DatabaseSync,
  libraryId: string,
  { kind, item_id: id, op }: OutboxRow,
): string | null {
  if (op !== 'resend' && op !== 'resend-delete') return null
  const passed = readPassed(db, libraryId, { kind, id })
  if (!passed || readClock(db, libraryId, kind, id)?.ts !== passed.change.ts) return null
  return passed.parts['']
}

export function forgetPassed(db: DatabaseSync, libraryId: string, { kind, id }: ItemKey) {
  forget(db, libraryId, 'passedOver', [id, kind])
}

function notePassed(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: ItemKey,
  change: Stamp,
  parts: Passed,
) {
  const held = { ...change, parts: JSON.stringify(parts) }
  remember(db, libraryId, 'passedOver', [id, kind], held)
}

function readPassed(db: DatabaseSync, libraryId: string, { kind, id }: ItemKey) {
  const passed = recall(db, libraryId, 'passedOver', [id, kind])
  if (!passed) return null
  const { parts, ...change } = passed
  return { change, parts: parseJson(parts!) as Passed }
}
