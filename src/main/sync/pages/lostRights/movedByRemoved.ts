/**
 * Ana's laptop moves a prompt from the team's library to her own, and is removed from the team before that hears of it:
 * now both libraries have the prompt. Ana's other computer has both libraries, but one id can't stand for two items. So
 * the prompt lies in one of them there, and what the other says of it waits, until one of the two gets another id.
 */

import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../../../shared/items.ts'
import { giveOtherIds, idOfReturned, renamed } from '../../../library/becomeAnother.ts'
import { embeddedBlockIds } from '../../../library/itemState.ts'
import { getDb } from '../../../storage/database.ts'
import { thisDeviceId } from '../../../storage/device.ts'
import { getLibrary } from '../../../storage/libraries.ts'
import type { Row } from '../../../storage/records.ts'
import { finish, withoutSyncCapture, withTransaction } from '../../../storage/transactions.ts'
import { readItemRow } from '../../changes/items/columns.ts'
import { isItemKind } from '../../changes/items/kinds.ts'
import { type ItemKey, waitingRow } from '../../changes/items/outbox.ts'
import { oldest, sentTimes } from '../../changes/items/partTimes.ts'
import { otherLibraryOf } from '../../changes/moved/collisions.ts'
import { noteMove } from '../../changes/moved/movedAway.ts'
import { belongingsOf, type MovedItem } from '../../changes/moved/unheard.ts'
import type { PassContext } from '../../folder/passContext.ts'
import type { ChangeHeader } from '../../format/pages.ts'
import { boundaryOf } from '../../members/authority.ts'
import { deviceIsActive, findDevice } from '../../members/record.ts'
import { loadChain } from '../../store/records.ts'
import type { ListView } from '../others/listView.ts'
import { appliedState } from '../others/readState.ts'
import { changesInTheWay } from '../others/refusedLines.ts'
import type { LateLine } from './lateLines.ts'
import { awaitBack, cameTo, giveMovedOtherId } from './movedHome.ts'

/** Gives whether more can be applied now. */
export async function keepInBoth(ctx: PassContext, view: ListView): Promise<boolean> {
  const { libraryId } = ctx
  const db = getDb()
  const known = new Map<string, boolean>()
  const isOver = (left: string, mover: string) =>
    known.getOrInsertComputed(`${left}:${mover}`, () => hearsNoMore(left, mover))
  // Most only wait for the other library's folder, and each pass comes by here.
  const mayBeStuck = ({ kind, id }: ItemKey, author: string) => {
    const place = otherLibraryOf(db, libraryId, { kind, id })
    if (!place || (kind !== 'block' && kind !== 'prompt')) return false
    if (isOver(place, author)) return true
    const there = cameTo(db, place, { kind, id })
    return there.ts === '' || isOver(libraryId, there.deviceId)
  }
  let isAny = false
  for (const { h, payload } of await changesInTheWay(ctx, view, mayBeStuck)) {
    const { kind, id } = payload
    const row = readItemRow(db, kind, id)
    if (!row || row.workspace_id === libraryId || row.scoped_to_prompt_id) continue
    const place = String(row.workspace_id)
    const there = cameTo(db, place, payload)
    // What came there too late to count is among the deleted items, and nobody else has it.
    const isLeftover = row.deleted_at !== null && there.ts === ''
    if (isLeftover && getLibrary(place)?.location) {
      withoutSyncCapture(db, () => finish(giveOtherIds(db, place, [{ kind, id }], [])))
      isAny = true
      continue
    }
    const isLaterHere = oldest(sentTimes(kind, payload, h)) > there.ts
    const [left, mover] = isLaterHere ? [place, h.deviceId] : [libraryId, there.deviceId]
    // Else that one is still to hear that the item has gone.
    if (!isOver(left, mover)) continue
    // A team's item keeps its id. And from a library in which this computer is no more, an item can only go.
    const isCutOff = isOut(place)
    const comesHere = isCutOff || (isLaterHere && place !== PERSONAL_LIBRARY_ID)
    const changed = getLibrary(comesHere ? libraryId : place)
    if (!isCutOff && changed?.role === 'reader') continue
    if (comesHere && !letGo(db, place, payload, h)) continue
    if (!comesHere) withTransaction(db, () => giveMovedOtherId(db, libraryId, id))
    isAny = true
  }
  return isAny
}

/**
 * The same for a line that came too late to count: of what lies in another library, it speaks as of another item.
 * Adds to `ids`, by which the lines that follow name that.
 */
export function underOtherIds(
  libraryId: string,
  late: LateLine,
  ids: Map<string, string>,
): LateLine {
  const { payload, line } = late
  const { kind, id, row } = payload
  const isElsewhere = isItemKind(kind) && otherLibraryOf(getDb(), libraryId, { kind, id }) !== null
  if (isElsewhere) ids.set(id, idOfReturned(id, line.h.deviceId))
  if (ids.size === 0) return late
  const next = renamed(row as Row, ids)
  // A version names its item so.
  if (typeof row.itemId === 'string') next.itemId = ids.get(row.itemId) ?? row.itemId
  return { ...late, payload: { ...payload, id: ids.get(id) ?? id, row: next } }
}

/**
 * The item may go to the other library. Its own one gets it back, if this computer still is in that. What waits to be
 * sent there goes first.
 */
function letGo(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: MovedItem,
  move: Pick<ChangeHeader, 'ts' | 'deviceId'>,
): boolean {
  const own = kind === 'prompt' ? embeddedBlockIds(db, [id]) : []
  const moved: MovedItem[] = [{ kind, id }, ...own.map((id) => ({ kind: 'block' as const, id }))]
  const all = moved.flatMap((item) => [item, ...belongingsOf(db, item, libraryId)])
  if (all.some((item) => waitingRow(db, libraryId, item.kind, item.id))) return false
  const ids = all.map(({ id }) => id)
  withTransaction(db, () => {
    for (const item of moved) noteMove(db, libraryId, 'movedAway', item, move)
    if (!isOut(libraryId)) awaitBack(libraryId, ids)
  })
  return true
}

/** Whether nothing more will be heard here of what a computer has done in the library. */
function hearsNoMore(libraryId: string, deviceId: string): boolean {
  if (isOut(libraryId)) return true
  const chain = loadChain(libraryId)
  const devices = chain.at(-1)?.members.flatMap((member) => member.devices) ?? []
  const ids = devices.map((device) => device.deviceId)
  // Who was never there has changed the item after one of the others moved it.
  const self = thisDeviceId(getDb())
  const movers = ids.includes(deviceId) ? [deviceId] : ids.filter((id) => id !== self)
  const hasEnded = (id: string) => {
    const pins = chain.map((record) => boundaryOf(record, id)?.seq ?? 0)
    return isOut(libraryId, id) && Math.max(...pins) <= appliedState(libraryId, id).lastSeq
  }
  return movers.length > 0 && movers.every(hasEnded)
}

/** Whether a computer, by default this one, was removed from the library. */
function isOut(libraryId: string, deviceId = thisDeviceId(getDb())): boolean {
  const head = loadChain(libraryId).at(-1)
  const listed = head && findDevice(head, deviceId)
  return listed ? !deviceIsActive(listed.member, listed.device) : false
}
