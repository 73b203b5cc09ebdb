/** What a person does with their recovery kit, and how they get another one. */

import type { PendingKit, RecoveryKit } from '../../../shared/schemas/kits.ts'
import { errorKind } from '../../log/log.ts'
import { expectNewKit, getIdentityStatus, getProfile } from '../../storage/identity.ts'
import { syncedLibraryIds } from '../answers/syncStatus.ts'
import {
  amApproving,
  amPrimary,
  headOf,
  loadContext,
  myActiveEntry,
  myEntry,
  requireHead,
} from '../folder/context.ts'
import type { PassContext } from '../folder/passContext.ts'
import { identityPublic, type PersonKeys } from '../format/ids.ts'
import { newPersonKeys, wipePerson } from '../format/keys.ts'
import { kitFileName, makeRecoveryKit, type SuppliedKit } from '../format/kits.ts'
import { syncHost } from '../host.ts'
import { identityRetired, keysMadeAt, memberIsActive, memberOfPerson } from '../members/record.ts'
import { freshRead, runPass } from '../pass.ts'
import { assertFollowsList } from '../records/disputes.ts'
import { signsFor, takeApprovingRole } from '../records/takeApprovingRole.ts'
import { tellOfPerson, withKeysKnownThere } from '../records/tellOfPerson.ts'
import { loadDeviceKeys, lostDeviceId } from '../store/deviceKeys.ts'
import { notePuttingOut } from '../store/lostComputers.ts'
import { noteKeysMade, noteNewKeys } from '../store/newKeys.ts'
import { setPendingKit } from '../store/pendingKit.ts'
import {
  forgetNextPersonKeys,
  loadFormerPersonKeys,
  loadNextPersonKeys,
  savePersonKeys,
  writePersonPublic,
} from '../store/personKeys.ts'
import { loadChain } from '../store/records.ts'
import { listSyncRows } from '../store/syncRow.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'
import { withFolderOf } from './folderOf.ts'
import { rememberPerson, requirePerson, withPerson } from './person.ts'
import { puttingOut } from './setUp.ts'

/** For a primary owner whose approving computer is lost: this one takes its place. */
export async function takeApprovingRoleWithKit(libraryId: string, kit: SuppliedKit) {
  await withPerson(kit, (given) =>
    withFolderOf(libraryId, async () => {
      const person = requirePerson(given)
      const ctx = loadContext(libraryId)
      ctx.kitOf = person.personId
      await freshRead(ctx)
      requireHead(ctx)
      if (!amPrimary(ctx)) throw new SyncError(403, SYNC_MESSAGES.notPrimary, 'NOT_PRIMARY')
      await withKeysKnownThere(ctx, person, async (keys) => {
        assertPrimaryKit(ctx, keys)
        rememberPerson(person)
        if (!amApproving(ctx)) await takeApprovingRole(ctx, keys)
      })
      await tellOfPerson(ctx)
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

/** A copy of the kit that the person hasn't said to have saved; null where they have, or there are no keys. */
export function unconfirmedKit(): Promise<PendingKit | null> {
  return withPerson(undefined, (person) => {
    if (!person || !getIdentityStatus().needsKitConfirmation) return null
    return { ...kitFor(person), createdAt: new Date().toISOString() }
  })
}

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
  if (newIdentity || begun) return replaceOnce()
  const copy = await withPerson(currentKit, (person) => {
    if (!person || isRetiredAnywhere(person.personId)) return null
    if (currentKit) rememberPerson(person)
    return kitFor(person)
  })
  return copy ?? replaceOnce()
}

let replacing: Promise<RecoveryKit> | null = null

/** Asked for twice at once, a second kit would be for other keys than the first. */
function replaceOnce(): Promise<RecoveryKit> {
  replacing ??= replaceIdentity().finally(() => {
    replacing = null
  })
  return replacing
}

/** From here on the new keys are the person's. Libraries that can't be told now hear of them by their next pass. */
async function replaceIdentity(): Promise<RecoveryKit> {
  if (lostDeviceId()) throw new SyncError(409, SYNC_MESSAGES.keysLostElsewhere, 'KEYS_LOST')
  if (!getIdentityStatus().exists || !loadDeviceKeys()) {
    throw new SyncError(409, 'Turn on a team library, personal sync, backups or App Lock first.')
  }
  const libraryIds = listSyncRows().map((row) => row.library_id)
  // An earlier version may have stopped half-way: some libraries know these already.
  const begun = loadNextPersonKeys()
  const person = begun ?? newPersonKeys()
  try {
    if (!begun) for (const libraryId of libraryIds) assertNoKitServes(loadContext(libraryId))
    for (const libraryId of libraryIds) await assertLetIn(libraryId)

    const kit = kitFor(person)
    notePuttingOut(puttingOut())
    expectNewKit()
    setPendingKit({ ...kit, createdAt: new Date().toISOString() })
    for (const libraryId of libraryIds) noteNewKeys(libraryId, 'made')
    noteKeysMade({
      personId: person.personId,
      madeAt: afterAllKnown(libraryIds),
      here: true,
    })
    savePersonKeys(person)
    writePersonPublic(identityPublic(person), getProfile().displayName)
    forgetNextPersonKeys()
    await Promise.all(libraryIds.map(tellLibrary))
    const answer = { ...kit, ...librariesOfKits(person) }
    // It is handed over with the answer.
    setPendingKit(null)
    return answer
  } finally {
    wipePerson(person)
  }
}

/** Now, but later than the keys that they replace, whatever the clocks say. */
function afterAllKnown(libraryIds: readonly string[]): string {
  const known = libraryIds.map((libraryId) => {
    const ctx = loadContext(libraryId)
    const me = myActiveEntry(ctx)
    return Date.parse((me && keysMadeAt(headOf(ctx)!, me.member)) ?? '')
  })
  const times = known.filter((time) => !Number.isNaN(time)).map((time) => time + 1)
  return new Date(Math.max(syncHost().now().getTime(), ...times)).toISOString()
}

async function tellLibrary(libraryId: string) {
  try {
    await withFolderOf(libraryId, async () => {
      const ctx = loadContext(libraryId)
      if (ctx.location) await runPass(ctx)
      else await tellOfPerson(ctx)
    })
  } catch (error) {
    console.warn(`[sync] a library hears of the new keys later: ${errorKind(error)}`)
  }
}

/** By their names, which libraries here the new kit is for, and which still need the old one. */
function librariesOfKits(person: PersonKeys) {
  const old = librariesOfOldKit(person)
  const mine = syncedLibraryIds().filter((id) => myActiveEntry(loadContext(id)))
  const namesOf = (ids: readonly string[]) => ids.map((id) => loadContext(id).library.name)
  return { newKitFor: namesOf(mine.filter((id) => !old.includes(id))), oldKitFor: namesOf(old) }
}

/**
 * The person's own libraries where nothing on this computer signs for them. The new keys wait there for the
 * approving computer: if it is gone, only the old kit takes its place.
 */
function librariesOfOldKit({ personId }: PersonKeys): string[] {
  const former = loadFormerPersonKeys()
  try {
    return syncedLibraryIds().flatMap((libraryId) => {
      const ctx = loadContext(libraryId)
      const head = headOf(ctx)
      const member = myEntry(ctx)?.member
      const isOwn = member !== undefined && member.memberId === head!.primaryOwner
      if (!isOwn || member.identity.personId === personId || identityRetired(member)) return []
      const isTold =
        amApproving(ctx) || (amPrimary(ctx) && former.some((keys) => signsFor(head!, keys)))
      return isTold ? [] : [libraryId]
    })
  } finally {
    for (const keys of former) wipePerson(keys)
  }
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

/** A folder that is out of reach tells nothing, and holds nobody up. */
async function assertLetIn(libraryId: string) {
  await withFolderOf(libraryId, async () => {
    const ctx = loadContext(libraryId)
    assertFollowsList(ctx)
    if (!ctx.row.pending_request || myActiveEntry(ctx)) return
    const { offline } = await runPass(ctx)
    if (offline || myEntry(ctx)) return
    const message = SYNC_MESSAGES.newKitWaitingForApproval({ library: ctx.library.name })
    throw new SyncError(409, message, 'WAITING_FOR_APPROVAL')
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
