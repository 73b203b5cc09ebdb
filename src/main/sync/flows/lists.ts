/** What a person does where two lists of who is in a library contradict each other. */

import type { MemberListSide } from '../../../shared/schemas/sharing.ts'
import { getDb } from '../../storage/database.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { syncedLibraryIds } from '../answers/syncStatus.ts'
import { loadContext } from '../folder/context.ts'
import type { PassContext } from '../folder/passContext.ts'
import { wipePerson } from '../format/keys.ts'
import { type MemberListRecord, versionHash } from '../format/records.ts'
import { deviceIsActive, findDevice, memberById } from '../members/record.ts'
import { runPass } from '../pass.ts'
import { describeSides, disputeOf, noteChosen } from '../records/disputes.ts'
import { forgetWhatWasRead } from '../records/forget.ts'
import { forgetLost } from '../store/lostComputers.ts'
import { heldPersonId, loadKeysOf, savePersonKeys } from '../store/personKeys.ts'
import { saveChain } from '../store/records.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'
import { statusAfterPass } from './afterwards.ts'
import { withFolderOf } from './folderOf.ts'
import { finishResync, noteMember } from './folders.ts'

/** Those to choose from; none where there is no such dispute. */
export function listsToChoose(libraryId: string): MemberListSide[] {
  const ctx = loadContext(libraryId)
  const dispute = disputeOf(ctx)
  return dispute ? describeSides(ctx, dispute) : []
}

/** What was written here under the other list is sent again. */
export async function chooseList(libraryId: string, listId: string) {
  await withFolderOf(libraryId, async () => {
    const ctx = loadContext(libraryId)
    await runPass(ctx)
    const dispute = disputeOf(ctx)
    const side = dispute?.sides.find(({ version }) => versionHash(version) === listId)
    // Whoever agrees that it was deleted for everyone takes it off this computer.
    const isOpen = side && !side.ends.some(({ closed }) => closed)
    if (!dispute || !isOpen) throw new SyncError(409, SYNC_MESSAGES.listGone)
    const { before, followed } = dispute
    const isNew = !followed || versionHash(followed) !== listId
    withTransaction(getDb(), () => {
      noteChosen(ctx, listId)
      if (!isNew) return
      noteMember(ctx)
      saveChain(libraryId, [...ctx.chain.slice(0, before.version), side.version])
      forgetWhatWasRead(getDb(), libraryId, { keepChain: true })
      forgetWordOf(ctx, before)
    })
    if (followed && isNew) returnToKnownKeys(ctx, side.ends[0])
  })
  await statusAfterPass(libraryId)
  await finishResync(libraryId)
  // What they tell depends on whose word counts.
  const others = syncedLibraryIds().filter((id) => id !== libraryId)
  await Promise.all(others.map(statusAfterPass))
}

/** Whom the list that this computer leaves has called lost. */
function forgetWordOf({ chain }: PassContext, before: MemberListRecord) {
  const devices = chain.at(-1)!.members.flatMap((member) => member.devices)
  const removed = devices.filter(({ revokedIn }) => revokedIn && revokedIn > before.version)
  forgetLost(removed.map(({ deviceId }) => deviceId))
}

/**
 * Keys that were made by a computer which the chosen list doesn't have may be a thief's: the ones before them
 * come back, until this computer gets those of that list.
 */
function returnToKnownKeys({ chain, device }: PassContext, chosen: MemberListRecord) {
  const member = findDevice(chain.at(-1)!, device.deviceId)?.member
  const held = heldPersonId()
  const maker = member?.devices.find(({ certificate }) => certificate?.personId === held)
  if (!maker || member?.identity.personId !== held) return
  const listed = findDevice(chosen, maker.deviceId)
  const known = memberById(chosen, member.memberId)
  if (!known || (listed && deviceIsActive(listed.member, listed.device))) return
  for (const { personId } of [known.identity, ...known.formerIdentities.toReversed()]) {
    const keys = loadKeysOf(personId)
    if (!keys) continue
    savePersonKeys(keys)
    return wipePerson(keys)
  }
}
