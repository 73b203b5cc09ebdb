/**
 * Takes in what another computer has changed. Its lines are taken one by one, in the order of their
 * numbers: each must name the one before by its hash. A line that is taken is never taken again, also
 * when it wasn't applied; where one is missing or can't be told yet, reading waits.
 */

import { getDb, isDbOpen } from '../../../storage/database.ts'
import { diskProblem } from '../../../storage/diskProblems.ts'
import { holdAside } from '../../../storage/longTransaction.ts'
import { withTransaction } from '../../../storage/transactions.ts'
import { isChangeTime } from '../../changes/items/clocks.ts'
import { resendFor } from '../../changes/items/outbox.ts'
import type { ChangePayload } from '../../changes/items/payload.ts'
import type { PassContext, PassNotes } from '../../folder/passContext.ts'
import { PAGE_FILE_RE } from '../../format/layout.ts'
import { type ChangeLine, utcDay } from '../../format/pages.ts'
import type { ListedFile } from '../../host.ts'
import { authorRole, boundaryFor } from '../../members/authority.ts'
import { deviceIsActive } from '../../members/record.ts'
import { letOthersIn, SLICE_MS, StoppedError } from '../../slices.ts'
import { noteInStep } from '../../store/inStep.ts'
import { clearIssue, clearIssuesWithPrefix, raiseIssue } from '../../store/issues.ts'
import { SYNC_MESSAGES } from '../../texts/messages.ts'
import {
  applyLine,
  applyLongSlice,
  applySlice,
  type LineSaid,
  noteRejected,
  readAllowed,
} from './applyLine.ts'
import {
  contestedLines,
  forkInTaken,
  nextLine,
  noteFork,
  type Reading,
  waitFor,
} from './lineOrder.ts'
import type { Author, ListView } from './listView.ts'
import {
  forgetIndex,
  type IndexedLine,
  indexPages,
  type PageBytes,
  type PageIndex,
  type Turn,
} from './pageIndex.ts'
import { cacheTag } from './pageTags.ts'
import { appliedState, clearGap, clearStuck, noteStuck, saveApplied } from './readState.ts'
import { keepUntilNearer, noteCollisions, refuseLive, rejudgeRefused } from './refusedLines.ts'

const DAY_MS = 24 * 60 * 60 * 1000

/** `files` are the pages that have changed, in their order. */
export async function readDevice(
  ctx: PassContext,
  view: ListView,
  author: Author,
  files: readonly ListedFile[],
  notes: PassNotes,
) {
  const { libraryId } = ctx
  const { deviceId } = author.device
  const { pages, bytes } = await indexPages(ctx, author.device, files, notes, turnOf(ctx, author))
  const reading = beginReading(ctx, view, author, pages, bytes)
  const { lastSeq } = reading.state
  const contested = contestedLines(reading)
  const fork = forkInTaken(reading, contested)
  if (fork !== null || contested.length > 0) sendForCopy(reading)
  if (fork !== null) return noteFork(reading, fork)
  const isDone = await takeLines(reading).catch((error) => {
    // The program closes in the middle of many pages: those behind it needn't be checked again.
    if (error instanceof StoppedError && isDbOpen()) settlePages(reading, pages)
    throw error
  })
  if (!isDone) return
  if (reading.state.lastSeq > lastSeq && pages.some((page) => page.isPutOff)) {
    const left = pages.filter((page) => !isUsedUp(reading, page)).map(({ file }) => file)
    settlePages(reading, pages)
    return readDevice(ctx, view, author, left, notes)
  }
  clearStuck(libraryId, deviceId)
  if (reading.isForked) return

  await rejudgeRefused(ctx, view, author, reading.state.lastSeq)
  // What readers write is sent anew once their role allows it.
  if (author.member.role !== 'reader') {
    clearIssuesWithPrefix(libraryId, 'not-allowed', [asReader(author)])
  }
  if (reading.isCaughtUp) clearGap(libraryId, deviceId)
  if (!reading.isRecordMissing) clearIssue(libraryId, 'record-waiting', deviceId)
  if (reading.isClockAhead) {
    raiseIssue(libraryId, 'clock', deviceId, SYNC_MESSAGES.clock({ pc: author.pc }))
  } else if (reading.isClockAhead === false) clearIssue(libraryId, 'clock', deviceId)
  clearIssue(libraryId, 'fork', deviceId)
  if (!reading.hasAlteredLine && !pages.some((page) => page.isAltered)) {
    clearIssuesWithPrefix(libraryId, 'altered', [`${deviceId}#`])
  }
  settlePages(reading, pages)
}

function turnOf({ libraryId, chain }: PassContext, { device }: Author): Turn {
  const { lastSeq } = appliedState(libraryId, device.deviceId)
  const after = Math.max(lastSeq, device.abandonedThrough ?? 0)
  return { after, pin: boundaryFor(chain, device.deviceId, lastSeq + 1)?.seq ?? 0 }
}

function beginReading(
  ctx: PassContext,
  view: ListView,
  author: Author,
  pages: readonly PageIndex[],
  bytes: PageBytes,
): Reading {
  const lines = new Map<number, IndexedLine[]>()
  for (const line of pages.flatMap((page) => page.lines)) {
    const others = lines.getOrInsertComputed(line.seq, () => [])
    if (!others.some(({ hash }) => hash === line.hash)) others.push(line)
  }
  return {
    ctx,
    view,
    author,
    isActive: deviceIsActive(author.member, author.device),
    abandonedThrough: author.device.abandonedThrough ?? 0,
    now: ctx.now(),
    lines,
    highestSeq: [...lines.keys(), ...pages.map(({ firstSeq }) => firstSeq)].reduce(
      (a, b) => Math.max(a, b),
      0,
    ),
    bytes,
    state: appliedState(ctx.libraryId, author.device.deviceId),
    pinned: new Map(),
    lastRead: null,
    isCaughtUp: true,
    isForked: false,
    hasAlteredLine: false,
    isRecordMissing: false,
    isClockAhead: null,
  }
}

/**
 * Two copies of a computer write. What one of them said, only those know that read it before the lines of
 * the other came: so they send it.
 */
function sendForCopy({ ctx: { libraryId }, view: { me }, author: { device } }: Reading) {
  if (me.member.role === 'reader') return
  withTransaction(getDb(), () => resendFor(getDb(), libraryId, (id) => id === device.deviceId))
}

/** Where so many lines are new, they are stored by long writes. */
export const longRead = { minLines: 3000 }

/** Tells whether it came to its end; where a change can't be applied, it stops before that one. */
async function takeLines(reading: Reading): Promise<boolean> {
  const areMany = reading.highestSeq - reading.state.lastSeq >= longRead.minLines
  if (areMany) noteInStep(reading.ctx.libraryId, false)
  return areMany ? holdAside(() => takeInSlices(reading, 'long')) : takeInSlices(reading, 'short')
}

async function takeInSlices(reading: Reading, first: 'long' | 'short'): Promise<boolean> {
  const { ctx, author, bytes } = reading
  const { deviceId } = author.device
  const readState = () => {
    reading.state = appliedState(ctx.libraryId, deviceId)
  }
  let slices: 'long' | 'short' | 'one by one' = first
  while (nextLine(reading)) {
    let unloaded = ''
    const step = () => {
      const next = nextLine(reading)
      const line = next && bytes.lineAt(next)
      if (next && !line) unloaded = next.path
      return next !== null && line !== null && takeLine(reading, next, line)
    }
    let isMore: boolean
    try {
      const long = slices === 'long' ? await applyLongSlice(ctx, readState, step) : null
      if (slices === 'long' && long === null) {
        readState()
        slices = 'short'
      }
      isMore = long ?? applySlice(ctx, step, slices === 'one by one' ? 1 : undefined)
    } catch (error) {
      // The program may have closed the library meanwhile.
      await letOthersIn()
      if (diskProblem(error)) throw error
      readState()
      if (slices === 'one by one') {
        noteStuck(ctx.libraryId, deviceId, reading.state.lastSeq + 1, author.pc, error)
        return false
      }
      // The lines before the one that failed were undone with it.
      slices = 'one by one'
      isMore = true
    }
    if (unloaded) isMore = await bytes.load(unloaded)
    if (!isMore) break
    await letOthersIn()
  }
  return true
}

/** False where the line has to wait. */
function takeLine(reading: Reading, at: IndexedLine, line: ChangeLine): boolean {
  const { ctx, view, author, state } = reading
  const { seq, record, epoch, ts } = line.h
  const version = view.seen.get(record)
  if (!version) {
    waitFor(reading, seq)
    reading.isRecordMissing = true
    const { deviceId } = author.device
    raiseIssue(ctx.libraryId, 'record-waiting', deviceId, SYNC_MESSAGES.waitingForRecord)
    return false
  }
  if (epoch > version.keyring.epoch) return noteAltered(reading, seq)

  const { standing, forkEpoch } = view.standing(record)
  const isOffChain = standing !== 'chain' && epoch > forkEpoch
  if (isOffChain && standing !== 'losing') {
    reading.isCaughtUp = false
    return false
  }
  noteClock(reading, at, ts)
  const began = performance.now()
  const payload = isOffChain ? 'cut off' : saidIn(reading, at, line)
  // To store what was long to read takes as long again: others get their turn before.
  if (performance.now() - began > SLICE_MS) return true
  if (payload === 'closed') return noteAltered(reading, seq)
  if (payload === 'refused') noteRejected(ctx.libraryId, author)
  else if (payload === 'not allowed') noteNotAllowed(reading, at)
  else if (payload === 'too early') keepUntilNearer(ctx, author, at, ts)
  else if (payload !== 'cut off') applyAllowed(reading, at, line, payload)

  const time = isChangeTime(ts) ? ts : null
  reading.state = {
    lastSeq: seq,
    lastHash: at.hash,
    maxEpoch: Math.max(state.maxEpoch, epoch),
    lastTs: laterOf(state.lastTs, time),
  }
  saveApplied(getDb(), ctx.libraryId, author.device.deviceId, reading.state, at)
  return true
}

function saidIn(reading: Reading, { hash }: IndexedLine, line: ChangeLine): LineSaid {
  if (reading.lastRead?.hash !== hash) {
    reading.lastRead = { hash, said: readAllowed(reading.ctx, reading.view, line) }
  }
  return reading.lastRead.said
}

function noteNotAllowed({ ctx, view, author, now }: Reading, at: IndexedLine) {
  const { libraryId, chain } = ctx
  const { deviceId } = author.device
  const message = SYNC_MESSAGES.notAllowed({ name: author.name })
  const whose = authorRole(chain, deviceId, at.seq) === 'reader' ? asReader(author) : deviceId
  raiseIssue(libraryId, 'not-allowed', `${whose}:${utcDay(now)}`, message)
  if (!boundaryFor(chain, deviceId, at.seq)) refuseLive(ctx, view, author, at)
}

function asReader({ device }: Author): string {
  return `${device.deviceId}:reader`
}

function applyAllowed(
  { ctx, view, author }: Reading,
  at: IndexedLine,
  line: ChangeLine,
  payload: ChangePayload,
) {
  const result = applyLine(ctx, view, author, line, payload)
  noteCollisions(ctx, author, at, payload, line.h.ts, result)
}

/**
 * A time that is ahead may only follow from the item's last one, which another computer gave it. The page
 * has the day that its own computer took it for.
 */
function noteClock(reading: Reading, { path }: IndexedLine, ts: string) {
  const isPageAhead = PAGE_FILE_RE.exec(path)![2].slice(0, 10) > utcDay(reading.now)
  if (!isPageAhead) reading.isClockAhead = false
  else if (Date.parse(ts) - reading.now.getTime() > DAY_MS) reading.isClockAhead = true
}

function laterOf(a: string | null, b: string | null): string | null {
  return a === null || (b !== null && b > a) ? b : a
}

function noteAltered(reading: Reading, seq: number): false {
  const { ctx, author } = reading
  reading.isCaughtUp = false
  reading.hasAlteredLine = true
  const key = `${author.device.deviceId}#${seq}`
  raiseIssue(ctx.libraryId, 'altered', key, SYNC_MESSAGES.altered, key)
  return false
}

/** What is in order and used up isn't read again until it changes. */
function settlePages(reading: Reading, pages: readonly PageIndex[]) {
  const { ctx } = reading
  const usedUp = pages.filter((page) => isUsedUp(reading, page))
  if (usedUp.length === 0) return
  withTransaction(getDb(), () => {
    for (const { file } of usedUp) {
      cacheTag(ctx.libraryId, file.path, file.tag)
      forgetIndex(ctx, file.path)
    }
  })
}

function isUsedUp({ state }: Reading, page: PageIndex): boolean {
  const { file, size, lines, hasHeader, isAltered, isCutOff, isPutOff } = page
  // Some cloud programs give a file its size and time first. Where it has changed between being
  // listed and being read, its tag belongs to other bytes.
  if (isPutOff || isCutOff || size !== file.size) return false
  const isClean = hasHeader && !isAltered
  return lines.length === 0 || (isClean && lines.every(({ seq }) => seq <= state.lastSeq))
}
