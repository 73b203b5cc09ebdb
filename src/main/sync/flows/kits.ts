/** What a person does with their recovery kit, and how they get another one. */

import type { RecoveryKit } from '../../../shared/schemas/kits.ts'
import { expectNewKit, getIdentityStatus, getProfile } from '../../storage/identity.ts'
import {
  amApproving,
  amPrimary,
  loadContext,
  myActiveEntry,
  requireHead,
} from '../folder/context.ts'
import type { PassContext } from '../folder/passContext.ts'
import { devicePublic, identityPublic, type PersonKeys } from '../format/ids.ts'
import { newPersonKeys, wipePerson } from '../format/keys.ts'
import { kitFileName, makeRecoveryKit, type SuppliedKit } from '../format/kits.ts'
import { makeCertificate } from '../format/proofs.ts'
import { makeRequest } from '../format/requests.ts'
import { identityRetired, memberIsActive, memberOfPerson } from '../members/record.ts'
import { freshRead } from '../pass.ts'
import { signOps } from '../records/signOps.ts'
import { settleByNewKeys, takeApprovingRole } from '../records/takeApprovingRole.ts'
import { loadDeviceKeys } from '../store/deviceKeys.ts'
import { setPendingKit } from '../store/pendingKit.ts'
import {
  forgetNextPersonKeys,
  loadNextPersonKeys,
  saveNextPersonKeys,
  savePersonKeys,
  writePersonPublic,
} from '../store/personKeys.ts'
import { loadChain } from '../store/records.ts'
import { listSyncRows } from '../store/syncRow.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'
import { withFolderOf } from './folderOf.ts'
import { rememberPerson, requirePerson, withPerson } from './person.ts'
import { sendRequest } from './setUp.ts'
import { usableFolder } from './sharedLibrary.ts'

/** For a primary owner whose approving computer is lost: this one takes its place. */
export async function takeApprovingRoleWithKit(libraryId: string, kit: SuppliedKit) {
  await withPerson(kit, (given) =>
    withFolderOf(libraryId, async () => {
      const person = requirePerson(given)
      const ctx = loadContext(libraryId)
      await freshRead(ctx)
      requireHead(ctx)
      if (!amPrimary(ctx)) throw new SyncError(403, SYNC_MESSAGES.notPrimary, 'NOT_PRIMARY')
      assertPrimaryKit(ctx, person)
      rememberPerson(person)
      if (amApproving(ctx)) return
      await takeApprovingRole(ctx, person)
    }),
  )
}

/** Refuses keys that can't sign for a library's primary owner. */
export function assertPrimaryKit(ctx: PassContext, { personId }: PersonKeys) {
  const head = requireHead(ctx)
  const member = memberOfPerson(head, personId)
  if (member?.memberId !== head.primaryOwner) {
    throw new SyncError(403, SYNC_MESSAGES.wrongKit, 'WRONG_KIT')
  }
  if (identityRetired(member)) throw new SyncError(403, SYNC_MESSAGES.kitRetired, 'KIT_RETIRED')
}

type NewKit = { currentKit?: SuppliedKit | undefined; newIdentity?: boolean | undefined }

/**
 * Another kit for the person's keys; those that were made before still work. With `newIdentity`, or where
 * the keys are in other hands, the person gets new keys, and every library is told.
 */
export async function makeNewRecoveryKit({
  currentKit,
  newIdentity = false,
}: NewKit = {}): Promise<RecoveryKit> {
  const begun = loadNextPersonKeys()
  wipePerson(begun)
  if (newIdentity || begun) return replaceIdentity()
  const copy = await withPerson(currentKit, (person) => {
    if (!person || isRetiredAnywhere(person.personId)) return null
    if (currentKit) rememberPerson(person)
    return kitFor(person)
  })
  return copy ?? replaceIdentity()
}

/**
 * Libraries change one after another, and any may fail. So the new keys are kept beside the old ones
 * from the beginning: the next try goes on with them.
 */
async function replaceIdentity(): Promise<RecoveryKit> {
  if (!getIdentityStatus().exists || !loadDeviceKeys()) {
    throw new SyncError(409, 'Turn on a team library, personal sync, backups or App Lock first.')
  }
  const libraryIds = listSyncRows().map((row) => row.library_id)
  const begun = loadNextPersonKeys()
  const person = begun ?? newPersonKeys()
  try {
    for (const libraryId of libraryIds) {
      const ctx = loadContext(libraryId)
      await assertReachable(ctx)
      if (!begun) assertNoKitServes(ctx)
    }
    for (const libraryId of libraryIds) await assertLetIn(libraryId)

    saveNextPersonKeys(person)
    const kit = kitFor(person)
    expectNewKit()
    setPendingKit({ ...kit, createdAt: new Date().toISOString() })
    for (const libraryId of libraryIds) await giveNewIdentity(libraryId, person)
    writePersonPublic(identityPublic(person), getProfile().displayName)
    savePersonKeys(person)
    forgetNextPersonKeys()
    // It is handed over with the answer.
    setPendingKit(null)
    return kit
  } finally {
    wipePerson(person)
  }
}

async function assertReachable({ library: { location } }: PassContext) {
  if (location !== null) await usableFolder(location)
}

/**
 * A copied approving computer joins again first, with the kit. Only where a lost computer has retired the
 * kit does it get new keys before, or nobody could ever approve again.
 */
function assertNoKitServes(ctx: PassContext) {
  if (ctx.row.stopped !== 'clone' || !amApproving(ctx)) return
  if (isRetiredAnywhere(myActiveEntry(ctx)!.member.identity.personId)) return
  throw new SyncError(409, SYNC_MESSAGES.stopped, 'STOPPED')
}

async function assertLetIn(libraryId: string) {
  await withFolderOf(libraryId, async () => {
    const ctx = loadContext(libraryId)
    if (!ctx.row.pending_request) return
    await freshRead(ctx)
    if (myActiveEntry(ctx)) return
    const message = SYNC_MESSAGES.newKitWaitingForApproval({ library: ctx.library.name })
    throw new SyncError(409, message, 'WAITING_FOR_APPROVAL')
  })
}

/** Where another computer approves, that one is asked. */
async function giveNewIdentity(libraryId: string, person: PersonKeys) {
  await withFolderOf(libraryId, async () => {
    const ctx = loadContext(libraryId)
    await freshRead(ctx)
    const me = myActiveEntry(ctx)
    if (!me || me.member.identity.personId === person.personId) return
    const { memberId } = me.member
    const device = devicePublic(ctx.device)
    const identity = identityPublic(person)
    const certificate = makeCertificate(person, device, ctx.syncId, ctx.now())
    const reset = { memberId, identity, device, certificate, revokeOthers: false }
    const op = { type: 'reset-identity' as const, ...reset }
    if (await settleByNewKeys(ctx, op)) return
    if (amApproving(ctx)) await signOps(ctx, [op], null, { evenAsCopy: true })
    else if (ctx.location) {
      const request = makeRequest({
        device: ctx.device,
        kind: 'identity-reset',
        syncId: ctx.syncId,
        identity,
        certificate,
        claimsMember: memberId,
        now: ctx.now(),
      })
      await sendRequest(ctx, request)
    }
  })
}

function kitFor(person: PersonKeys): RecoveryKit {
  const { displayName } = getProfile()
  return { fileName: kitFileName(displayName), ...makeRecoveryKit(person, displayName) }
}

/** Whether a computer that was lost still has these keys, as far as any library knows. */
function isRetiredAnywhere(personId: string): boolean {
  return listSyncRows().some((row) => {
    const head = loadChain(row.library_id).at(-1)
    const member = head && memberOfPerson(head, personId)
    return member ? memberIsActive(member) && identityRetired(member) : false
  })
}
