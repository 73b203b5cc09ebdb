/** Which of another computer's lines comes next, and where none can be relied on. */

import { getDb } from '../../../storage/database.ts'
import type { PassContext } from '../../folder/passContext.ts'
import type { VerifiedBoundary } from '../../format/records.ts'
import { boundaryFor } from '../../members/authority.ts'
import { offPinnedChain } from '../../store/boundaries.ts'
import { clearIssue, raiseIssue } from '../../store/issues.ts'
import { SYNC_MESSAGES } from '../../texts/messages.ts'
import type { LineSaid } from './applyLine.ts'
import type { Author, ListView } from './listView.ts'
import type { IndexedLine, PageBytes } from './pageIndex.ts'
import { pinnedRunsThrough, pinnedSegment } from './pinnedChain.ts'
import {
  type AppliedState,
  appliedHash,
  clearGap,
  gapOf,
  noteGap,
  saveApplied,
} from './readState.ts'

/** One read of one computer. */
export type Reading = {
  ctx: PassContext
  view: ListView
  author: Author
  isActive: boolean
  /** Nobody waits for its lines up to here. */
  abandonedThrough: number
  now: Date
  /** What its pages hold, by number: several for one number where two copies of it write. */
  lines: Map<number, IndexedLine[]>
  highestSeq: number
  bytes: PageBytes
  state: AppliedState
  /** The stretch that was last found to lead to a pin. */
  pinned: Map<number, IndexedLine>
  /** What the line says that was read last. */
  lastRead: { hash: string; said: LineSaid } | null
  isCaughtUp: boolean
  isForked: boolean
  hasAlteredLine: boolean
  /** A line was written under a version of the member list that hasn't arrived. */
  isRecordMissing: boolean
  /** Whether the computer’s own clock is a day ahead, by the last of its lines; null where that isn’t known. */
  isClockAhead: boolean | null
}

/** The numbers for which another line than the one that was taken stands in the folder. */
export function contestedLines(reading: Reading): number[] {
  return [...reading.lines].flatMap(([seq, candidates]) => {
    if (seq <= reading.abandonedThrough) return []
    const hash = takenHash(reading, seq)
    return hash === null || candidates.every((line) => line.hash === hash) ? [] : seq
  })
}

function takenHash({ ctx, author, state }: Reading, seq: number): string | null {
  return seq > state.lastSeq ? null : appliedHash(ctx.libraryId, author.device.deviceId, seq)
}

/** The first of them for which no pin says that the right one was taken. */
export function forkInTaken(reading: Reading, contested: readonly number[]): number | null {
  const { ctx, author, lines, state, abandonedThrough } = reading
  const { libraryId, chain } = ctx
  const { deviceId } = author.device
  const taken = (seq: number) => takenHash(reading, seq)
  for (const seq of contested) {
    const pin = boundaryFor(chain, deviceId, seq)
    if (pin ? !pinnedRunsThrough(lines, seq, pin, taken) : reading.isActive) return seq
  }
  return offPinnedChain(libraryId, chain, deviceId, state.lastSeq, abandonedThrough)
}

/** The line whose turn it is; null where there is none, or none that can be relied on. */
export function nextLine(reading: Reading): IndexedLine | null {
  const { ctx, author, lines, state, isActive } = reading
  const seq = state.lastSeq + 1
  const pin = boundaryFor(ctx.chain, author.device.deviceId, seq)
  const candidates = lines.get(seq)
  if (!candidates) {
    if (skipAbandoned(reading)) return nextLine(reading)
    if ((isActive || pin) && reading.highestSeq > seq) waitFor(reading, seq)
    return null
  }
  const linked = candidates.filter(({ prev }) => state.lastHash === null || prev === state.lastHash)
  if (linked.length === 0) {
    if (skipAbandoned(reading)) return nextLine(reading)
    if (isActive || pin) noteFork(reading, seq)
    return null
  }
  if (pin) return pinnedLine(reading, seq, pin)
  if (linked.length === 1) return linked[0]
  if (isActive) noteFork(reading, seq)
  return null
}

function pinnedLine(reading: Reading, seq: number, pin: VerifiedBoundary): IndexedLine | null {
  if (!reading.pinned.has(seq)) {
    const segment = pinnedSegment(reading.lines, seq, pin)
    if (typeof segment === 'string') {
      if (skipAbandoned(reading)) return nextLine(reading)
      if (segment === 'gap') waitFor(reading, seq)
      else noteFork(reading, pin.seq)
      return null
    }
    reading.pinned = segment
  }
  const line = reading.pinned.get(seq)!
  const { lastHash } = reading.state
  if (lastHash === null || line.prev === lastHash) return line
  noteFork(reading, seq)
  return null
}

/** The member list may have given up waiting for some lines: then reading goes on after them. */
function skipAbandoned(reading: Reading): boolean {
  const { ctx, author, state, abandonedThrough } = reading
  if (abandonedThrough <= state.lastSeq) return false
  reading.state = { ...state, lastSeq: abandonedThrough, lastHash: null }
  saveApplied(getDb(), ctx.libraryId, author.device.deviceId, reading.state)
  return true
}

export function waitFor(reading: Reading, seq: number) {
  const { ctx, view, author } = reading
  reading.isCaughtUp = false
  noteGap(ctx, author.device.deviceId, seq, author.pc, view.isPrimary)
}

export function noteFork(reading: Reading, seq: number) {
  const { ctx, author, state } = reading
  const { deviceId } = author.device
  reading.isForked = true
  // Once it is off the list, neither copy writes any more.
  if (reading.isActive) {
    const message = SYNC_MESSAGES.fork({ pc: author.pc })
    raiseIssue(ctx.libraryId, 'fork', deviceId, message, String(seq))
  } else clearIssue(ctx.libraryId, 'fork', deviceId)
  const gap = gapOf(ctx.libraryId, deviceId)
  if (gap !== null && gap <= state.lastSeq) clearGap(ctx.libraryId, deviceId)
}
