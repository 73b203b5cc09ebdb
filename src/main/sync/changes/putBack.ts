/**
 * What somebody wrote last before they were removed, or could only read, doesn't count; but others may have taken it
 * before they heard of that. What the approving computer has counts: it sends such an item again as it is there,
 * dated right after those changes, so that whatever was done on top of them stays. Who made them, or had changed
 * the item in between, keeps their own (`wins`, `mergeParts`).
 */

import type { DatabaseSync } from 'node:sqlite'
import { parseJson } from '../../../shared/json/parseJson.ts'
import { thisDeviceId } from '../../storage/device.ts'
import { afterTime } from '../../storage/schema/partTimes.ts'
import { newer, readClock, writeClock } from './clocks.ts'
import { type ItemKey, resend } from './outbox.ts'
import { hasParts, heldTimes, type PartTime, saveTimes, sentTimes } from './partTimes.ts'
import type { ChangeMeta, ChangePayload, OutboxRow } from './payload.ts'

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
  const last = passed && newer(passed.clock, change) ? passed.clock : change
  writeClock(db, libraryId, 'passed', keyOf(payload), { ...last, rowHash: JSON.stringify(parts) })
  putBack(db, libraryId, payload)
}

/** Does nothing while the item was never heard of. */
export function putBack(db: DatabaseSync, libraryId: string, { kind, id }: ItemKey) {
  const passed = readPassed(db, libraryId, { kind, id })
  const clock = readClock(db, libraryId, kind, id)
  if (!passed || !clock) return
  const times = new Map<string, PartTime>()
  let hasOlder = newer(passed.clock, clock)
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
  const rowHash = JSON.stringify({ '': clock.ts, ...passed.parts } satisfies Passed)
  writeClock(db, libraryId, 'passed', keyOf({ kind, id }), { ...passed.clock, rowHash })
  resend(db, libraryId, [{ kind, id }])
  if (times.size > 0) saveTimes(db, libraryId, id, times)
  if (newer(passed.clock, clock)) {
    writeClock(db, libraryId, kind, id, { ...passed.clock, rowHash: '' })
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
  if (!passed || readClock(db, libraryId, kind, id)?.ts !== passed.clock.ts) return null
  return passed.parts['']
}

export function forgetPassed(db: DatabaseSync, libraryId: string, item: ItemKey) {
  db.prepare(`
    DELETE FROM sync_item_clock WHERE library_id = ? AND kind = 'passed' AND item_id = ?`).run(
    libraryId,
    keyOf(item),
  )
}

function readPassed(db: DatabaseSync, libraryId: string, item: ItemKey) {
  const clock = readClock(db, libraryId, 'passed', keyOf(item))
  return clock && { clock, parts: parseJson(clock.rowHash!) as Passed }
}

function keyOf({ kind, id }: ItemKey): string {
  return `${id}:${kind}`
}
