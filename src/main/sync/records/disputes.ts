/**
 * Two lists of who is in a library, each of which has put out whoever signed the other: one may be a thief's.
 * People decide which they follow. Whoever was off when both came follows none until then, and writes nothing,
 * since a thief reads what is written under the keys from before.
 */

import type { MemberListSide } from '../../../shared/schemas/sharing.ts'
import { headOf, knownPrivateOf, myActiveEntry } from '../folder/context.ts'
import type { PassContext } from '../folder/passContext.ts'
import { same } from '../format/canonical.ts'
import { type MemberListRecord, recordPath, versionHash } from '../format/records.ts'
import type { FolderRequest } from '../format/requests.ts'
import { standingOf } from '../members/authority.ts'
import { followersIn, openForks, type Side } from '../members/forks.ts'
import { displayName } from '../members/privatePart.ts'
import { activeDeviceIds, approvingDeviceOf, findDevice } from '../members/record.ts'
import { clearIssue, listIssues, raiseIssue } from '../store/issues.ts'
import { pcNamer } from '../store/pcNames.ts'
import { loadSeenRecords } from '../store/records.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'

type Dispute = {
  before: MemberListRecord
  sides: Side[]
  /** The one that this computer follows. */
  followed: MemberListRecord | null
}

/** The newest that this computer was there for: whoever was let in later follows those who did. */
export function disputeOf({ libraryId, chain, device: { deviceId } }: PassContext): Dispute | null {
  const seen = loadSeenRecords(libraryId)
  if (seen.size === chain.length) return null
  const forks = openForks(chain, followersIn(seen.values()))
  const fork = forks.findLast(({ before, sides, isForPeople }) => {
    const isPast = chain.length > before.version
    const lists = isPast ? [before] : [before, ...sides.flatMap(({ ends }) => ends)]
    return isForPeople && lists.some((list) => activeDeviceIds(list).includes(deviceId))
  })
  return fork ? { ...fork, followed: chain[fork.before.version] ?? null } : null
}

/** Asks the person, until they have chosen the side that this computer follows. */
export function noteDispute(ctx: PassContext) {
  const { libraryId, library } = ctx
  const dispute = disputeOf(ctx)
  const mustChoose = ctx.isDisputed && myActiveEntry(ctx) !== null
  if (mustChoose) ctx.writable = false
  const followedId = dispute?.followed ? versionHash(dispute.followed) : null
  const isChosen = followedId !== null && chosenList(libraryId) === followedId
  if (!isChosen) clearIssue(libraryId, 'list-chosen')
  if (!dispute || isChosen) return clearIssue(libraryId, 'two-lists')
  const { before, sides } = dispute
  for (const { version } of sides) clearIssue(libraryId, 'record-fork', recordPath(version))
  const isOwners = findDevice(before, ctx.device.deviceId)?.member.memberId === before.primaryOwner
  const message = SYNC_MESSAGES.twoLists({
    library: library.name,
    owner: isOwners ? null : displayName(knownPrivateOf(ctx), before.primaryOwner),
    lists: describeSides(ctx, dispute).map(({ removed }) => removed),
    mustChoose,
  })
  raiseIssue(libraryId, 'two-lists', 'this-device', message, mustChoose ? FOLLOWS_NONE : null)
}

/** Whoever approves in the other list isn't asked: it may be a thief's. */
export function asksOtherList({ libraryId, chain }: PassContext, request: FolderRequest): boolean {
  if (request.kind !== 'identity-reset' || request.list === undefined) return false
  const { standing } = standingOf(chain, loadSeenRecords(libraryId), request.list)
  return standing !== 'chain' && standing !== 'ahead'
}

const FOLLOWS_NONE = 'follows-none'

/** New keys would reach neither list. */
export function assertFollowsList({ libraryId, library }: PassContext) {
  const dispute = listIssues(libraryId).find(({ code }) => code === 'two-lists')
  if (dispute?.detail !== FOLLOWS_NONE) return
  throw new SyncError(409, SYNC_MESSAGES.chooseListFirst(library), 'CHOOSE_LIST')
}

export function noteChosen({ libraryId, library }: PassContext, listId: string) {
  const message = SYNC_MESSAGES.listChosen({ library: library.name })
  raiseIssue(libraryId, 'list-chosen', 'this-device', message, listId)
}

function chosenList(libraryId: string): string | null {
  return listIssues(libraryId).find(({ code }) => code === 'list-chosen')?.detail ?? null
}

export function describeSides(ctx: PassContext, { before, sides, followed }: Dispute) {
  const { libraryId, device } = ctx
  const pcs = pcNamer(libraryId, headOf(ctx), knownPrivateOf(ctx), device.deviceId)
  // Whoever chooses should see at once which of them they sit at.
  const labelOf = (id: string) =>
    id === device.deviceId ? `${pcs.label(id)} (this computer)` : pcs.label(id)
  return sides.map((side) => describeSide(side, before, followed, labelOf))
}

function describeSide(
  { version, ends }: Side,
  before: MemberListRecord,
  followed: MemberListRecord | null,
  labelOf: (deviceId: string) => string,
): MemberListSide {
  const active = ends.map((end) => new Set(activeDeviceIds(end)))
  const removed = activeDeviceIds(before).filter((id) => active.some((ids) => !ids.has(id)))
  const approving = approvingDeviceOf(ends[0])
  return {
    id: versionHash(version),
    removed: removed.map(labelOf),
    approvingPc: approving && labelOf(approving),
    isFollowed: followed !== null && same(followed, version),
    isDeleted: ends.some(({ closed }) => closed === true),
  }
}
