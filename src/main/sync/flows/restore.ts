/** How a person comes back into a library with their recovery kit, when no other computer is left. */

import { approvalCode } from '../../../shared/approvalCode.ts'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import type { LibraryRestoreInput, RestoreAnswer } from '../../../shared/schemas/sharing.ts'
import { getProfile } from '../../storage/identity.ts'
import { ownPcLabel } from '../answers/syncStatus.ts'
import { headOf, loadContext, myActiveEntry, privateOf, requireHead } from '../folder/context.ts'
import type { PassContext } from '../folder/passContext.ts'
import { devicePublic, identityPublic, type PersonKeys } from '../format/ids.ts'
import { makeCertificate } from '../format/proofs.ts'
import type { MemberEntry } from '../format/records.ts'
import { makeRequest } from '../format/requests.ts'
import { identityRetired, memberIsActive, memberOfPerson } from '../members/record.ts'
import { freshRead } from '../pass.ts'
import { requestNoteFor } from '../records/requestNote.ts'
import { sendRequest } from '../records/sendRequest.ts'
import { takeApprovingRole } from '../records/takeApprovingRole.ts'
import { withKeysKnownThere } from '../records/tellOfPerson.ts'
import { listIssues } from '../store/issues.ts'
import { keysFromTeams } from '../store/newKeys.ts'
import { pcNamer } from '../store/pcNames.ts'
import {
  heldPersonId,
  isFormerPerson,
  savePersonKeys,
  writePersonPublic,
} from '../store/personKeys.ts'
import { loadChain } from '../store/records.ts'
import { getSyncRow, listSyncRows } from '../store/syncRow.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'
import { statusAfterPass } from './afterwards.ts'
import { withFolderOf } from './folderOf.ts'
import { requirePerson, withPerson } from './person.ts'
import { assertNotRevoked, isMemberOf, withNewSetUp } from './setUp.ts'
import { openSharedLibrary, type SharedLibrary } from './sharedLibrary.ts'

/** The primary owner is in at once, and approves from this computer; others wait for them. */
export async function restoreFromRecoveryKit(input: LibraryRestoreInput): Promise<RestoreAnswer> {
  return withPerson(input.kit, async (given) => {
    const person = requirePerson(given)
    const shared = await openSharedLibrary(input)
    assertRestorable(shared)
    const answer = await withNewSetUp(shared, () =>
      withFolderOf(shared.libraryId, () => comeBack(loadContext(shared.libraryId), person)),
    )
    await statusAfterPass(shared.libraryId)
    return answer
  })
}

function assertRestorable({ libraryId, file }: SharedLibrary) {
  const isOther = getSyncRow(libraryId)?.sync_id !== file.libraryId
  if (libraryId === PERSONAL_LIBRARY_ID && isMemberOf(libraryId) && isOther) {
    throw new SyncError(409, SYNC_MESSAGES.personalAlreadySyncing)
  }
}

async function comeBack(ctx: PassContext, given: PersonKeys): Promise<RestoreAnswer> {
  ctx.kitOf = given.personId
  await freshRead(ctx, { toComeIn: true })
  requireHead(ctx)
  return withKeysKnownThere(ctx, given, (person) => comeBackWith(ctx, person))
}

async function comeBackWith(ctx: PassContext, person: PersonKeys): Promise<RestoreAnswer> {
  const member = requireMember(ctx, person)
  assertNotRevoked(ctx)
  keepPerson(ctx, person)
  const { libraryId, syncId, now } = ctx
  const { deviceId } = ctx.device
  const answer = { libraryId, approvalCode: approvalCode(deviceId) }
  // It was in before there were two lists.
  const isIn = ctx.isDisputed && myActiveEntry(ctx) !== null
  if (isIn) return { ...answer, pc: ownPcLabel(deviceId), approved: true }
  if (member.memberId !== headOf(ctx)!.primaryOwner) {
    const request = makeRequest({
      device: ctx.device,
      kind: 'join',
      syncId,
      identity: identityPublic(person),
      certificate: makeCertificate(person, devicePublic(ctx.device), syncId, now()),
      note: requestNoteFor(headOf(ctx)),
      now: now(),
    })
    await sendRequest(ctx, request)
    return { ...answer, pc: ownPcLabel(deviceId), approved: false }
  }
  await takeApprovingRole(ctx, person)
  const head = headOf(ctx)!
  const pcs = pcNamer(libraryId, head, privateOf(ctx, head), deviceId)
  return { ...answer, pc: pcs.label(deviceId), approved: true }
}

function requireMember(ctx: PassContext, { personId }: PersonKeys): MemberEntry {
  const member = memberOfPerson(requireHead(ctx), personId)
  if (!member || !memberIsActive(member)) {
    const isArriving = listIssues(ctx.libraryId).some(
      ({ code }) => code === 'record-waiting' || code === 'waiting-for-cloud',
    )
    throw isArriving
      ? new SyncError(409, SYNC_MESSAGES.waitingForRecord, 'WAITING_FOR_RECORD')
      : new SyncError(403, SYNC_MESSAGES.wrongKit, 'WRONG_KIT')
  }
  // Where two lists contradict each other, it would make a third.
  const isOutdated = ctx.isDisputed && member.memberId === headOf(ctx)!.primaryOwner
  if (identityRetired(member) || isOutdated)
    throw new SyncError(403, SYNC_MESSAGES.kitRetired, 'KIT_RETIRED')
  return member
}

/**
 * Unless they have been replaced here, or keys that are here already are somebody's in another library: nothing
 * else may hold those.
 */
function keepPerson({ libraryId }: PassContext, person: PersonKeys) {
  if (isFormerPerson(person.personId)) return
  const held = heldPersonId()
  const isInUse = listSyncRows().some((row) => {
    const head = row.library_id === libraryId ? undefined : loadChain(row.library_id).at(-1)
    return head && held !== person.personId && held !== null && memberOfPerson(head, held) !== null
  })
  if (isInUse && !keysFromTeams().has(held!)) return
  writePersonPublic(identityPublic(person), getProfile().displayName)
  savePersonKeys(person)
}
