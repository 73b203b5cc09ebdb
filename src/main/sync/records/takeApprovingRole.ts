/**
 * The primary owner's own key makes this the approving computer, without the one that was.
 *
 * It also settles what two copies of that one have done: each has changed the member list in its own way,
 * and nothing tells their versions apart. So everybody stays where they are until the owner's key has
 * signed a version in place of both.
 */

import { patchRow } from '../folder/context.ts'
import type { PassContext } from '../folder/passContext.ts'
import { devicePublic, type PersonKeys } from '../format/ids.ts'
import { wipePerson } from '../format/keys.ts'
import { makeCertificate } from '../format/proofs.ts'
import type { MemberListRecord } from '../format/records.ts'
import type { MemberListOp } from '../members/operations.ts'
import { findDevice, identityRetired, memberOfPerson } from '../members/record.ts'
import { raiseIssue } from '../store/issues.ts'
import { loadFormerPersonKeys, loadPersonKeys } from '../store/personKeys.ts'
import { forgetLostChanges } from '../store/records.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { signOps } from './signOps.ts'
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
    const signer = copy && [person, former].find((keys) => keys && signsFor(fork.before, keys))
    if (!copy || !signer) {
      await signOps(ctx, takingOver(ctx, chain.at(-1)!, person, [copied]), person)
      return
    }
    stepBack(ctx, fork.before)
    await signOps(ctx, takingOver(ctx, fork.before, signer, [copied, copy]), signer)
  } catch (error) {
    ctx.chain = chain
    throw error
  } finally {
    wipePerson(former)
  }
}

/**
 * The kit was opened on two computers at once, and both have taken the role: these versions count alike.
 * One with new keys is told apart from them. False where there is no such fork.
 */
export async function settleByNewKeys(ctx: PassContext, reset: MemberListOp): Promise<boolean> {
  const { chain, device } = ctx
  const person = loadPersonKeys()
  try {
    const fork = undecidedFork(ctx)
    if (!fork?.signer.personId || !person || !signsFor(fork.before, person)) return false
    stepBack(ctx, fork.before)
    const { deviceId } = device
    await signOps(ctx, [reset, { type: 'hand-approving', deviceId }], person)
    return true
  } catch (error) {
    ctx.chain = chain
    throw error
  } finally {
    wipePerson(person)
  }
}

/** What this computer has changed since is changed again by the next pass. Others' changes are gone. */
function stepBack(ctx: PassContext, { version }: MemberListRecord) {
  const { libraryId } = ctx
  forgetLostChanges(libraryId)
  patchRow(ctx, { reemit: 2 })
  ctx.chain = ctx.chain.slice(0, version)
  const message = SYNC_MESSAGES.forkSettled
  raiseIssue(libraryId, 'record-abandoned', `version ${version + 1}`, message)
}

function signsFor(head: MemberListRecord, { personId }: PersonKeys): boolean {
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
