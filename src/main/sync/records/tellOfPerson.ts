/**
 * What the person has done about stolen computers and keys, on its way into one more library: computers that
 * were removed elsewhere go here too, and new keys take the place of the old ones.
 */

import { amApproving, amPrimary, headOf, myActiveEntry } from '../folder/context.ts'
import type { PassContext } from '../folder/passContext.ts'
import { devicePublic, identityPublic, type PersonKeys } from '../format/ids.ts'
import { wipePerson } from '../format/keys.ts'
import { makeCertificate } from '../format/proofs.ts'
import { readJson } from '../format/readJson.ts'
import { type MemberEntry, type MemberListRecord, versionHash } from '../format/records.ts'
import { type JoinRequest, makeRequest } from '../format/requests.ts'
import type { MemberListOp } from '../members/operations.ts'
import {
  approvingDeviceOf,
  identityRetired,
  isFormerIdentity,
  keysMadeAt,
  type ListedDevice,
  memberOfPerson,
} from '../members/record.ts'
import { areKeysTheirs } from '../members/sharedKeys.ts'
import { isOpenAnywhere } from '../store/issues.ts'
import { lostByOwnWord, lostComputers } from '../store/lostComputers.ts'
import {
  areNewerThanHeld,
  forgetNewKeys,
  heldKeysMade,
  keysFromTeams,
  newKeysToTell,
  noteNewKeys,
} from '../store/newKeys.ts'
import {
  heldPersonId,
  isFormerPerson,
  loadFormerPersonKeys,
  loadPersonKeys,
} from '../store/personKeys.ts'
import { viewpoint } from '../store/viewpoints.ts'
import { SyncError } from '../texts/syncError.ts'
import { asksOtherList } from './disputes.ts'
import { sendRequest } from './sendRequest.ts'
import { signOps } from './signOps.ts'
import { settleByNewKeys, signsFor } from './takeApprovingRole.ts'
import { undecidedFork } from './undecidedFork.ts'

type ResetOp = Extract<MemberListOp, { type: 'reset-identity' }>

/** Needs the newest member list. What is refused now is told by a later pass. */
export async function tellOfPerson(ctx: PassContext) {
  const me = myActiveEntry(ctx)
  if (!me || (ctx.location && !ctx.writable)) return
  try {
    await tell(ctx, me)
  } catch (error) {
    if (!(error instanceof SyncError)) throw error
  }
}

async function tell(ctx: PassContext, me: ListedDevice) {
  const reset = newKeysFor(ctx, me)
  if (reset && newKeysToTell(ctx.libraryId) === 'made' && (await settleByNewKeys(ctx, reset)))
    return
  const onlyHere = !reset || isOpenAnywhere('two-lists')
  const removed = removals(ctx, me, lostByOwnWord({ onlyHere }))
  if (amApproving(ctx)) {
    // A copy signs nothing, unless nobody could ever approve again without new keys.
    const evenAsCopy = reset !== null && identityRetired(me.member)
    if (ctx.row.stopped === 'clone' && !evenAsCopy) return
    const ops = reset ? [reset, ...removed] : removed
    if (ops.length > 0) await signOps(ctx, ops, null, { evenAsCopy })
  } else if (reset && !(await signByFormerKeys(ctx, reset, removed))) {
    // Somebody else's library would call the new keys lost, too, once a lost computer is removed there.
    const isLostIn = removals(ctx, me, lostComputers()).length > 0
    if (amPrimary(ctx) || !isLostIn) await askForReset(ctx, reset)
  }
}

/** Null where the library knows the person's keys, or isn't to hear of them from here. */
function newKeysFor(ctx: PassContext, me: ListedDevice): ResetOp | null {
  const { libraryId, device, syncId, now, chain } = ctx
  const { member } = me
  const held = heldPersonId()
  const head = headOf(ctx)!
  // Keys that somebody there has or had already can't become this member's.
  if (!held || memberOfPerson(head, held) || isFormerIdentity(head, held)) {
    forgetNewKeys(libraryId)
    return null
  }
  if (asksInVain(ctx) || areForgotten(ctx, member, held)) noteNewKeys(libraryId, 'made')
  if (!newKeysToTell(libraryId)) return null
  // This computer gets the newer ones instead.
  if (areNewerThanHeld(head, member, held) && areKeysTheirs(viewpoint(chain, me))) return null
  const madeAt = heldKeysMade(held)?.madeAt
  const person = loadPersonKeys()!
  try {
    const ownPublic = devicePublic(device)
    return {
      type: 'reset-identity',
      memberId: member.memberId,
      identity: identityPublic(person),
      device: ownPublic,
      certificate: makeCertificate(person, ownPublic, syncId, madeAt ? new Date(madeAt) : now()),
      revokeOthers: false,
    }
  } finally {
    wipePerson(person)
  }
}

/** Versions before this one left the primary owner's new keys to the approving computer, which may be gone. */
function asksInVain(ctx: PassContext): boolean {
  const { pending_request: pending } = ctx.row
  if (!pending || newKeysToTell(ctx.libraryId) || !amPrimary(ctx)) return false
  return (readJson(pending) as JoinRequest).kind === 'identity-reset'
}

/**
 * Keys that were made here, or that the approving computer has got, in a library that knows older ones alone: it
 * has been taken off and joined again since it was told, or follows another list now.
 */
function areForgotten(ctx: PassContext, member: MemberEntry, held: string) {
  const { libraryId, chain } = ctx
  const made = heldKeysMade(held)
  const isTeller = made?.here || amApproving(ctx)
  if (!made || !isTeller || newKeysToTell(libraryId) || keysFromTeams().has(held)) return false
  const known = keysMadeAt(chain.at(-1)!, member)
  return isFormerPerson(member.identity.personId) || (known !== null && known < made.madeAt)
}

function removals(
  { device }: PassContext,
  { member }: ListedDevice,
  lost: ReadonlySet<string>,
): MemberListOp[] {
  return member.devices
    .filter(({ deviceId, revokedIn }) => revokedIn === null && lost.has(deviceId))
    .filter(({ deviceId }) => deviceId !== device.deviceId)
    .map(({ deviceId }) => ({ type: 'revoke-device', deviceId }))
}

/**
 * The primary owner's former keys sign those that replace them, whatever has become of the approving computer.
 * If that one is lost, the same version takes its role and puts it out: put out before, it would retire the
 * keys that sign here. False where this computer has none that serve.
 *
 * Only where the new keys were made: a second version by the former ones would count just as much, and only the
 * approving computer could settle that.
 */
async function signByFormerKeys(
  ctx: PassContext,
  reset: ResetOp,
  removed: readonly MemberListOp[],
): Promise<boolean> {
  const isMaker = newKeysToTell(ctx.libraryId) === 'made'
  if (!isMaker || !amPrimary(ctx) || ctx.row.stopped === 'clone' || undecidedFork(ctx)) return false
  const former = loadFormerPersonKeys()
  try {
    const head = headOf(ctx)!
    const signer = former.find((keys) => signsFor(head, keys))
    if (!signer) return false
    await signOps(ctx, [reset, ...takingOver(ctx, head, removed), ...removed], signer)
    return true
  } finally {
    for (const keys of former) wipePerson(keys)
  }
}

function takingOver(
  { device: { deviceId } }: PassContext,
  head: MemberListRecord,
  removed: readonly MemberListOp[],
): MemberListOp[] {
  const approving = approvingDeviceOf(head)
  const isLost = removed.some((op) => op.type === 'revoke-device' && op.deviceId === approving)
  return isLost ? [{ type: 'hand-approving', deviceId }] : []
}

/** Once: what the owner declines isn't asked again. Who follows another list now asks there. */
async function askForReset(ctx: PassContext, reset: ResetOp) {
  const { libraryId, location, device, syncId, now } = ctx
  if (!location || (newKeysToTell(libraryId) === 'asked' && !hasAskedOtherList(ctx))) return
  const { identity, certificate, memberId } = reset
  const request = makeRequest({
    device,
    kind: 'identity-reset',
    syncId,
    identity,
    certificate,
    claimsMember: memberId,
    list: versionHash(headOf(ctx)!),
    now: now(),
  })
  await sendRequest(ctx, request)
  noteNewKeys(libraryId, 'asked')
}

function hasAskedOtherList(ctx: PassContext): boolean {
  const { pending_request: pending } = ctx.row
  return pending !== null && asksOtherList(ctx, readJson(pending) as JoinRequest)
}

/**
 * Works with the keys by which a library knows the person: it may not have heard yet of those that replaced
 * them on this computer, and does by the next pass.
 */
export async function withKeysKnownThere<Result>(
  { libraryId, chain }: PassContext,
  person: PersonKeys,
  work: (keys: PersonKeys) => Promise<Result>,
): Promise<Result> {
  const former = loadFormerPersonKeys()
  try {
    const isKnown = ({ personId }: PersonKeys) => memberOfPerson(chain.at(-1)!, personId) !== null
    const held = heldPersonId()
    const replaced = held === person.personId && !isKnown(person) && former.find(isKnown)
    const keys = replaced || person
    const result = await work(keys)
    const isFormer = former.some(({ personId }) => personId === keys.personId)
    if (isFormer && keys.personId !== held) noteNewKeys(libraryId, 'received')
    return result
  } finally {
    for (const keys of former) wipePerson(keys)
  }
}
