/** How a computer asks to be let into a library that lies in a shared folder. */

import { approvalCode } from '../../../shared/approvalCode.ts'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import type { JoinAnswer, LibraryJoinInput } from '../../../shared/schemas/sharing.ts'
import { getDb } from '../../storage/database.ts'
import { ensureIdentity } from '../../storage/identity.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { ownPcLabel } from '../answers/syncStatus.ts'
import { headOf, loadContext, myActiveEntry, requireHead } from '../folder/context.ts'
import type { PassContext } from '../folder/passContext.ts'
import { devicePublic, identityPublic, type PersonKeys } from '../format/ids.ts'
import { makeCertificate } from '../format/proofs.ts'
import { makeRequest } from '../format/requests.ts'
import {
  identityRetired,
  isFormerIdentity,
  memberIsActive,
  memberOfPerson,
} from '../members/record.ts'
import { runPass } from '../pass.ts'
import { requestNoteFor } from '../records/requestNote.ts'
import { sendRequest } from '../records/sendRequest.ts'
import { setPendingKit } from '../store/pendingKit.ts'
import { isFormerPerson } from '../store/personKeys.ts'
import { getSyncRow } from '../store/syncRow.ts'
import { noteJoined } from '../store/viewpoints.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'
import { statusAfterPass } from './afterwards.ts'
import { withFolderOf } from './folderOf.ts'
import { makeNewRecoveryKit } from './kits.ts'
import { rememberPerson, requirePerson, withPerson } from './person.ts'
import { assertNotRevoked, isMemberOf, withNewSetUp } from './setUp.ts'
import { openSharedLibrary, type SharedLibrary } from './sharedLibrary.ts'

export async function joinLibrary(input: LibraryJoinInput): Promise<JoinAnswer> {
  const shared = await openSharedLibrary(input)
  const { libraryId, file } = shared
  assertJoinable(shared, input)
  if (needsIdentity(input)) {
    withTransaction(getDb(), () => ensureIdentity('team-library', getDb(), libraryId))
    await withPerson(undefined, (person) => requirePerson(person, libraryId))
  }
  noteJoined(file.libraryId, needsIdentity(input))
  const answer = await withNewSetUp(shared, async () => {
    const asked = await askToJoin(libraryId, input)
    if (asked !== 'keys are spent') return asked
    const createdAt = new Date().toISOString()
    setPendingKit({ ...(await makeNewRecoveryKit({ newIdentity: true })), createdAt })
    return (await askToJoin(libraryId, input)) as JoinAnswer
  })
  await statusAfterPass(libraryId)
  return answer
}

/** For a computer that was let in by a version of the member list which has been dropped since. */
export async function askAgain(libraryId: string, alreadyMember: boolean) {
  await askToJoin(libraryId, { alreadyMember })
  await statusAfterPass(libraryId)
}

type Asking = Omit<LibraryJoinInput, 'location' | 'invite'>

/** Whoever is new, or has lost every computer, shows who they are; others are known already. */
function needsIdentity({ alreadyMember, lostEveryPc = false }: Asking): boolean {
  return !alreadyMember || lostEveryPc
}

async function askToJoin(libraryId: string, input: Asking): Promise<JoinAnswer | 'keys are spent'> {
  const { kit, name, lostEveryPc } = input
  const isNeeded = needsIdentity(input)
  return withPerson(isNeeded ? undefined : kit, (person) =>
    withFolderOf(libraryId, async () => {
      if (isNeeded) requirePerson(person)
      const ctx = loadContext(libraryId)
      // The names in the request are sealed to the computers that are there.
      const { deletedBy } = await runPass(ctx)
      if (deletedBy !== null) {
        throw new SyncError(404, SYNC_MESSAGES.libraryDeleted, 'LIBRARY_DELETED')
      }
      assertNotRevoked(ctx)
      // Of two lists, this computer can't know which will let it in, and with which keys.
      const canTell = person !== null && (isNeeded || kit !== undefined || !ctx.isDisputed)
      const known = canTell ? standingOfKeys(ctx, person) : 'unknown'
      if (isNeeded && known === 'spent') return 'keys are spent'
      // Somebody else's folder: they could let this computer in, and read all that it has.
      if (kit && ctx.lib.personal && known === 'unknown') {
        requireHead(ctx)
        throw new SyncError(403, SYNC_MESSAGES.wrongKit, 'WRONG_KIT')
      }
      if (kit && person && known === 'valid') rememberPerson(person)
      const own = isNeeded || kit || known === 'valid' ? person : null
      const { device, syncId, now } = ctx
      const request = makeRequest({
        device,
        kind: lostEveryPc && known === 'unknown' && !wasRemoved(ctx) ? 'identity-reset' : 'join',
        syncId,
        identity: own && identityPublic(own),
        certificate: own && makeCertificate(own, devicePublic(device), syncId, now()),
        note: requestNoteFor(headOf(ctx), name),
        now: now(),
      })
      // Where there are two lists, one that was in before chooses first.
      if (!ctx.isDisputed || !myActiveEntry(ctx)) await sendRequest(ctx, request)
      const { deviceId } = device
      return { libraryId, approvalCode: approvalCode(deviceId), pc: ownPcLabel(deviceId) }
    }),
  )
}

function assertJoinable(
  { libraryId, invite, file }: SharedLibrary,
  { alreadyMember, lostEveryPc }: LibraryJoinInput,
) {
  if (libraryId !== PERSONAL_LIBRARY_ID) {
    if (!invite) throw new SyncError(400, SYNC_MESSAGES.teamNeedsInvite, 'BAD_INVITE')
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
 * What the library makes of the person's keys here. "unknown": they may be from before this computer
 * was one of the person's others, and would make it ask as somebody new. "spent": they have been
 * replaced, or a lost computer has them too.
 */
function standingOfKeys(ctx: PassContext, { personId }: PersonKeys): 'valid' | 'unknown' | 'spent' {
  const head = headOf(ctx)
  if (!head || isFormerIdentity(head, personId)) return head ? 'spent' : 'unknown'
  const member = memberOfPerson(head, personId)
  if (!member) return 'unknown'
  return identityRetired(member) ? 'spent' : 'valid'
}

/** Under keys that were replaced here since: there is nobody whose place they could have back. */
function wasRemoved(ctx: PassContext): boolean {
  const members = headOf(ctx)?.members ?? []
  return members.some(
    (member) => !memberIsActive(member) && isFormerPerson(member.identity.personId),
  )
}
