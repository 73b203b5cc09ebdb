/** What a pass has sent and taken in, for its line in the activity log. */

import type { Applied } from '../../changes/items/payload.ts'

export type PassTally = { sent: number; applied: number; conflicts: number; rejected: number }

const tallies = new Map<string, PassTally>()

export function tallyOf(libraryId: string): PassTally {
  return tallies.getOrInsertComputed(libraryId, noChanges)
}

export function tallyResult(libraryId: string, result: Applied) {
  const tally = tallyOf(libraryId)
  if (result === 'applied') tally.applied++
  if (result === 'outranked') tally.conflicts++
  if (result === 'rejected' || result === 'collision') tally.rejected++
}

/** The next pass counts anew. */
export function takePassTally(libraryId: string): PassTally {
  const tally = tallyOf(libraryId)
  tallies.delete(libraryId)
  return tally
}

function noChanges(): PassTally {
  return { sent: 0, applied: 0, conflicts: 0, rejected: 0 }
}
