/**
 * A version of the member list can pin a computer's lines: by the hash of one, and so of all that it
 * stands on. Up to there, those count and no others, whatever else that computer's keys have signed.
 */

import type { VerifiedBoundary } from '../../format/records.ts'

type Link = { hash: string; prev: string }
type Links<Line extends Link> = ReadonlyMap<number, readonly Line[]>

/** The lines from a number to the pin. "fork": others stand in their place. */
export function pinnedSegment<Line extends Link>(
  lines: Links<Line>,
  from: number,
  pin: VerifiedBoundary,
): Map<number, Line> | 'gap' | 'fork' {
  const segment = new Map<number, Line>()
  let wanted = pin.hash
  for (let seq = pin.seq; seq >= from; seq--) {
    const candidates = lines.get(seq)
    if (!candidates) return 'gap'
    const line = candidates.find(({ hash }) => hash === wanted)
    if (!line) return 'fork'
    segment.set(seq, line)
    wanted = line.prev
  }
  return segment
}

/** Whether the line that was taken at a number is one of those that lead to the pin. */
export function pinnedRunsThrough(
  lines: Links<Link>,
  seq: number,
  pin: VerifiedBoundary,
  appliedHash: (seq: number) => string | null,
): boolean {
  let wanted = pin.hash
  for (let at = pin.seq; at >= seq; at--) {
    const taken = appliedHash(at)
    if (taken !== null) return taken === wanted
    const line = lines.get(at)?.find(({ hash }) => hash === wanted)
    if (!line) return false
    wanted = line.prev
  }
  return false
}
