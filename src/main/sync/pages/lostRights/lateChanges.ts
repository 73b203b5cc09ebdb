/**
 * Dan was removed, or may only read now. What he wrote last counts as far as the member list vouches for it. This
 * computer may have read more of it before: those items are read anew, from all that counts, and those that he had made
 * go, unless something that counts is built on them. So everybody has what somebody gets who joins now.
 */

import type { DatabaseSync } from 'node:sqlite'
import { ITEM_TABLES } from '../../../library/itemState.ts'
import { getDb } from '../../../storage/database.ts'
import { getLibrary } from '../../../storage/libraries.ts'
import { MANY_ITEMS, writeWhole } from '../../../storage/longTransaction.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import type { PartTime } from '../../../storage/remembered/partTimes.ts'
import { forget, forgetItem } from '../../../storage/remembered/recall.ts'
import { readSetting, writeSetting } from '../../../storage/settingRows.ts'
import { type Steps, stepsWithoutSyncCapture } from '../../../storage/transactions.ts'
import { readItemRow } from '../../changes/items/columns.ts'
import { waitingCount, waitingRow } from '../../changes/items/outbox.ts'
import { hasParts, heldTimes, saveTimes } from '../../changes/items/partTimes.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { ZERO64 } from '../../format/layout.ts'
import { sHash } from '../../format/pages.ts'
import { type MemberListRecord, versionHash } from '../../format/records.ts'
import type { ListedFile } from '../../host.ts'
import { boundaryFor } from '../../members/authority.ts'
import { clearIssuesExcept, listIssues } from '../../store/issues.ts'
import { applyLine } from '../others/applyLine.ts'
import type { Author, ListView } from '../others/listView.ts'
import { appliedState } from '../others/readState.ts'
import { refuseLive } from '../others/refusedLines.ts'
import { isInNewPlace } from '../own/sendForDeparted.ts'
import { asOldest, type CarriedPart, carriedOf, sendAsBefore } from './carriedParts.ts'
import { aboutAny, type CountingLine, countingLines, isBelonging, lookOf } from './countingLines.ts'
import { findLate, type Late, type LateItem } from './lateItems.ts'
import { isLongAgo, type LateLine } from './lateLines.ts'
import { dropNewItems } from './newItems.ts'

/** By library, when not all could be settled: the member list, how much waited here, and the files if any was missing. */
const triedWith = new Map<string, string>()

/** Before anything else is read under a new member list. `files` are all of the folder's. */
export async function dropLateChanges(
  ctx: PassContext,
  view: ListView,
  files: readonly ListedFile[],
) {
  const { libraryId } = ctx
  const setting = `internal:lateChanges:${libraryId}`
  const list = versionHash(view.head)
  if (readSetting(setting) === list) return
  // First, what others wrote in the old folder has to be in the new one.
  if (view.me.member.role !== 'reader' && isInNewPlace(libraryId)) return
  const look = lookOf(ctx, files)
  const state = () => `${list} ${waitingCount(getDb(), libraryId)} `
  const tried = triedWith.get(libraryId)
  if (tried === state() || tried === state() + look) return

  const late = await findLate(ctx, view, formerLists(ctx, view, setting), files)
  const isWanted = late && late.items.length > 0 && aboutAny(getDb(), late.items)
  const found = late && (await countingLines(ctx, view, files, isWanted))
  const counting = found?.isWhole ? found : null
  function* steps(db: DatabaseSync): Steps<void> {
    // It may have been taken off this computer meanwhile.
    if (!getLibrary(libraryId)) return
    const items = yield* withoutWaiting(db, libraryId, view, late!.items)
    yield* readAnew(db, ctx, view, { lines: late!.lines, items }, counting!)
    if (items.length === late!.items.length) writeSetting(setting, list)
  }
  // Until all that was read lies in the folder again, everything stays as it is.
  if (late && counting) {
    const isLong = late.lines.length + counting.lines.length >= MANY_ITEMS
    await writeWhole(isLong, (db) => stepsWithoutSyncCapture(db, steps(db)))
  }
  if (readSetting(setting) !== list) triedWith.set(libraryId, state() + (counting ? '' : look))
}

/**
 * The member lists by which lines may have been judged here, from the one under which all was settled. An update takes
 * back nothing that has stood for long, unless this computer hears of the loss only now: so it begins with what was
 * heard long ago.
 */
function formerLists(
  { chain, row, now }: PassContext,
  { seen }: ListView,
  setting: string,
): MemberListRecord[][] {
  const heard = chain.slice(0, row.head_version)
  const old = heard.findLast((record) => isLongAgo(record, now()))
  // If this pass can't settle it, the next one has heard of everything.
  if (typeof readSetting(setting) !== 'string') {
    writeSetting(setting, old ? versionHash(old) : ZERO64)
  }
  const settled: MemberListRecord[] = []
  let record = seen.get(readSetting(setting) as string)
  for (; record; record = seen.get(record.prev)) settled.unshift(record)
  // Another version may count in its place by now.
  const known = new Set(settled.map(versionHash))
  const later = chain.filter((record) => !known.has(versionHash(record)))
  const lists = later.map(({ version }) => chain.slice(0, version))
  return settled.length > 0 ? [settled, ...lists] : lists
}

/**
 * An item with an edit that still waits here is settled after that was sent: the edit is this person's, and carries the
 * late text along.
 */
function* withoutWaiting(
  db: DatabaseSync,
  libraryId: string,
  { me }: ListView,
  items: readonly LateItem[],
): Steps<LateItem[]> {
  const left: LateItem[] = []
  for (const item of items) {
    const { kind, id, memberId } = item
    const isTheirs = kind === 'rating' && memberId !== me.member.memberId
    if (isTheirs || !waitingRow(db, libraryId, kind, id)) left.push(item)
    yield
  }
  return left
}

function* readAnew(
  db: DatabaseSync,
  ctx: PassContext,
  view: ListView,
  late: Late,
  counting: { lines: readonly CountingLine[]; gone: readonly Author[] },
): Steps<void> {
  const { libraryId } = ctx
  const { items } = late
  for (const line of late.lines) {
    keepIfAllowedAgain(ctx, view, line)
    yield
  }
  const told = new Set(listIssues(libraryId).map(({ key }) => key))
  const isWanted = aboutAny(db, items)
  for (const item of items) {
    forgetChanges(db, libraryId, item, counting.gone)
    yield
  }
  const lines: CountingLine[] = []
  for (const change of counting.lines) {
    const { kind, id, op } = change.payload
    yield
    if (!isWanted(change.payload)) continue
    lines.push(change)
    const isGone = isBelonging(kind) && op !== 'delete' && !readItemRow(db, kind, id)
    if (isGone) forgetItem(db, libraryId, id)
  }
  // Whoever can't send the parts as they were gets them from somebody else.
  const mayWrite = view.me.member.role !== 'reader'
  const carriedBy = yield* carriedOf(mayWrite ? late.lines : [], lines)
  const carried: CarriedPart[] = []
  for (const { author, line, payload } of lines) {
    const parts = carriedBy({ line, payload })
    applyLine(ctx, view, author, line, asOldest(payload, parts))
    for (const part of parts) carried.push(part)
    yield
  }
  for (const part of carried) {
    sendAsBefore(db, libraryId, part)
    yield
  }
  const lastTimes = counting.gone.map(
    // After a re-sync, nobody knows any more.
    ({ device }) => appliedState(libraryId, device.deviceId).lastTs ?? ctx.now().toISOString(),
  )
  yield* dropNewItems(db, libraryId, view.me, items, lastTimes.sort().at(-1) ?? null)
  // Whoever's words were replaced long ago has heard of it then.
  clearIssuesExcept(libraryId, 'words-replaced', told)
}

/** The role of whoever can only read may allow it again. */
function keepIfAllowedAgain(ctx: PassContext, view: ListView, { author, line, path }: LateLine) {
  const { seq, deviceId } = line.h
  if (author.member.role !== 'reader' || boundaryFor(ctx.chain, deviceId, seq)) return
  refuseLive(ctx, view, author, { seq, hash: sHash(line.s), path })
}

/** As if this computer had never heard of them, but for what only lines said that are gone. */
function forgetChanges(
  db: DatabaseSync,
  libraryId: string,
  { kind, id, memberId }: LateItem,
  gone: readonly Author[],
) {
  if (kind === 'rating') {
    for (const table of ['item_ratings', 'sync_early_ratings']) {
      db.prepare(
        `DELETE FROM ${table} WHERE library_id = ? AND member_id = ? AND entity_id = ?`,
      ).run(libraryId, memberId, id)
    }
    return forget(db, libraryId, 'rating', [id, memberId])
  }
  const others = gone.filter(({ member }) => member.memberId !== memberId)
  const isOthers = (time: Pick<PartTime, 'deviceId'> | null) =>
    others.some(({ device }) => device.deviceId === time?.deviceId)
  if (!hasParts(kind) && isOthers(readClock(db, libraryId, kind, id))) return
  const times = others.length > 0 && hasParts(kind) ? [...heldTimes(db, libraryId, kind, id)] : []
  forgetItem(db, libraryId, id)
  if (times.some(([, time]) => isOthers(time))) {
    const unheard = { ts: '', deviceId: '', from: null, isNew: false }
    const left = times.map(([part, time]) => [part, isOthers(time) ? time : unheard] as const)
    saveTimes(db, libraryId, id, new Map(left))
  }
  if (kind !== 'block' && kind !== 'prompt') return
  // Were it deleted still, its first line would seem to bring it back.
  db.prepare(`
    UPDATE ${ITEM_TABLES[kind]} SET deleted_at = NULL, deleted_by = NULL
    WHERE id = ? AND workspace_id = ?`).run(id, libraryId)
}
