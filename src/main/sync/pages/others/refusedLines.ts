/**
 * Lines that were taken without being applied, and may be yet: the author's role didn't allow them,
 * their item lay in another library here, or their time is far ahead. Only their places are kept; the
 * lines stay in their pages.
 */

import { parseJson } from '../../../../shared/json/parseJson.ts'
import { getDb } from '../../../storage/database.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import { isFarAhead } from '../../../storage/remembered/recall.ts'
import type { ItemKey } from '../../changes/items/outbox.ts'
import type { Applied, ChangePayload } from '../../changes/items/payload.ts'
import { itemsOf, otherLibraryOf } from '../../changes/moved/collisions.ts'
import type { ItemInTheWay } from '../../changes/twice/ownIds.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { limits } from '../../format/layout.ts'
import { type ChangeLine, isChangeLine, sHash } from '../../format/pages.ts'
import { versionHash } from '../../format/records.ts'
import { boundaryFor } from '../../members/authority.ts'
import { inSlices, letOthersIn } from '../../slices.ts'
import { clearIssue, raiseIssue } from '../../store/issues.ts'
import { SYNC_MESSAGES } from '../../texts/messages.ts'
import { applyLine, applySlice, readAllowed } from './applyLine.ts'
import { type Author, authorOf, type ListView } from './listView.ts'
import { appliedHash } from './readState.ts'
import { isTakenLine, linesOfPage } from './takenLines.ts'

/** Where a line was taken. */
type LinePlace = { seq: number; hash: string; path: string }

type RefusedLine = {
  seq: number
  /** Older versions kept the whole line; else it is empty. */
  line: string
  path: string | null
  /** The member list by which it was judged, the item that was in its way, or the time that it waits for. */
  judgedHead: string | null
}

const IN_THE_WAY = 'in the way: '
const UNTIL = 'until: '

/** A live line is judged again by each new member list. Beyond a limit, no more are remembered. */
export function refuseLive(ctx: PassContext, { head }: ListView, author: Author, at: LinePlace) {
  const { deviceId } = author.device
  const { others } = getDb()
    .prepare(`
      SELECT count(*) AS others FROM sync_refused_live
      WHERE library_id = ? AND device_id = ? AND seq <> ?
        AND judged_head NOT GLOB ? AND judged_head NOT GLOB ?`)
    .get(ctx.libraryId, deviceId, at.seq, `${IN_THE_WAY}*`, `${UNTIL}*`) as { others: number }
  if (others < limits.refusedPerDevice) keepLine(ctx, deviceId, at, versionHash(head))
}

/** Its time is so far ahead that it waits until that is nearer. Nobody has that many by mistake. */
export function keepUntilNearer(ctx: PassContext, author: Author, at: LinePlace, ts: string) {
  const { deviceId } = author.device
  const { others } = getDb()
    .prepare(`
      SELECT count(*) AS others FROM sync_refused_live
      WHERE library_id = ? AND device_id = ? AND seq <> ? AND judged_head GLOB ?`)
    .get(ctx.libraryId, deviceId, at.seq, `${UNTIL}*`) as { others: number }
  if (others < limits.farAheadPerDevice) keepLine(ctx, deviceId, at, `${UNTIL}${ts}`)
}

/** For a line that was taken, whatever became of it. */
export function noteCollisions(
  ctx: PassContext,
  author: Author,
  at: LinePlace,
  payload: ChangePayload,
  ts: string,
  result: Applied,
) {
  if (result === 'collision') keepAside(ctx, author, at, payload, ts)
  // An older deletion says nothing of what has come back since.
  else if (payload.op === 'delete' && result === 'applied') forgetAside(ctx, payload)
}

/**
 * The item moved here from another library, and this computer hasn't heard yet that it left that one.
 * What is older than its leaving is over.
 */
function keepAside(
  ctx: PassContext,
  author: Author,
  at: LinePlace,
  payload: ChangePayload,
  ts: string,
) {
  const { libraryId } = ctx
  const item: ItemKey =
    itemsOf(payload).find((item) => otherLibraryOf(getDb(), libraryId, item)) ?? payload
  const left = readClock(getDb(), libraryId, item.kind, item.id)
  // Marks go where the item went, by a line of that library.
  const isMark = payload.kind === 'rating' || payload.kind === 'favorite'
  if (left && (isMark || ts <= left.ts)) return
  const key = itemKey(item)
  const place = otherLibraryOf(getDb(), libraryId, item)
  // What hangs on the item has lines of its own.
  const about = payload.kind === item.kind ? '' : `:${payload.kind}`
  const judgedHead = `${IN_THE_WAY}${key}:${place}${about}`
  keepLine(ctx, author.device.deviceId, at, judgedHead)
  // Only a person's own computers send versions. Each is another one, and nobody misses them meanwhile.
  if (payload.kind === 'version') return
  keepNewest(ctx, author, judgedHead, payload.kind)
  const message = SYNC_MESSAGES.idInOtherLibrary({ name: author.name })
  raiseIssue(libraryId, 'id-collision', key, message)
}

/** Each has the whole item or file, and every pass looks at them all. */
function keepNewest(
  { libraryId }: PassContext,
  { device: { deviceId } }: Author,
  judgedHead: string,
  kind: ChangePayload['kind'],
) {
  const most = kind === 'skillFile' ? limits.asideFiles : limits.asidePerItem
  getDb()
    .prepare(`
      DELETE FROM sync_refused_live
      WHERE library_id = :libraryId AND device_id = :deviceId AND judged_head = :judgedHead
        AND seq <= (
          SELECT seq FROM sync_refused_live
          WHERE library_id = :libraryId AND device_id = :deviceId AND judged_head = :judgedHead
          ORDER BY seq DESC LIMIT 1 OFFSET :most)`)
    .run({ libraryId, deviceId, judgedHead, most })
}

/** The item has left the library: what was kept aside for it will never be applied. */
function forgetAside({ libraryId }: PassContext, item: ItemKey) {
  getDb()
    .prepare(`
      DELETE FROM sync_refused_live WHERE library_id = :libraryId
        AND (judged_head = :head OR judged_head >= :head || ':' AND judged_head < :head || ';')`)
    .run({ libraryId, head: `${IN_THE_WAY}${itemKey(item)}` })
  clearIssue(libraryId, 'id-collision', itemKey(item))
}

/** The libraries with changes of items that lay in another one here. */
export function librariesWithCollisions(): string[] {
  return getDb()
    .prepare('SELECT DISTINCT library_id AS id FROM sync_refused_live WHERE judged_head GLOB ?')
    .all(`${IN_THE_WAY}*`)
    .map(({ id }) => String(id))
}

/** What lies in other libraries here, and so keeps changes of this one from being applied. */
export function itemsInTheWay(libraryId: string): ItemInTheWay[] {
  return getDb()
    .prepare(`
      SELECT DISTINCT judged_head AS head FROM sync_refused_live
      WHERE library_id = ? AND judged_head GLOB ?`)
    .all(libraryId, `${IN_THE_WAY}*`)
    .map(({ head }) => itemInTheWay(String(head))!)
}

/**
 * What waits of blocks and prompts that lie in another library here, as far as it can be had: only when it was made.
 * `isWanted` is asked for the item and the computer before any page is read.
 */
export async function changesInTheWay(
  ctx: PassContext,
  view: ListView,
  isWanted: (item: ItemKey, deviceId: string) => boolean,
): Promise<ChangeInTheWay[]> {
  const changes: ChangeInTheWay[] = []
  const pause = inSlices()
  for (const { deviceId } of view.head.members.flatMap(({ devices }) => devices)) {
    const author = authorOf(view, deviceId)!
    const waiting = refusedLines(ctx, author).filter(({ judgedHead }) => {
      const item = itemInTheWay(judgedHead)
      return item && isWanted(item, deviceId)
    })
    for (const [path, refused] of Map.groupBy(waiting, ({ path }) => path)) {
      const numbers = new Set(refused.map(({ seq }) => seq))
      for (const line of (path && (await linesOfPage(ctx, path))) || []) {
        if (!numbers.has(line.h.seq) || !isTakenLine(ctx, author, line)) continue
        await pause()
        const payload = readAllowed(ctx, view, line)
        if (typeof payload !== 'object') continue
        const { kind } = payload
        if (kind !== 'block' && kind !== 'prompt') continue
        changes.push({ h: line.h, payload: { ...payload, kind, row: {} } })
      }
    }
  }
  return changes
}

type ChangeInTheWay = {
  h: ChangeLine['h']
  payload: ChangePayload & { kind: 'block' | 'prompt' }
}

/** Applies what has become possible since it was refused. `lastSeq` is how far the author was read. */
export async function rejudgeRefused(
  ctx: PassContext,
  view: ListView,
  author: Author,
  lastSeq: number,
) {
  const judged = new Set<number>()
  for (;;) {
    const free = new Map<string, boolean>()
    const isFree = (head: string) => free.getOrInsertComputed(head, () => isOutOfTheWay(ctx, head))
    const due = refusedLines(ctx, author).filter(
      (refused) => !judged.has(refused.seq) && isDue(ctx, author, refused, lastSeq, isFree),
    )
    if (due.length === 0) return
    for (const { seq } of due) judged.add(seq)
    // An item that comes makes room for what hangs on it.
    await judgeAllAgain(ctx, view, author, due)
  }
}

async function judgeAllAgain(
  ctx: PassContext,
  view: ListView,
  author: Author,
  due: readonly RefusedLine[],
) {
  for (const [path, group] of Map.groupBy(due, ({ line, path }) => (line === '' ? path : null))) {
    const lines = path === null ? group.flatMap(storedLine) : await linesOfPage(ctx, path)
    let next = 0
    const step = () => {
      const refused = group[next++]
      const line = lines?.find(
        (line) => line.h.seq === refused.seq && isTakenLine(ctx, author, line),
      )
      // A page without its line is asked again: cloud programs also bring back old states.
      if (line) judgeAgain(ctx, view, author, refused, line)
      return next < group.length
    }
    while (applySlice(ctx, step)) await letOthersIn()
  }
}

function judgeAgain(
  ctx: PassContext,
  view: ListView,
  author: Author,
  refused: RefusedLine,
  line: ChangeLine,
) {
  const { deviceId } = author.device
  const at = { seq: line.h.seq, hash: sHash(line.s), path: refused.path ?? '' }
  forgetLine(ctx, deviceId, at.seq)
  const boundary = boundaryFor(ctx.chain, deviceId, at.seq)
  if (boundary && appliedHash(ctx.libraryId, deviceId, boundary.seq) !== boundary.hash) return
  const payload = readAllowed(ctx, view, line)
  if (payload === 'not allowed' && !boundary) refuseLive(ctx, view, author, at)
  if (payload === 'too early') keepUntilNearer(ctx, author, at, line.h.ts)
  if (typeof payload === 'string') return
  const inTheWay = itemInTheWay(refused.judgedHead)
  if (inTheWay) clearIssue(ctx.libraryId, 'id-collision', itemKey(inTheWay))
  const result = applyLine(ctx, view, author, line, payload)
  noteCollisions(ctx, author, at, payload, line.h.ts, result)
}

function isDue(
  { chain, now }: PassContext,
  { device: { deviceId } }: Author,
  { seq, judgedHead }: RefusedLine,
  lastSeq: number,
  isFree: (judgedHead: string) => boolean,
): boolean {
  const isEarly = judgedHead?.startsWith(UNTIL)
  if (isEarly && isFarAhead(judgedHead!.slice(UNTIL.length), now())) return false
  // Whether a pinned line counts is known once all up to its pin has been read.
  const boundary = boundaryFor(chain, deviceId, seq)
  if (boundary && boundary.seq > lastSeq) return false
  if (isEarly) return true
  if (judgedHead?.startsWith(IN_THE_WAY)) return isFree(judgedHead)
  return boundary !== null || judgedHead !== versionHash(chain.at(-1)!)
}

function isOutOfTheWay({ libraryId }: PassContext, judgedHead: string): boolean {
  const item = itemInTheWay(judgedHead)!
  const place = otherLibraryOf(getDb(), libraryId, item)
  return place === null || (item.place !== undefined && place !== item.place)
}

function itemInTheWay(judgedHead: string | null): ItemInTheWay | null {
  if (!judgedHead?.startsWith(IN_THE_WAY)) return null
  const [kind, id, place] = judgedHead.slice(IN_THE_WAY.length).split(':')
  return { kind: kind as ItemKey['kind'], id, place }
}

function storedLine({ line }: RefusedLine): ChangeLine | [] {
  const stored = parseJson(line)
  return isChangeLine(stored) ? stored : []
}

function refusedLines({ libraryId }: PassContext, { device }: Author): RefusedLine[] {
  return getDb()
    .prepare(`
      SELECT seq, line, path, judged_head AS judgedHead FROM sync_refused_live
      WHERE library_id = ? AND device_id = ? ORDER BY seq`)
    .all(libraryId, device.deviceId) as RefusedLine[]
}

function keepLine(
  { libraryId }: PassContext,
  deviceId: string,
  { seq, hash, path }: LinePlace,
  judgedHead: string,
) {
  getDb()
    .prepare(`
      INSERT OR REPLACE INTO sync_refused_live
        (library_id, device_id, seq, line, path, s_hash, judged_head)
      VALUES (?, ?, ?, '', ?, ?, ?)`)
    .run(libraryId, deviceId, seq, path, hash, judgedHead)
}

function forgetLine({ libraryId }: PassContext, deviceId: string, seq: number) {
  getDb()
    .prepare('DELETE FROM sync_refused_live WHERE library_id = ? AND device_id = ? AND seq = ?')
    .run(libraryId, deviceId, seq)
}

function itemKey({ kind, id }: ItemKey): string {
  return `${kind}:${id}`
}
