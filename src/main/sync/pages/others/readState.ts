/** How far this computer has read each of the others, and what keeps it from reading on. */

import type { DatabaseSync } from 'node:sqlite'
import { getDb } from '../../../storage/database.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { ZERO64 } from '../../format/layout.ts'
import { clearIssue, raiseIssue } from '../../store/issues.ts'
import { isOverdue } from '../../store/patience.ts'
import { SYNC_MESSAGES } from '../../texts/messages.ts'

/** Once may be chance: a full disk, an application that ends. */
const STUCK_PASSES = 2

export type AppliedState = {
  /** The last line that was taken, applied or not. */
  lastSeq: number
  /** Null after a stretch that nobody waits for any more. */
  lastHash: string | null
  maxEpoch: number
  lastTs: string | null
}

export function appliedState(libraryId: string, deviceId: string): AppliedState {
  const row = getDb()
    .prepare(`
      SELECT last_seq AS lastSeq, last_hash AS lastHash, max_epoch AS maxEpoch, last_ts AS lastTs
      FROM sync_applied WHERE library_id = ? AND device_id = ?`)
    .get(libraryId, deviceId)
  const unread = { lastSeq: 0, lastHash: ZERO64, maxEpoch: 0, lastTs: null }
  return (row as AppliedState | undefined) ?? unread
}

/** `line` is the one that was taken with it. */
export function saveApplied(
  db: DatabaseSync,
  libraryId: string,
  deviceId: string,
  { lastSeq, lastHash, maxEpoch, lastTs }: AppliedState,
  line?: { seq: number; hash: string },
) {
  db.prepare(`
    INSERT OR REPLACE INTO sync_applied
      (library_id, device_id, last_seq, last_hash, max_epoch, last_ts)
    VALUES (?, ?, ?, ?, ?, ?)`).run(libraryId, deviceId, lastSeq, lastHash, maxEpoch, lastTs)
  if (!line) return
  const before = appliedHash(libraryId, deviceId, line.seq)
  if (before !== null && before !== line.hash) {
    // Before a re-sync, the lines of another copy of that computer were taken.
    db.prepare(`
      DELETE FROM sync_applied_changes WHERE library_id = ? AND device_id = ? AND seq > ?`).run(
      libraryId,
      deviceId,
      line.seq,
    )
  }
  db.prepare(`
    INSERT OR REPLACE INTO sync_applied_changes (library_id, device_id, seq, s_hash)
    VALUES (?, ?, ?, ?)`).run(libraryId, deviceId, line.seq, line.hash)
}

/** The hash of the line that was taken at a number; null when none was. */
export function appliedHash(libraryId: string, deviceId: string, seq: number): string | null {
  const row = getDb()
    .prepare(`
      SELECT s_hash FROM sync_applied_changes WHERE library_id = ? AND device_id = ? AND seq = ?`)
    .get(libraryId, deviceId, seq)
  return (row?.s_hash as string | undefined) ?? null
}

/** How many lines of a computer were ever taken, and the number of the last one. A re-sync begins anew, but not these. */
export function everApplied(libraryId: string, deviceId: string): { count: number; last: number } {
  const row = getDb()
    .prepare(`
      SELECT count(*) AS count, coalesce(max(seq), 0) AS last FROM sync_applied_changes
      WHERE library_id = ? AND device_id = ?`)
    .get(libraryId, deviceId)
  return row as { count: number; last: number }
}

/** A line that others follow hasn't arrived. `tellOverdue` is for the primary owner's computer. */
export function noteGap(
  { libraryId, now }: PassContext,
  deviceId: string,
  seq: number,
  pc: string,
  tellOverdue: boolean,
) {
  const since = saveGap(libraryId, deviceId, seq, now().toISOString())
  raiseIssue(libraryId, 'gap', deviceId, SYNC_MESSAGES.waitingForChanges({ pc }), String(seq))
  if (!tellOverdue || !isOverdue(libraryId, since, now()))
    return clearIssue(libraryId, 'gap-overdue', deviceId)
  raiseIssue(
    libraryId,
    'gap-overdue',
    deviceId,
    SYNC_MESSAGES.gapOverdue({ pc, since }),
    String(seq),
  )
}

/** Gives the time since when the line is missing: a gap that moved on is a new one. */
function saveGap(libraryId: string, deviceId: string, seq: number, now: string): string {
  const db = getDb()
  const gap = readGap(libraryId, deviceId)
  // One that begins later than now is from a time when the clock was ahead.
  const isSame = gap && Number(gap.seq) >= seq && String(gap.first_seen) <= now
  const since = isSame ? String(gap.first_seen) : now
  if (gap?.seq === seq && gap.first_seen === since) return since
  db.prepare(`
    INSERT OR REPLACE INTO sync_gaps (library_id, device_id, seq, first_seen)
    VALUES (?, ?, ?, ?)`).run(libraryId, deviceId, seq, since)
  return since
}

/** The line that was last missing; null when none is. */
export function gapOf(libraryId: string, deviceId: string): number | null {
  return (readGap(libraryId, deviceId)?.seq as number | undefined) ?? null
}

export function clearGap(libraryId: string, deviceId: string) {
  const forget = getDb().prepare('DELETE FROM sync_gaps WHERE library_id = ? AND device_id = ?')
  if (gapOf(libraryId, deviceId) !== null) forget.run(libraryId, deviceId)
  clearIssue(libraryId, 'gap', deviceId)
  clearIssue(libraryId, 'gap-overdue', deviceId)
}

function readGap(libraryId: string, deviceId: string) {
  return getDb()
    .prepare('SELECT seq, first_seen FROM sync_gaps WHERE library_id = ? AND device_id = ?')
    .get(libraryId, deviceId)
}

/** Where applying failed, and in how many passes in a row; by library and computer. */
const stuckAt = new Map<string, { seq: number; passes: number }>()

export function noteStuck(
  libraryId: string,
  deviceId: string,
  seq: number,
  pc: string,
  error: unknown,
) {
  const key = `${libraryId}:${deviceId}`
  const before = stuckAt.get(key)
  const passes = before?.seq === seq ? before.passes + 1 : 1
  stuckAt.set(key, { seq, passes })
  const message = (error instanceof Error && error.message) || 'error'
  console.warn(`[sync] a change from another computer could not be applied (${message})`)
  if (passes < STUCK_PASSES) return
  raiseIssue(libraryId, 'stuck', deviceId, SYNC_MESSAGES.stuck({ pc }), String(seq))
}

export function clearStuck(libraryId: string, deviceId: string) {
  stuckAt.delete(`${libraryId}:${deviceId}`)
  clearIssue(libraryId, 'stuck', deviceId)
}
