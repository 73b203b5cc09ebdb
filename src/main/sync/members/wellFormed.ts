/**
 * Whether one version of the member list may follow another. Every computer judges every record
 * by these rules and so follows the same list without asking anybody. They look at the clear
 * fields alone: who had the authority, and that only allowed things happened in between.
 */

import { isDeepStrictEqual } from 'node:util'
import { MalformedError, same } from '../format/canonical.ts'
import { ZERO64 } from '../format/layout.ts'
import type { LibraryContext } from '../format/libraryFile.ts'
import { isSignedBy } from '../format/proofs.ts'
import {
  type DeviceEntry,
  type MemberEntry,
  type MemberListRecord,
  type RecordSigner,
  versionHash,
} from '../format/records.ts'
import { deviceIsCertified, voucherDeviceOf } from './certified.ts'
import {
  activeDeviceIds,
  approvingDeviceOf,
  deviceIsActive,
  findDevice,
  identityPublicOf,
  identityRetired,
  keyringRecipients,
  type ListedDevice,
  memberById,
  memberIsActive,
  memberOfPerson,
} from './record.ts'
import { shapeProblem } from './shape.ts'

/**
 * The flag is present for rules about the signer and left out otherwise, rather than set to false.
 */
type RecordVerdict = { ok: true } | { ok: false; reason: string; unauthorisedSigner?: true }

/** `previous` is null for the first version. Never throws, whatever the record holds. */
export function wellFormed(
  previous: MemberListRecord | null,
  record: MemberListRecord,
  lib: LibraryContext,
): RecordVerdict {
  try {
    // The shape comes first because the checks after it read fields without asking whether they
    // are there.
    const problem = shapeProblem(record, lib)
    if (problem) return { ok: false, reason: problem }
    // This has to run before checkFirst, which relies on the primary owner being in the list.
    checkOwner(record, lib)
    if (previous) checkNext(previous, record, lib)
    else checkFirst(record, lib)
    checkBoundaries(previous, record)
    checkKeyring(previous, record)
    return { ok: true }
  } catch (error) {
    if (error instanceof BrokenRule) return error.verdict
    // Whatever else is thrown while reading a broken record also ends as a refusal, with one of
    // two general reasons.
    return { ok: false, reason: error instanceof MalformedError ? 'malformed' : 'bad shape' }
  }
}

/** The member who may sign as this signer over a version, with the key; null for nobody. */
export function signerKey(previous: MemberListRecord, signer: RecordSigner) {
  if (signer.deviceId !== undefined) {
    const found = findDevice(previous, signer.deviceId)
    // Both the member and the computer have to be active in the earlier version, so a computer
    // revoked there has no key to sign with.
    if (!found || !deviceIsActive(found.member, found.device)) return null
    return { signingPublicKey: found.device.signingPublicKey, member: found.member }
  }
  const member = memberOfPerson(previous, signer.personId)
  // Keys that count as retired sign nothing until a reset replaces them, even while their member
  // is active.
  if (!member || !memberIsActive(member) || identityRetired(member)) return null
  return { signingPublicKey: member.identity.signingPublicKey, member }
}

/** The first rule that a record breaks ends its judgement. */
class BrokenRule extends Error {
  readonly verdict: RecordVerdict & { ok: false }

  constructor(verdict: BrokenRule['verdict']) {
    super(verdict.reason)
    this.verdict = verdict
  }
}

/**
 * The assertion also narrows types: after must(owner !== null, ...) the code may use owner without
 * a further check.
 */
function must(holds: boolean, reason: string): asserts holds {
  if (!holds) throw new BrokenRule({ ok: false, reason })
}

/** For rules about who signed: breaking one is told apart from a mere mistake. */
function signerMust(holds: boolean, reason: string): asserts holds {
  if (!holds) throw new BrokenRule({ ok: false, reason, unauthorisedSigner: true })
}

/**
 * These rules need no earlier version, so they hold for the first one and for each that follows.
 */
function checkOwner(record: MemberListRecord, lib: LibraryContext) {
  const owner = memberById(record, record.primaryOwner)
  must(
    owner !== null && memberIsActive(owner) && owner.role === 'owner',
    'primary owner is not an active owner',
  )
  must(!lib.personal || record.members.length === 1, 'a personal library has one member')
  // Given the owner alone, this lists their computers and nobody else's.
  const active = activeDeviceIds({ members: [owner] })
  const approving = approvingDeviceOf(record)
  // Having no approving computer is allowed just when the owner has no active one. As long as
  // there is one, null is refused.
  must(
    approving === null ? active.length === 0 : active.includes(approving),
    'the approving computer isn’t an active computer of the primary owner',
  )
}

function checkFirst(record: MemberListRecord, lib: LibraryContext) {
  const { version, prev, signer, members } = record
  // The closed field has to be absent; even false would be refused here.
  must(version === 1 && prev === ZERO64 && record.closed === undefined, 'bad first version')
  must(signer.deviceId !== undefined, 'first version signed by a device')
  // checkOwner has already shown that this member exists.
  const owner = memberById(record, record.primaryOwner)!
  const device = owner.devices.find(({ deviceId }) => deviceId === signer.deviceId)
  signerMust(device !== undefined, 'first version not signed by its primary owner')
  const { personId, signingPublicKey } = owner.identity
  // Both the id and the key have to be the creator's, since a first version has no earlier list
  // that could give its signer authority.
  signerMust(
    personId === lib.creator.personId && signingPublicKey === lib.creator.signingPublicKey,
    'first primary owner is not the creator',
  )
  signerMust(isSignedBy(record, device.signingPublicKey), 'signature')
  // The field may be left out. If it is there, it has to name the computer that signed.
  must(
    record.approvingDevice === undefined || record.approvingDevice === signer.deviceId,
    'the creator’s computer is the first approving computer',
  )
  for (const member of members) {
    must(isNewMember(member, 1), 'bad first version member')
    // The set is shared by the checks of one member's computers and starts empty for the next
    // member, so nothing carries over between people.
    const proven = new Set<string>()
    for (const device of member.devices) {
      must(isNewDevice(device, 1), 'bad first version device')
      must(deviceIsCertified(lib.libraryId, member, device, proven), 'device not certified')
    }
  }
  // checkKeyring compares epochs with the version before and has none here, so the starting value
  // is fixed at this point.
  must(record.keyring.epoch === 1, 'bad keyring')
}

function checkNext(previous: MemberListRecord, record: MemberListRecord, lib: LibraryContext) {
  // The number alone would let two different histories meet. The hash ties the record to this very
  // predecessor: after version 5, just a 6 that names the hash of that 5 will do.
  must(
    record.version === previous.version + 1 && record.prev === versionHash(previous),
    'does not follow its previous version',
  )
  // The signer is judged by the previous version. Judged by the new one, a record could grant its
  // own signer the right to sign it.
  checkSigner(previous, record)
  checkClosing(previous, record, lib)
  // The old owner is looked up in the new record. They may hand the library over, but have to be
  // active in it still, so transfer and departure take two versions.
  const owner = memberById(record, previous.primaryOwner)
  must(owner !== null && memberIsActive(owner), 'the primary owner removed themselves')

  const before = listed(previous)
  // Entries are matched by id, so their order in the list doesn't matter to these checks.
  const after = new Map(record.members.map((member) => [member.memberId, member]))
  for (const member of previous.members) {
    const next = after.get(member.memberId)
    must(next !== undefined, 'a member entry disappeared')
    checkMember(member, next, { before, record, lib })
  }
  for (const member of record.members) {
    if (!before.memberIds.has(member.memberId)) checkNewMember(member, { before, record, lib })
  }
}

function checkSigner(previous: MemberListRecord, record: MemberListRecord) {
  const { signer } = record
  const key = signerKey(previous, signer)
  signerMust(
    key !== null && key.member.memberId === previous.primaryOwner,
    'not signed by the primary owner',
  )
  // A person's own keys skip this rule. A computer has to be the one that approves in the version
  // before, not one that the new record names.
  signerMust(
    signer.deviceId === undefined || signer.deviceId === approvingDeviceOf(previous),
    'not signed by the approving computer',
  )
  // The signature is checked last, with the key from the earlier list, so a signer without
  // authority is refused for that even if the signature is true.
  signerMust(isSignedBy(record, key.signingPublicKey), 'signature')
}

function checkClosing(previous: MemberListRecord, record: MemberListRecord, lib: LibraryContext) {
  must(!previous.closed, 'the library was deleted')
  // An ordinary version is done here; what follows concerns the closing one.
  if (!record.closed) return
  must(!lib.personal, 'the personal library can’t be deleted')
  // The owner's keys can sign other versions, but not this one. With a computer as signer,
  // checkSigner has already made sure that it is the approving one.
  must(record.signer.deviceId !== undefined, 'only the approving computer deletes the library')
  must(
    record.primaryOwner === previous.primaryOwner &&
      approvingDeviceOf(record) === approvingDeviceOf(previous) &&
      unchanged(record.members, previous.members),
    'the closing version changes nothing else',
  )
}

/** Who and what the version before knows, in any state. */
type Listed = {
  memberIds: Set<string>
  devices: Map<string, ListedDevice>
  /**
   * Former identities are in here too, so keys that were once replaced stay known and can't come
   * back.
   */
  personIds: Set<string>
}

type Judgement = { before: Listed; record: MemberListRecord; lib: LibraryContext }

function listed({ members }: MemberListRecord): Listed {
  return {
    memberIds: new Set(members.map((member) => member.memberId)),
    devices: new Map(
      members.flatMap((member) =>
        member.devices.map((device) => [device.deviceId, { member, device }]),
      ),
    ),
    personIds: new Set(
      members.flatMap(({ identity, formerIdentities }) =>
        [identity, ...formerIdentities].map(({ personId }) => personId),
      ),
    ),
  }
}

/**
 * For somebody active, version 6 may leave removedIn null or set it to 6. For somebody removed in
 * 4, it may keep 4 or go back to null, but not say 6.
 */
function checkMember(member: MemberEntry, next: MemberEntry, judgement: Judgement) {
  const { version } = judgement.record
  must(next.addedIn === member.addedIn, 'addedIn changed')
  // Who was removed can come back, but is never removed in another version instead.
  must(next.removedIn === null || next.removedIn === (member.removedIn ?? version), 'bad removedIn')
  // A changed person id is what makes a reset. Any other difference in the identity, such as a new
  // encryption key under the same id, is refused below.
  const wasReset = next.identity.personId !== member.identity.personId
  if (wasReset) checkReset(member, next, judgement)
  else {
    must(
      unchanged(next.identity, member.identity) &&
        unchanged(next.formerIdentities, member.formerIdentities),
      'identity changed without a reset',
    )
  }

  const proven = new Set<string>()
  const devices = new Map(next.devices.map((device) => [device.deviceId, device]))
  for (const device of member.devices) {
    const entry = devices.get(device.deviceId)
    must(entry !== undefined, 'a device entry disappeared')
    checkDevice(device, entry, version)
    // Untouched proofs aren't verified again. That lets a computer keep a certificate by its
    // person's former keys after a reset.
    if (unchanged(proofsOf(device), proofsOf(entry))) continue
    // A proof may be replaced just in the version that resets the identity, and by a certificate
    // from the new keys. A voucher in its place doesn't count.
    const isRenewed = wasReset && entry.certificate?.personId === next.identity.personId
    must(isRenewed, 'a device’s proof changed')
    must(deviceIsCertified(judgement.lib.libraryId, next, entry, proven), 'device not certified')
  }

  const known = new Set(member.devices.map((device) => device.deviceId))
  for (const device of next.devices) {
    if (known.has(device.deviceId)) continue
    checkNewDevice(device, judgement)
    // A member who comes back in this version may get a computer in it, since the new entry is
    // what is asked.
    must(memberIsActive(next), 'a device attached to a removed member')
    must(newDeviceCertified(judgement.lib.libraryId, next, device, proven), 'device not certified')
  }
}

function checkReset(member: MemberEntry, next: MemberEntry, { before, record }: Judgement) {
  // This covers present and former keys of every member, including those who were removed.
  must(!before.personIds.has(next.identity.personId), 'identity reset to a known identity')
  // The old keys end one version before the new ones begin: held since 2 and reset in 6, they are
  // kept as 2 through 5.
  const replaced = {
    ...identityPublicOf(member.identity),
    from: member.identity.since,
    through: record.version - 1,
  }
  // The earlier history has to stay as it was, with exactly this entry added at its end.
  must(
    same(next.formerIdentities, [...member.formerIdentities, replaced]) &&
      next.identity.since === record.version,
    'bad identity reset',
  )
}

function checkDevice(device: DeviceEntry, next: DeviceEntry, version: number) {
  must(
    next.signingPublicKey === device.signingPublicKey &&
      next.encryptionPublicKey === device.encryptionPublicKey &&
      next.approvedIn === device.approvedIn,
    'a device entry changed',
  )
  // A revoked computer keeps its number for good, even when its member is let in again. One that
  // is active can be revoked in this version but not with an earlier number.
  if (device.revokedIn !== null) {
    must(next.revokedIn === device.revokedIn, 'revocation is final')
  } else {
    must(next.revokedIn === null || next.revokedIn === version, 'bad revokedIn')
  }
  const isRevokedNow = device.revokedIn === null && next.revokedIn !== null
  // Whether a computer was lost is settled in the version that revokes it. Later it can't be
  // marked as lost, nor as found.
  must(next.revokedAsLost === device.revokedAsLost || isRevokedNow, 'bad revokedAsLost')
  // The gap may be given up in a later version than the revocation, but once it is set, the number
  // stands: 7 can't become 8.
  must(
    device.abandonedThrough === null || next.abandonedThrough === device.abandonedThrough,
    'abandonedThrough changed',
  )
  must(
    next.abandonedThrough === null || next.revokedIn !== null,
    'only a revoked device’s gap is abandoned',
  )
}

function checkNewMember(member: MemberEntry, judgement: Judgement) {
  const { before, record, lib } = judgement
  must(isNewMember(member, record.version), 'bad new member')
  // Somebody who was in the list before returns through their old entry, not as a new member with
  // the same keys.
  must(!before.personIds.has(member.identity.personId), 'a new member with a known identity')
  const proven = new Set<string>()
  for (const device of member.devices) {
    checkNewDevice(device, judgement)
    must(newDeviceCertified(lib.libraryId, member, device, proven), 'device not certified')
  }
}

function checkNewDevice(device: DeviceEntry, { before, record }: Judgement) {
  // This looks through all computers of the earlier version, revoked ones included, so none can
  // enter a second time under another member.
  must(!before.devices.has(device.deviceId), 'a device moved between members')
  must(isNewDevice(device, record.version), 'bad new device')
}

/** Lost keys certify nothing new, and a revoked computer vouches for nobody. */
function newDeviceCertified(
  libraryId: string,
  member: MemberEntry,
  device: DeviceEntry,
  proven: Set<string>,
): boolean {
  // A valid chain of proofs is needed but isn't enough for a new computer; the rest asks whether
  // whoever gave the proof may still do so.
  if (!deviceIsCertified(libraryId, member, device, proven)) return false
  if (device.certificate) {
    // The entry is the one in the new version. If that same version has the keys retired, they
    // already let nobody else in.
    const isCurrent = device.certificate.personId === member.identity.personId
    return !(isCurrent && identityRetired(member))
  }
  const voucherDevice = voucherDeviceOf(member, device)
  // The voucher has to be active in the new version as well, so one that is revoked in it can't
  // bring in another computer at the same time.
  return voucherDevice !== null && deviceIsActive(member, voucherDevice)
}

function isNewMember(member: MemberEntry, version: number): boolean {
  return (
    member.addedIn === version &&
    member.removedIn === null &&
    member.formerIdentities.length === 0 &&
    member.identity.since === version
  )
}

function isNewDevice(device: DeviceEntry, version: number): boolean {
  return (
    device.approvedIn === version && device.revokedIn === null && device.abandonedThrough === null
  )
}

function proofsOf({ certificate, voucher }: DeviceEntry) {
  return { certificate, voucher }
}

/** A computer that is revoked in this version still gets a boundary in it. */
function checkBoundaries(previous: MemberListRecord | null, record: MemberListRecord) {
  // A computer active in both versions is in this list twice, which merely repeats its check.
  const writers = [...activeDeviceIds(record), ...(previous ? activeDeviceIds(previous) : [])]
  for (const deviceId of writers) {
    // Own properties alone count, so an id that matches a name inherited by every object isn't
    // taken for an entry.
    must(Object.hasOwn(record.verified, deviceId), 'a device’s boundary is missing')
    if (!previous || !Object.hasOwn(previous.verified, deviceId)) continue
    // An equal number is fine: a computer need not have written anything since.
    must(record.verified[deviceId].seq >= previous.verified[deviceId].seq, 'a boundary went down')
  }
}

function checkKeyring(previous: MemberListRecord | null, record: MemberListRecord) {
  const { keyring } = record
  const recipients = keyringRecipients(record)
  const holders = Object.keys(keyring.copies)
  // Keys of an object are distinct, so equal counts and every holder being a recipient mean that
  // both sets are the same. With the count alone, one copy could be exchanged for another.
  must(
    holders.length === recipients.size && holders.every((id) => recipients.has(id)),
    'keyring copies don’t match the members',
  )
  if (!previous) return
  const before = previous.keyring
  // Somebody who held the key and holds none now must not be able to read on.
  const isDropped = Object.keys(before.copies).some((id) => !recipients.has(id))
  // The epoch goes up by one however many lost access, and stays if nobody did. From epoch 3,
  // dropping two recipients at once gives 4, and adding one leaves 3.
  must(
    keyring.epoch === before.epoch + (isDropped ? 1 : 0),
    'the keyring epoch doesn’t follow its changes',
  )
  // Just the old part is compared, so new links may follow it. A chain that became shorter gives a
  // shorter slice and is refused.
  must(
    unchanged(keyring.chain.slice(0, before.chain.length), before.chain),
    'the keyring chain changed',
  )
}

/** Most of a list stays as it was, and needs no canonical texts to show it. */
function unchanged(a: unknown, b: unknown): boolean {
  // A difference found by the quick comparison isn't final; the canonical form decides.
  return isDeepStrictEqual(a, b) || same(a, b)
}
