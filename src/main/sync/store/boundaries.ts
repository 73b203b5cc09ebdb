/** How far this computer has read the others, as the member lists that it signs vouch for it. */

import { getDb } from '../../storage/database.ts'
import type { MemberListRecord, VerifiedBoundary } from '../format/records.ts'
import { boundaryOf } from '../members/authority.ts'
import { getSyncRow } from './syncRow.ts'

/**
 * By device id, this computer included. One whose lines were read here otherwise than a version
 * has pinned them is left out, and keeps the boundary that it had.
 */
export function seenBoundaries(
  libraryId: string,
  deviceId: string,
  chain: readonly MemberListRecord[] = [],
): Map<string, VerifiedBoundary> {
  const db = getDb()
  const read = db
    .prepare(`
      SELECT device_id, last_seq, last_hash FROM sync_applied
      WHERE library_id = ? AND last_hash IS NOT NULL`)
    .all(libraryId) as { device_id: string; last_seq: number; last_hash: string }[]
  const seen = new Map<string, VerifiedBoundary>()
  for (const { device_id: other, last_seq: seq, last_hash: hash } of read) {
    const isOff = offPinnedChain(libraryId, chain, other, seq, null, db) !== null
    if (other !== deviceId && !isOff) seen.set(other, { seq, hash })
  }
  const own = getSyncRow(libraryId, db)
  if (own && own.seq > 0) seen.set(deviceId, { seq: own.seq, hash: own.prev_hash })
  return seen
}

/**
 * The first line that this computer read otherwise than a version has pinned it, up to `through`
 * and, unless null, after `skippedThrough`. Null when there is none.
 */
export function offPinnedChain(
  libraryId: string,
  chain: readonly MemberListRecord[],
  deviceId: string,
  through: number,
  skippedThrough: number | null,
  db = getDb(),
): number | null {
  const pins = new Map<number, string>()
  for (const record of chain) {
    const pin = boundaryOf(record, deviceId)
    if (!pin || pin.seq <= (skippedThrough ?? 0) || pin.seq > through) continue
    if (!pins.has(pin.seq)) pins.set(pin.seq, pin.hash)
  }
  const consumed = db.prepare(`
    SELECT s_hash FROM sync_applied_changes WHERE library_id = ? AND device_id = ? AND seq = ?`)
  for (const [seq, hash] of [...pins].sort(([a], [b]) => a - b)) {
    const line = consumed.get(libraryId, deviceId, seq)
    if (line && line.s_hash !== hash) return seq
  }
  return null
}
