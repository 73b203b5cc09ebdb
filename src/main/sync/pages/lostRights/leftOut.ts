/**
 * The last words of a computer that was removed may be nowhere else. Nobody takes them by themselves, since a thief may
 * have written them; but the approving computer tells its person, who can take them in.
 */

import { cutText } from '../../../../shared/cutText.ts'
import { getDb } from '../../../storage/database.ts'
import type { Row } from '../../../storage/records.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import { afterTime } from '../../../storage/schema/partTimes.ts'
import { deleteSetting, readSetting, writeSetting } from '../../../storage/settingRows.ts'
import { versionHeld } from '../../changes/belongings/versions.ts'
import { plainValue, readItemRow } from '../../changes/items/columns.ts'
import { KINDS } from '../../changes/items/kinds.ts'
import {
  hasParts,
  heldTimes,
  type PartedKind,
  partsOf,
  sentTimes,
} from '../../changes/items/partTimes.ts'
import type { ChangePayload } from '../../changes/items/payload.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { hashHex } from '../../format/crypto.ts'
import { PAGE_FILE_RE } from '../../format/layout.ts'
import type { ListedFile } from '../../host.ts'
import { approvingDeviceOf, deviceIsActive, type ListedDevice } from '../../members/record.ts'
import { clearIssue, listIssues, raiseIssue } from '../../store/issues.ts'
import { SYNC_MESSAGES } from '../../texts/messages.ts'
import { type Author, authorOf, type ListView } from '../others/listView.ts'
import { memory } from '../others/pageIndex.ts'
import { appliedState, gapOf } from '../others/readState.ts'
import { nameOfItem } from '../own/writeOutbox.ts'
import { type LateLine, untakenLines } from './lateLines.ts'

/** By computer, the state in which its pages were looked at, or what a notice named that was taken in. */
type Seen = Record<string, string>

/** In place of that: whoever was put out could write on, and would ask again and again. */
const LEAVE_OUT = 'leave out'
const NAME_LENGTH = 60
const seenSetting = (libraryId: string) => `internal:leftOut:${libraryId}`
const readSeen = (libraryId: string) => readSetting(seenSetting(libraryId)) as Seen | null

/** `files` are all of the folder's. */
export async function tellLeftOut(ctx: PassContext, view: ListView, files: readonly ListedFile[]) {
  const { libraryId, device } = ctx
  if (approvingDeviceOf(view.head) !== device.deviceId) {
    // The one that approves tells it now, and this one anew if it ever does again.
    clearIssue(libraryId, 'left-out')
    if (readSeen(libraryId)) deleteSetting(seenSetting(libraryId))
    return
  }
  for (const { deviceId } of view.head.members.flatMap(({ devices }) => devices)) {
    const author = authorOf(view, deviceId)!
    const isOut = !deviceIsActive(author.member, author.device)
    if (!isOut || gapOf(libraryId, deviceId) !== null) continue
    const pages = files.filter(({ path }) => PAGE_FILE_RE.exec(path)?.[1] === deviceId)
    const state = stateOf(libraryId, author, pages)
    const seen = readSeen(libraryId)?.[deviceId]
    if (seen === state || seen === LEAVE_OUT) continue
    const left = await leftOutLines(ctx, view.me, author, pages)
    if (!left) continue
    // Some of what was taken in may have no place here any more.
    if (left.length > 0 && markOf(left) !== seen) tell(libraryId, view.me, author, left)
    else clearIssue(libraryId, 'left-out', deviceId)
    noteSeen(libraryId, deviceId, stateOf(libraryId, author, pages))
  }
}

function stateOf(libraryId: string, { member, device }: Author, pages: readonly ListedFile[]) {
  const tags = pages.map(({ path, tag }) => `${path} ${tag}`)
  const isTold = listIssues(libraryId).some(
    ({ code, key }) => code === 'left-out' && key === device.deviceId,
  )
  // Whoever is back under new keys sends the same words again.
  const read = member.devices.map(({ deviceId }) => appliedState(libraryId, deviceId).lastSeq)
  return hashHex(Buffer.from([...tags, ...(isTold ? read : [])].join()))
}

/**
 * Those with words that this library lacks; null while some can't be had. Whoever was put out may write without end:
 * then these are the first.
 */
export async function leftOutLines(
  ctx: PassContext,
  me: ListedDevice,
  author: Author,
  files: readonly ListedFile[],
): Promise<LateLine[] | null> {
  const left: LateLine[] = []
  const ids = new Set<string>()
  let looked = 0
  let bytes = 0
  for await (const late of untakenLines(ctx, author, files)) {
    if (!late) return null
    const { id } = late.payload
    // What follows may take the first of it back.
    if (ids.has(id) || asNews(ctx.libraryId, me, late)) {
      ids.add(id)
      left.push(late)
      bytes += late.line.c.length
    }
    if (++looked === memory.maxLines || bytes > memory.maxBytes) break
  }
  return left
}

function tell(libraryId: string, me: ListedDevice, author: Author, left: readonly LateLine[]) {
  const { pc, name, member, device } = author
  const names = left.flatMap(({ payload }) => nameOfItem(payload.row) ?? [])
  const message = SYNC_MESSAGES.leftOut({
    by: member.memberId === me.member.memberId ? pc : name,
    names: [...new Set(names)].map((called) => cutText(called, NAME_LENGTH)),
  })
  raiseIssue(libraryId, 'left-out', device.deviceId, message, markOf(left))
}

/** The person doesn't want them, nor what comes after them. */
export function leaveOut(libraryId: string, deviceId: string) {
  noteSeen(libraryId, deviceId, LEAVE_OUT)
}

/** The next pass tells what else is left out. Null where nothing was as the notice had named it. */
export function noteTakenIn(libraryId: string, deviceId: string, named: string | null) {
  noteSeen(libraryId, deviceId, named ?? '')
}

function noteSeen(libraryId: string, deviceId: string, state: string) {
  writeSetting(seenSetting(libraryId), { ...readSeen(libraryId), [deviceId]: state })
}

/** Stands for these very lines, in their order. */
function markOf(lines: readonly LateLine[]): string {
  return lines.reduce((mark, { line }) => markWith(mark, line), '')
}

function markWith(mark: string, { s }: LateLine['line']): string {
  return hashHex(Buffer.from(mark + s))
}

/** Those that a notice has named: whoever was put out may have written on since. Null if others came in between. */
export function linesUpTo(lines: readonly LateLine[], named: string): LateLine[] | null {
  let mark = ''
  const last = lines.findIndex(({ line }) => {
    mark = markWith(mark, line)
    return mark === named
  })
  return last === -1 ? null : lines.slice(0, last + 1)
}

/** The line as it has to be to count here; null where it has no words that this library lacks. */
export function asNews(libraryId: string, me: ListedDevice, late: LateLine): LateLine | null {
  const { line, payload, author } = late
  const { kind, id, op } = payload
  if (op === 'delete' || kind === 'rating') return null
  // Everybody else would read a colleague's comment in the name of whoever takes it in.
  if (kind === 'note' && author.member.memberId !== me.member.memberId) return null
  const db = getDb()
  if (kind === 'version') return versionHeld(db, id) ? null : late
  if (!hasParts(kind)) {
    const clock = readClock(db, libraryId, kind, id)
    return clock && clock.ts >= line.h.ts ? null : late
  }
  const here = readClock(db, libraryId, kind, id) && readItemRow(db, kind, id)
  const held = heldTimes(db, libraryId, kind, id)
  const sent = sentTimes(kind, payload, line.h)
  const times = partsOf(kind).flatMap(([part, columns]) => {
    const { ts, isNew } = sent.get(part)!
    // Somebody may have sent the part as it was, right after that (`carriedParts.ts`).
    const since = afterTime(ts)
    if (!isNew || held.get(part)!.ts > since || (here && !differs(kind, columns, payload, here)))
      return []
    return [[part, afterTime(since)]]
  })
  if (times.length === 0) return null
  const ts = [line.h.ts, ...times.map(([, time]) => time)].sort().at(-1)!
  const changedAt = { others: line.h.ts, ...payload.changedAt, ...Object.fromEntries(times) }
  return { ...late, line: { ...line, h: { ...line.h, ts } }, payload: { ...payload, changedAt } }
}

function differs(
  kind: PartedKind,
  columns: readonly string[],
  { row }: ChangePayload,
  here: Row,
): boolean {
  return columns.some(
    (column) =>
      Object.hasOwn(row, column) && plainValue(KINDS[kind], column, here[column]) !== row[column],
  )
}
