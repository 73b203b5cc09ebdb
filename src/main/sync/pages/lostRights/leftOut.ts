/**
 * The last words of a computer that was removed may be nowhere else. Nobody takes them by themselves, since a thief may
 * have written them; but the approving computer tells its person, who can take them in.
 */

import { cutText } from '../../../../shared/cutText.ts'
import { getDb } from '../../../storage/database.ts'
import type { Row } from '../../../storage/records.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import { afterTime } from '../../../storage/schema/partTimes.ts'
import { readSetting, writeSetting } from '../../../storage/settingRows.ts'
import { historyHas, isForHistory, versionHeld } from '../../changes/belongings/versions.ts'
import { plainValue, readItemRow } from '../../changes/items/columns.ts'
import { isItemKind, KINDS } from '../../changes/items/kinds.ts'
import type { ItemKey } from '../../changes/items/outbox.ts'
import {
  bringsWords,
  hasParts,
  heldTimes,
  type PartedKind,
  partsOf,
  sentTimes,
} from '../../changes/items/partTimes.ts'
import type { ChangePayload } from '../../changes/items/payload.ts'
import { payloadHash } from '../../changes/items/payloadHash.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { hashHex } from '../../format/crypto.ts'
import { PAGE_FILE_RE } from '../../format/layout.ts'
import type { ListedFile } from '../../host.ts'
import { approvingDeviceOf, deviceIsActive, type ListedDevice } from '../../members/record.ts'
import { clearIssue, raiseIssue } from '../../store/issues.ts'
import { SYNC_MESSAGES } from '../../texts/messages.ts'
import { type Author, authorOf, type ListView } from '../others/listView.ts'
import { memory } from '../others/pageIndex.ts'
import { gapOf } from '../others/readState.ts'
import { nameOfItem } from '../own/writeOutbox.ts'
import { type LateLine, leftLongAgo, untakenLines } from './lateLines.ts'
import { underOtherIds } from './movedByRemoved.ts'

type Seen = {
  /** How a computer's pages, and the items of which its late lines speak, were when they were looked at. */
  state: string
  items: readonly ItemKey[]
  /** What a notice named that was taken in. */
  taken: string | null
}

/** Stands in `state` once the person doesn't want them. Else each further line of that computer would ask again. */
const LEAVE_OUT = 'leave out'
const MOST_ITEMS = 100
const NAME_LENGTH = 60
const seenSetting = (libraryId: string) => `internal:leftOut:${libraryId}`
const readSeen = (libraryId: string) =>
  (readSetting(seenSetting(libraryId)) ?? {}) as Record<string, Seen>

const isLeftOut = (libraryId: string, deviceId: string) =>
  readSeen(libraryId)[deviceId]?.state === LEAVE_OUT

/** `files` are all of the folder's. */
export async function tellLeftOut(ctx: PassContext, view: ListView, files: readonly ListedFile[]) {
  const { libraryId, device } = ctx
  if (approvingDeviceOf(view.head) !== device.deviceId) {
    // The one that approves tells it now, and this one anew if it ever does again, but for what it was to leave out.
    clearIssue(libraryId, 'left-out')
    const seen = Object.entries(readSeen(libraryId))
    const stays = seen.filter(([, { state }]) => state === LEAVE_OUT)
    if (stays.length < seen.length) writeSetting(seenSetting(libraryId), Object.fromEntries(stays))
    return
  }
  for (const { deviceId } of view.head.members.flatMap(({ devices }) => devices)) {
    const author = authorOf(view, deviceId)!
    const isOut = !deviceIsActive(author.member, author.device)
    if (!isOut || gapOf(libraryId, deviceId) !== null) continue
    const pages = files.filter(({ path }) => PAGE_FILE_RE.exec(path)?.[1] === deviceId)
    if (isLeftOut(libraryId, deviceId)) continue
    const seen = readSeen(libraryId)[deviceId] as Seen | undefined
    if (seen && seen.state === stateOf(libraryId, pages, seen.items)) continue
    const found = await leftOutLines(ctx, view.me, author, pages)
    // The person may have answered meanwhile.
    if (!found || isLeftOut(libraryId, deviceId)) continue
    const { left } = found
    // Whoever only begins to approve, or has updated, isn't asked about what was never here.
    const isMissed = seen || !leftLongAgo(ctx, author) || left.some(wasHere)
    const items = isMissed ? found.items : []
    const taken = seen?.taken ?? null
    // Some of what was taken in may have no place here any more.
    const isNews = isMissed && left.length > 0 && markOf(left) !== taken
    if (isNews) tell(libraryId, view.me, author, left)
    else clearIssue(libraryId, 'left-out', deviceId)
    noteSeen(libraryId, deviceId, { state: stateOf(libraryId, pages, items), items, taken })
  }
}

/**
 * A colleague who hasn't heard of the removal yet may have brought the words here, and takes them back later. And
 * whoever is in again sends them anew.
 */
function stateOf(libraryId: string, pages: readonly ListedFile[], items: readonly ItemKey[]) {
  const db = getDb()
  const tags = pages.map(({ path, tag }) => `${path} ${tag}`)
  const times = items.map(({ kind, id }) =>
    hasParts(kind)
      ? [...heldTimes(db, libraryId, kind, id).values()].map(({ ts }) => ts).join()
      : readClock(db, libraryId, kind, id)?.ts,
  )
  return hashHex(Buffer.from([...tags, ...times].join()))
}

function wasHere({ payload }: LateLine): boolean {
  const { kind } = payload
  return (kind === 'block' || kind === 'prompt') && historyHas(getDb(), payload)
}

/**
 * `left` are those with words that this library lacks; null while some can't be had. Whoever was put out may write
 * without end: then these are the first.
 */
export async function leftOutLines(
  ctx: PassContext,
  me: ListedDevice,
  author: Author,
  files: readonly ListedFile[],
): Promise<{ left: LateLine[]; items: ItemKey[] } | null> {
  const left: LateLine[] = []
  const items = new Map<string, ItemKey>()
  const ids = new Set<string>()
  const otherIds = new Map<string, string>()
  let looked = 0
  let bytes = 0
  for await (const late of untakenLines(ctx, author, files)) {
    if (!late) return null
    const { kind, id } = late.payload
    if (isItemKind(kind) && items.size < MOST_ITEMS) items.set(id, { kind, id })
    // What follows may take the first of it back.
    if (asNews(ctx.libraryId, me, late, otherIds) || ids.has(id)) {
      ids.add(id)
      left.push(late)
      // Of what was packed, there may be a thousand times as much.
      bytes += JSON.stringify(late.payload).length
    }
    if (++looked === memory.maxLines || bytes > memory.maxBytes) break
  }
  return { left, items: [...items.values()] }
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
  noteSeen(libraryId, deviceId, { state: LEAVE_OUT, items: [], taken: null })
}

/** The next pass tells what else is left out. Null where nothing was as the notice had named it. */
export function noteTakenIn(libraryId: string, deviceId: string, named: string | null) {
  noteSeen(libraryId, deviceId, { state: '', items: [], taken: named })
}

function noteSeen(libraryId: string, deviceId: string, seen: Seen) {
  writeSetting(seenSetting(libraryId), { ...readSeen(libraryId), [deviceId]: seen })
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

/**
 * The line as it has to be to count here; null where it has no words that this library lacks. `otherIds` goes from one
 * line of a computer to the next.
 */
export function asNews(
  libraryId: string,
  me: ListedDevice,
  late: LateLine,
  otherIds: Map<string, string>,
): LateLine | null {
  const other = underOtherIds(libraryId, late, otherIds)
  const news = newsOf(libraryId, me, late)
  // It may have been taken in before.
  return news && other !== late ? newsOf(libraryId, me, other) : news
}

function newsOf(libraryId: string, me: ListedDevice, late: LateLine): LateLine | null {
  const { line, payload, author } = late
  const { kind, id, op } = payload
  if (op === 'delete' || kind === 'rating') return null
  // Everybody else would read a colleague's comment in the name of whoever takes it in.
  if (kind === 'note' && author.member.memberId !== me.member.memberId) return null
  const db = getDb()
  if (kind === 'version') return versionHeld(db, id) ? null : late
  if (!hasParts(kind)) {
    const clock = readClock(db, libraryId, kind, id)
    const isKnown = clock && (clock.ts >= line.h.ts || clock.rowHash === payloadHash(payload))
    return isKnown ? null : late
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
  // Where somebody has gone on in the item, its history takes them.
  if (times.length === 0) {
    const isKept = here && bringsWords(payload) && isForHistory(db, libraryId, payload, line.h.ts)
    return isKept && !historyHas(db, payload) ? late : null
  }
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
