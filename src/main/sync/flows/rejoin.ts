/**
 * For a computer of which a second copy writes under the same keys, or that has lost its own: it takes new ones,
 * and comes back into each library as another computer. Where that stops half-way, the next try goes on.
 */

import { approvalCode } from '../../../shared/approvalCode.ts'
import type { JoinAnswer } from '../../../shared/schemas/sharing.ts'
import { getDb } from '../../storage/database.ts'
import { deleteSetting, readSetting, writeSetting } from '../../storage/settingRows.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { ownPcLabel, syncedLibraryIds } from '../answers/syncStatus.ts'
import { resend, resendEverything } from '../changes/items/outbox.ts'
import {
  amApproving,
  headOf,
  loadContext,
  myEntry,
  patchRow,
  requireHead,
} from '../folder/context.ts'
import type { PassContext } from '../folder/passContext.ts'
import { devicePublic, identityPublic, type PersonKeys } from '../format/ids.ts'
import { newKeyPairs } from '../format/keys.ts'
import type { SuppliedKit } from '../format/kits.ts'
import { ZERO64 } from '../format/layout.ts'
import { makeCertificate } from '../format/proofs.ts'
import type { MemberListRecord } from '../format/records.ts'
import { makeRequest } from '../format/requests.ts'
import {
  identityRetired,
  isFormerIdentity,
  memberById,
  memberIsActive,
  memberOfPerson,
} from '../members/record.ts'
import { restorePinnedPages, signedItems, takeOtherCopy } from '../pages/own/otherCopy.ts'
import { freshRead } from '../pass.ts'
import { forgetWhatWasRead } from '../records/forget.ts'
import { requestNoteFor } from '../records/requestNote.ts'
import { sendRequest } from '../records/sendRequest.ts'
import { canSettleFork, settleByGoing, takeApprovingRole } from '../records/takeApprovingRole.ts'
import {
  discardDeviceKeys,
  heldDeviceId,
  lostDeviceId,
  replaceLostDeviceKeys,
} from '../store/deviceKeys.ts'
import { clearIssue, listIssues } from '../store/issues.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'
import { statusAfterPass } from './afterwards.ts'
import { withFolderOf } from './folderOf.ts'
import { assertPrimaryKit } from './kits.ts'
import { withPerson } from './person.ts'
import { usableFolder } from './sharedLibrary.ts'

/** Kept until every library has this computer back, or its request. */
const SETTING = 'internal:rejoin'

/** What this computer was in a library under its old keys; null where it wasn't listed. */
type Place = { libraryId: string; memberId: string | null }
type Rejoin = { oldDeviceId: string; places: Place[] }

let running: Promise<JoinAnswer[]> | null = null

/** The approving computer needs the primary owner's kit: nobody else could let it in. */
export async function rejoinWithNewKeys(kit?: SuppliedKit): Promise<JoinAnswer[]> {
  // Asked for twice at once, a second one would throw away the keys that the first has just made.
  running ??= rejoin(kit).finally(() => {
    running = null
  })
  return running
}

async function rejoin(kit: SuppliedKit | undefined): Promise<JoinAnswer[]> {
  return withPerson(kit, async (person) => {
    const begun = readRejoin()
    if (!begun && syncedLibraryIds().length === 0) return []
    const { oldDeviceId, places } = begun ?? (await prepare(person, kit !== undefined))
    if (heldDeviceId() === oldDeviceId) discardDeviceKeys()
    replaceLostDeviceKeys(getDb())
    const answers: JoinAnswer[] = []
    for (const [index, place] of places.entries()) {
      const answer = await unlessDeleted(() =>
        comeBack(oldDeviceId, place, person, kit !== undefined),
      )
      if (answer) answers.push(answer)
      writeSetting(SETTING, { oldDeviceId, places: places.slice(index + 1) })
    }
    deleteSetting(SETTING)
    for (const { libraryId } of answers) await statusAfterPass(libraryId)
    return answers
  })
}

/** Everything that could refuse comes before the old keys go. */
async function prepare(person: PersonKeys | null, hasKit: boolean): Promise<Rejoin> {
  const lostId = lostDeviceId()
  const standIn = lostId ? { deviceId: lostId, ...newKeyPairs() } : undefined
  const contexts = syncedLibraryIds().map((libraryId) => loadContext(libraryId, standIn))
  for (const ctx of contexts) {
    await usableFolder(ctx.library.location!)
    const isApproving = amApproving(ctx)
    if (isApproving && !hasKit) {
      throw new SyncError(409, SYNC_MESSAGES.approvingPcNeedsKit, 'KIT_NEEDED')
    }
    if (!hasKit) assertKeysServe(ctx, person)
    else if (isApproving && !canSettleFork(ctx, person!)) assertPrimaryKit(ctx, person!)
  }
  const places: Place[] = []
  for (const ctx of contexts) {
    const { libraryId } = ctx
    // Without the old keys, nothing of a second copy could be told from what anybody has put there.
    const place = lostId
      ? { libraryId, memberId: myEntry(ctx)?.member.memberId ?? null }
      : await unlessDeleted(() => saveWork(libraryId, hasKit ? person : null))
    if (place) places.push(place)
  }
  const rejoin = { oldDeviceId: contexts[0].device.deviceId, places }
  writeSetting(SETTING, rejoin)
  return rejoin
}

/** Keys that a lost computer still has prove nothing, and there is no other to vouch for this one. */
function assertKeysServe(ctx: PassContext, person: PersonKeys | null) {
  const member = myEntry(ctx)?.member
  const isStale =
    member !== undefined &&
    person?.personId === member.identity.personId &&
    identityRetired(member) &&
    !hasOtherPcs(member.devices, ctx.device.deviceId)
  if (isStale) throw new SyncError(409, SYNC_MESSAGES.replaceKeysFirst, 'REPLACE_KEYS_FIRST')
}

/** A library that has just been deleted for everyone holds up none of the others. */
async function unlessDeleted<Result>(work: () => Promise<Result>): Promise<Result | null> {
  try {
    return await work()
  } catch (error) {
    if (error instanceof SyncError && error.code === 'LIBRARY_DELETED') return null
    throw error
  }
}

/** Has what only the other copy did sent again, with all that this one will send. */
async function saveWork(libraryId: string, kit: PersonKeys | null): Promise<Place> {
  return withFolderOf(libraryId, async () => {
    const ctx = loadContext(libraryId)
    ctx.kitOf = kit?.personId ?? null
    await freshRead(ctx)
    const me = myEntry(ctx)
    if (me) await restorePinnedPages(ctx, me)
    // Removed as a stolen one: what its thief did since would come in here.
    const isLost = me?.device.revokedAsLost
    const items = me && !isLost ? await takeOtherCopy(ctx, me) : []
    withTransaction(getDb(), () => resend(getDb(), libraryId, items))
    if (kit && amApproving(ctx)) await settleByGoing(ctx, kit)
    return { libraryId, memberId: me?.member.memberId ?? null }
  })
}

async function comeBack(
  oldDeviceId: string,
  { libraryId, memberId }: Place,
  person: PersonKeys | null,
  hasKit: boolean,
): Promise<JoinAnswer> {
  return withFolderOf(libraryId, async () => {
    beginAnew(libraryId)
    const ctx = loadContext(libraryId)
    ctx.kitOf = hasKit && person ? person.personId : null
    await freshRead(ctx)
    const head = requireHead(ctx)
    const device = devicePublic(ctx.device)
    const settles = hasKit && person !== null && canSettleFork(ctx, person)
    const isOwn = settles || (person && isAccepted(head, person, memberId, oldDeviceId))
    const own = isOwn ? person : null
    const certificate = own && makeCertificate(own, device, ctx.syncId, ctx.now())
    const member = own && memberOfPerson(head, own.personId)
    if (own && (settles || (hasKit && member?.memberId === head.primaryOwner))) {
      await takeApprovingRole(ctx, own, oldDeviceId)
    } else {
      const isReset = own !== null && !member && memberId !== null
      const request = makeRequest({
        device: ctx.device,
        kind: isReset ? 'identity-reset' : 'join',
        syncId: ctx.syncId,
        identity: own && identityPublic(own),
        certificate,
        claimsMember: memberId,
        note: requestNoteFor(headOf(ctx)),
        now: ctx.now(),
      })
      await sendRequest(ctx, request)
    }
    clearIssue(libraryId, 'clone')
    const { deviceId } = device
    return { libraryId, approvalCode: approvalCode(deviceId), pc: ownPcLabel(deviceId) }
  })
}

/** The new computer has written nothing yet: it sends again whatever the old one did. */
function beginAnew(libraryId: string) {
  const db = getDb()
  withTransaction(db, () => {
    const isStranded = listIssues(libraryId).some(({ code }) => code === 'stranded')
    if (isStranded) forgetWhatWasRead(db, libraryId, { keepChain: false })
    const ctx = loadContext(libraryId)
    const { row, library } = ctx
    // Where its old lines never came back, nothing tells what of its content the others have.
    const isUnsure = row.seq === 0 && row.stopped !== 'rejoin'
    if (isUnsure && library.role !== 'reader') resendEverything(db, libraryId)
    else resend(db, libraryId, signedItems(libraryId))
    for (const table of ['sync_signed', 'sync_own_pages', 'sync_page_cache']) {
      db.prepare(`DELETE FROM ${table} WHERE library_id = ?`).run(libraryId)
    }
    patchRow(ctx, {
      seq: 0,
      prev_hash: ZERO64,
      page: null,
      acked_epoch: 0,
      stopped: 'rejoin',
      member_id: null,
      pending_request: null,
    })
  })
}

/**
 * Whether the person's keys help here. Keys that the library doesn't know are for somebody who has just
 * replaced theirs and has no other computer: else one of the others confirms this one.
 */
function isAccepted(
  head: MemberListRecord,
  { personId }: PersonKeys,
  memberId: string | null,
  oldDeviceId: string,
): boolean {
  const member = memberOfPerson(head, personId)
  if (member) return memberIsActive(member) && !identityRetired(member)
  const before = memberId === null ? null : memberById(head, memberId)
  const hasOthers = before !== null && hasOtherPcs(before.devices, oldDeviceId)
  return !isFormerIdentity(head, personId) && !hasOthers
}

function hasOtherPcs(
  devices: readonly { deviceId: string; revokedIn: number | null }[],
  deviceId: string,
): boolean {
  return devices.some((device) => device.revokedIn === null && device.deviceId !== deviceId)
}

function readRejoin(): Rejoin | null {
  return readSetting(SETTING) as Rejoin | null
}
