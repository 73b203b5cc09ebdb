/**
 * Whose change counts. Each thing that is synced has a clock: when and where its last change was
 * made. A newer change replaces what is here, an older one doesn't, whatever the order in which
 * they arrive; so all computers come to the same. A change that was made here but not written yet
 * has no clock so far, and is judged by its own time.
 */

import type { DatabaseSync } from 'node:sqlite'
import { thisDeviceId } from '../../../storage/device.ts'
import { readClock, type Stamp, writeClock } from '../../../storage/remembered/clocks.ts'
import { afterTime } from '../../../storage/schema/partTimes.ts'
import { isItemKind, KINDS } from './kinds.ts'
import { waitingRow } from './outbox.ts'
import type { ChangeMeta, ChangePayload, OutboxRow, PayloadKind } from './payload.ts'
import { payloadHash } from './payloadHash.ts'

/** Times are compared as texts, so that only one form can be allowed, and one number of digits. */
export function isChangeTime(ts: string): boolean {
  if (ts.length !== 24 || ts >= '9999') return false
  const time = Date.parse(ts)
  return !Number.isNaN(time) && new Date(time).toISOString() === ts
}

export function newer(change: Stamp, held: Stamp | null): boolean {
  if (!held) return true
  if (change.seed !== held.seed) return change.seed < held.seed
  return change.ts === held.ts ? change.deviceId > held.deviceId : change.ts > held.ts
}

/** Ratings and favourite marks have a clock for each member. */
export function clockId(kind: PayloadKind, itemId: string, memberId: string): string {
  return kind === 'rating' || kind === 'favorite' ? `${itemId}:${memberId}` : itemId
}

/**
 * The time of a waiting change, also in its line: when the person made it, however late it leaves,
 * but later than the item's clock. An edit dated ahead of now was made by a wrong clock, and counts
 * as made now. What is sent without an edit keeps the time of the item's last change, or an old copy
 * would win over all that others have done since.
 */
export function changeTime(
  db: DatabaseSync,
  { kind, item_id: id, op, created_at: noted }: OutboxRow,
  clock: Stamp | null,
  now = new Date(),
): string {
  const isEdit = op !== 'resend' && op !== 'resend-delete'
  const latest = now.toISOString()
  const editTime = noted < latest ? noted : latest
  const time = isEdit ? editTime : lastOwnTime(db, kind, id)
  const afterClock = clock && afterTime(clock.ts)
  if (time === null) return afterClock ?? editTime
  return afterClock !== null && afterClock > time ? afterClock : time
}

/**
 * What a change that arrives must be newer than: the clock, or a change that waits here. Nothing
 * waits for another member's marks.
 */
export function heldClock(
  db: DatabaseSync,
  libraryId: string,
  kind: PayloadKind,
  id: string,
): Stamp | null {
  const clock = readClock(db, libraryId, kind, id)
  return waitingStamp(db, libraryId, kind, id, clock) ?? clock
}

/**
 * Whether a change that arrives counts. When only one that waits here is newer, that one is sure
 * to be written, with a later time than this.
 */
export function wins(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  meta: ChangeMeta,
  seed = 0,
  clock = readClock(db, libraryId, payload.kind, clockId(payload.kind, payload.id, meta.memberId)),
): boolean {
  const { kind, id } = payload
  const change = { ts: meta.ts, deviceId: meta.deviceId, seed }
  const clockKey = clockId(kind, id, meta.memberId)
  if (!newer(change, clock)) {
    // This very change, from before the computer joined again: the others have it after all.
    const isKnown = clock?.rowHash === null && !newer(clock, change)
    if (isKnown) {
      writeClock(db, libraryId, kind, clockKey, { ...clock, rowHash: payloadHash(payload) })
    }
    return false
  }
  const isOthers = clockKey !== id && !meta.ownMember
  const waiting = isOthers ? null : waitingStamp(db, libraryId, kind, id, clock)
  if (newer(change, waiting)) return true
  writeClock(db, libraryId, kind, clockKey, { ...change, rowHash: '' })
  return false
}

/** The item is as this change says. One that waited here has lost against it, unless parts of it still count. */
export function noteApplied(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  { ts, deviceId, memberId, ownMember }: ChangeMeta,
  { seed = 0, isStillNews = false } = {},
) {
  const { kind, id } = payload
  const clockKey = clockId(kind, id, memberId)
  writeClock(db, libraryId, kind, clockKey, { ts, deviceId, seed, rowHash: payloadHash(payload) })
  if (isStillNews || (clockKey !== id && !ownMember)) return
  db.prepare('DELETE FROM sync_outbox WHERE library_id = ? AND kind = ? AND item_id = ?').run(
    libraryId,
    kind,
    id,
  )
}

/**
 * Null also for a seed that waits: whatever arrives is as good. What is only sent again is as old as
 * the item's last change.
 */
function waitingStamp(
  db: DatabaseSync,
  libraryId: string,
  kind: PayloadKind,
  id: string,
  clock: Stamp | null,
): Stamp | null {
  const row = waitingRow(db, libraryId, kind, id)
  const isResent = row?.op === 'resend' || row?.op === 'resend-delete'
  if (!row || row.op === 'seed' || (clock && isResent)) return null
  const ts = changeTime(db, row, clock)
  const seed = row.op === 'resend' ? (clock?.seed ?? 0) : 0
  return { ts, deviceId: thisDeviceId(db), seed }
}

const OWN_TIMES = ['created_at', 'updated_at', 'archived_at', 'deleted_at']

/** When the item itself was last changed, as its row says; a mark counts with its item. */
function lastOwnTime(db: DatabaseSync, kind: PayloadKind, id: string): string | null {
  const kinds = kind === 'rating' || kind === 'favorite' ? (['block', 'prompt'] as const) : [kind]
  const now = Date.now()
  const times = kinds.filter(isItemKind).flatMap((itemKind) => {
    const { table, columns } = KINDS[itemKind]
    const own = OWN_TIMES.filter((column) => Object.hasOwn(columns, column))
    const row = db.prepare(`SELECT ${own.join(', ')} FROM ${table} WHERE id = ?`).get(id) ?? {}
    return Object.values(row).map((time) => Date.parse(String(time)))
  })
  const past = times.filter((time) => time <= now)
  return past.length > 0 ? new Date(Math.max(...past)).toISOString() : null
}
