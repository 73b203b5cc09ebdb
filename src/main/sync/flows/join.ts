/** How a computer asks to be let into a library that lies in a shared folder. */

import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import type { JoinAnswer, LibraryJoinInput } from '../../../shared/schemas/sharing.ts'
import { getDb } from '../../storage/database.ts'
import { ensureIdentity } from '../../storage/identity.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { ownPcLabel } from '../answers/syncStatus.ts'
import { headOf } from '../folder/context.ts'
import type { PassContext } from '../folder/passContext.ts'
import { approvalCode, devicePublic, identityPublic, type PersonKeys } from '../format/ids.ts'
import { makeCertificate } from '../format/proofs.ts'
import { makeRequest } from '../format/requests.ts'
import { identityRetired, memberIsActive, memberOfPerson } from '../members/record.ts'
import { runPass } from '../pass.ts'
import { requestNoteFor } from '../records/requestNote.ts'
import { getSyncRow } from '../store/syncRow.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'
import { statusAfterPass } from './afterwards.ts'
import { withFolderOf } from './folderOf.ts'
import { rememberPerson, requirePerson, withPerson } from './person.ts'
import { isMemberOf, renewKeysIfRevoked, sendRequest, withNewSetUp } from './setUp.ts'
import { openSharedLibrary, type SharedLibrary } from './sharedLibrary.ts'

export async function joinLibrary(input: LibraryJoinInput): Promise<JoinAnswer> {
  const { alreadyMember, lostEveryPc = false, kit } = input
  const shared = await openSharedLibrary(input)
  assertJoinable(shared, input)
  const isKnown = alreadyMember && !lostEveryPc
  const answer = await withFolderOf(shared.libraryId, async () => {
    if (!isKnown) withTransaction(getDb(), () => ensureIdentity('team-library'))
    return withPerson(isKnown ? kit : undefined, async (person) => {
      if (!isKnown) requirePerson(person)
      renewKeysIfRevoked(shared)
      return withNewSetUp(shared, (ctx) => askToJoin(ctx, input, person))
    })
  })
  await statusAfterPass(shared.libraryId)
  return answer
}

async function askToJoin(
  ctx: PassContext,
  { alreadyMember, lostEveryPc = false, kit, name }: LibraryJoinInput,
  person: PersonKeys | null,
): Promise<JoinAnswer> {
  const { device, syncId, libraryId, now } = ctx
  // The names in the request are sealed to the computers that are there.
  const { deletedBy } = await runPass(ctx)
  if (deletedBy !== null) throw new SyncError(404, SYNC_MESSAGES.libraryDeleted, 'LIBRARY_DELETED')
  const knows = person !== null && knowsPerson(ctx, person)
  if (kit && knows) rememberPerson(person)
  const own = knows || kit || !alreadyMember || lostEveryPc ? person : null
  const request = makeRequest({
    device,
    kind: lostEveryPc ? 'identity-reset' : 'join',
    syncId,
    identity: own && identityPublic(own),
    certificate: own && makeCertificate(own, devicePublic(device), syncId, now()),
    note: requestNoteFor(headOf(ctx), name),
    now: now(),
  })
  await sendRequest(ctx, request)
  const { deviceId } = device
  return { libraryId, approvalCode: approvalCode(deviceId), pc: ownPcLabel(deviceId) }
}

function assertJoinable(
  { libraryId, invite, file }: SharedLibrary,
  { alreadyMember, lostEveryPc }: LibraryJoinInput,
) {
  if (libraryId !== PERSONAL_LIBRARY_ID) {
    if (!invite) throw new SyncError(400, SYNC_MESSAGES.badInvite, 'BAD_INVITE')
    if (isMemberOf(libraryId)) {
      throw new SyncError(409, SYNC_MESSAGES.alreadyShared, 'ALREADY_SHARED')
    }
    return
  }
  if (!alreadyMember) throw new SyncError(409, SYNC_MESSAGES.personalJoinAsNew)
  if (lostEveryPc) throw new SyncError(409, SYNC_MESSAGES.personalLostEveryPc)
  if (isMemberOf(libraryId) && getSyncRow(libraryId)?.sync_id !== file.libraryId) {
    throw new SyncError(409, SYNC_MESSAGES.personalAlreadySyncing)
  }
}

/**
 * This computer may hold keys of its own, from before it was one of the person's others. With these it
 * would ask to join as somebody new.
 */
function knowsPerson(ctx: PassContext, { personId }: PersonKeys): boolean {
  const head = headOf(ctx)
  const member = head && memberOfPerson(head, personId)
  return member !== null && !(memberIsActive(member) && identityRetired(member))
}
