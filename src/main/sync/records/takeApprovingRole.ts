/**
 * The primary owner's own key makes this the approving computer, without the one that was.
 *
 * It also settles what two copies of that one have done: each has changed the member list in its own way,
 * and nothing tells their versions apart. So everybody stays where they are until the owner's key has
 * signed a version in place of both.
 */

import type { PassContext } from '../folder/passContext.ts'
import { devicePublic, identityPublic, type PersonKeys } from '../format/ids.ts'
import { wipePerson } from '../format/keys.ts'
import { makeCertificate } from '../format/proofs.ts'
import { type MemberListRecord, versionHash } from '../format/records.ts'
import { removalsAbove } from '../members/forks.ts'
import type { MemberListOp } from '../members/operations.ts'
import { findDevice, identityRetired, memberById, memberOfPerson } from '../members/record.ts'
import { raiseIssue } from '../store/issues.ts'
import { loadFormerPersonKeys, loadPersonKeys } from '../store/personKeys.ts'
import { loadSeenRecords, saveChain } from '../store/records.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { signOps } from './signOps.ts'
import { noteAbandoned } from './syncRecords.ts'
import { undecidedFork } from './undecidedFork.ts'

/** `copied`: a computer that exists twice, and goes. `person` are the primary owner's keys. */
export async function takeApprovingRole(
  ctx: PassContext,
  person: PersonKeys,
  copied: string | null = null,
) {
  const { chain } = ctx
  const former = loadFormerPersonKeys()
  try {
    const fork = undecidedFork(ctx)
    const copy = fork?.signer.deviceId
    const signer = copy && [person, ...former].find((keys) => keys && signsFor(fork.before, keys))
    if (!copy || !signer) {
      await signOps(ctx, takingOver(ctx, chain.at(-1)!, person, [copied]), person)
      return
    }
    const ops = takingOver(ctx, fork.before, signer, [copied, copy])
    // With a lost computer go the keys that sign here: so it is put out again by the next version.
    await signInPlace(ctx, fork, ops, signer, removals(ctx, fork))
  } catch (error) {
    ctx.chain = chain
    throw error
  } finally {
    for (const keys of former) wipePerson(keys)
  }
}

/**
 * Whether the person's keys can settle such a fork: also those that one of its versions has replaced, or
 * retired with a lost computer.
 */
export function canSettleFork(ctx: PassContext, person: PersonKeys): boolean {
  const fork = undecidedFork(ctx)
  return fork?.signer.deviceId !== undefined && signsFor(fork.before, person)
}

/**
 * The kit was opened on two computers at once, and both have taken the role: these versions count alike.
 * One with new keys is told apart from them. False where there is no such fork.
 */
export async function settleByNewKeys(ctx: PassContext, reset: MemberListOp): Promise<boolean> {
  const { chain, device } = ctx
  const held = [loadPersonKeys(), ...loadFormerPersonKeys()]
  try {
    const fork = undecidedFork(ctx)
    const person = fork?.signer.personId && held.find((keys) => keys && signsFor(fork.before, keys))
    if (!person || fork.isFinal) return false
    const { deviceId } = device
    const handOver: MemberListOp = { type: 'hand-approving', deviceId }
    await signInPlace(ctx, fork, [reset, handOver, ...removals(ctx, fork)], person)
    return true
  } catch (error) {
    ctx.chain = chain
    throw error
  } finally {
    for (const keys of held) wipePerson(keys)
  }
}

/**
 * Where no keys of the person can settle such a fork, since a lost computer had retired them before: then a
 * copy signs that it goes itself, which outweighs whatever both have signed before. `person` are the keys
 * with which its owner comes back.
 */
export async function settleByGoing(ctx: PassContext, person: PersonKeys) {
  const { chain, device } = ctx
  const former = loadFormerPersonKeys()
  try {
    const fork = undecidedFork(ctx)
    if (fork?.signer.deviceId !== device.deviceId || fork.isFinal) return
    const { before } = fork
    if ([person, ...former].some((keys) => signsFor(before, keys))) return
    const { deviceId } = device
    const memberId = before.primaryOwner
    const ownPublic = devicePublic(device)
    const putOut = removals(ctx, fork)
    const isPutOut = (id: string) =>
      putOut.some((op) => op.type === 'revoke-device' && op.deviceId === id)
    // Some computer has to approve as long as there is one.
    const heir = memberById(before, memberId)!.devices.find(
      (other) =>
        other.revokedIn === null && other.deviceId !== deviceId && !isPutOut(other.deviceId),
    )
    const ops: MemberListOp[] = [
      {
        type: 'reset-identity',
        memberId,
        identity: identityPublic(person),
        device: ownPublic,
        certificate: makeCertificate(person, ownPublic, ctx.syncId, ctx.now()),
        revokeOthers: false,
      },
      ...(heir ? [{ type: 'hand-approving' as const, deviceId: heir.deviceId }] : []),
      ...putOut,
      { type: 'revoke-device', deviceId, asCopy: true },
    ]
    await signInPlace(ctx, fork, ops, null)
  } catch (error) {
    ctx.chain = chain
    throw error
  } finally {
    for (const keys of former) wipePerson(keys)
  }
}

type Fork = NonNullable<ReturnType<typeof undecidedFork>>

/** Whoever either side has put out stays out, but for the computer that the owner sits at. */
function removals({ libraryId, device }: PassContext, { before }: Fork): MemberListOp[] {
  return removalsAbove(before, loadSeenRecords(libraryId).values()).filter(
    (op) => op.type !== 'revoke-device' || op.deviceId !== device.deviceId,
  )
}

/**
 * What this computer has changed since is changed again by the next pass, and `later` with it. The other
 * side's changes are gone.
 */
export async function signInPlace(
  ctx: PassContext,
  { before: { version }, other }: Pick<Fork, 'before' | 'other'>,
  ops: readonly MemberListOp[],
  person: PersonKeys | null,
  later: readonly MemberListOp[] = [],
) {
  noteAbandoned(ctx)
  saveChain(ctx.libraryId, ctx.chain, [other], new Map([[versionHash(other), later]]))
  ctx.chain = ctx.chain.slice(0, version)
  // New keys are the way out where a copy has no others that work.
  const evenAsCopy = ops.some(({ type }) => type === 'reset-identity')
  await signOps(ctx, ops, person, { evenAsCopy })
  const message = SYNC_MESSAGES.forkSettled
  raiseIssue(ctx.libraryId, 'record-abandoned', `version ${version + 1}`, message)
}

/** Whether the keys are the primary owner's, and nobody else is known to have them. */
export function signsFor(head: MemberListRecord, { personId }: PersonKeys): boolean {
  const member = memberOfPerson(head, personId)
  return member?.memberId === head.primaryOwner && !identityRetired(member)
}

function takingOver(
  { device: keys, syncId, now }: PassContext,
  head: MemberListRecord,
  person: PersonKeys,
  copies: readonly (string | null)[],
): MemberListOp[] {
  const device = devicePublic(keys)
  const certificate = makeCertificate(person, device, syncId, now())
  return [
    ...copies
      .filter((deviceId) => deviceId !== null && findDevice(head, deviceId) !== null)
      .map(
        (deviceId): MemberListOp => ({ type: 'revoke-device', deviceId: deviceId!, asCopy: true }),
      ),
    { type: 'attach-device', memberId: head.primaryOwner, device, certificate, voucher: null },
    { type: 'hand-approving', deviceId: device.deviceId },
  ]
}
