/** Works out the member list after some changes. Nothing is signed or stored here. */

import type { DevicePublic } from '../format/ids.ts'
import type {
  DeviceEntry,
  MemberEntry,
  MemberListRecord,
  RecordPrivate,
} from '../format/records.ts'
import { SyncError } from '../texts/syncError.ts'
import type { MemberListOp } from './operations.ts'
import { displayNameOf } from './privatePart.ts'
import {
  approvingDeviceOf,
  earliestActiveDevice,
  findDevice,
  identityEntry,
  identityPublicOf,
  memberById,
  memberIsActive,
} from './record.ts'

/**
 * The list as it stands after all operations. Removed people and revoked computers stay in
 * `members`, marked by `removedIn` and `revokedIn`, so being listed doesn't mean having access.
 */
type ChangedList = {
  members: MemberEntry[]
  primaryOwner: string
  approvingDevice: string | null
  private: RecordPrivate
  /** The operations that changed something. */
  applied: MemberListOp[]
  /** The library is deleted for everyone. */
  closed: boolean
}

/** A change that the list doesn't allow; none of the others then takes effect either. */
export class OpError extends SyncError {
  constructor(message: string) {
    super(409, message)
  }
}

/** Changes neither the record nor its private part. */
export function applyOps(
  previous: MemberListRecord,
  privatePart: RecordPrivate,
  ops: readonly MemberListOp[],
  personal: boolean,
): ChangedList {
  // Operations write into this draft in place. The members and the private part are therefore deep
  // copies: when an operation throws halfway, the caller's record still holds its old state.
  const draft: Draft = {
    version: previous.version + 1,
    personal,
    isAlone: ops.length === 1,
    members: structuredClone(previous.members),
    primaryOwner: previous.primaryOwner,
    approvingDevice: approvingDeviceOf(previous),
    private: structuredClone(privatePart),
    closed: false,
  }
  // The filter does the work as well as the sorting out: it runs the operations in order, each on
  // what the earlier ones left behind, and keeps those that returned true. A throw ends the whole
  // run.
  const applied = ops.filter((op) => applyOp(draft, op))
  const { members, primaryOwner, private: changed, closed } = draft
  // The approving computer is settled only now, after the last operation. Revoking it and handing
  // its role to another computer can therefore come in either order within one change.
  return {
    members,
    primaryOwner,
    approvingDevice: settledApproving(draft),
    private: changed,
    applied,
    closed,
  }
}

/**
 * The state that the operations pass along. In between, `approvingDevice` may name a computer that
 * has just been revoked; settledApproving sorts that out at the end.
 */
type Draft = Omit<ChangedList, 'applied'> & {
  /**
   * The number of the list being made, stamped on whatever begins or ends with it. After version
   * 3, a removal gets `removedIn` 4.
   */
  version: number
  personal: boolean
  /** It is the only operation. */
  isAlone: boolean
}

/** False when everything is as the operation wants it already. */
function applyOp(draft: Draft, op: MemberListOp): boolean {
  // Each case either returns false before it has written anything, or makes its change and returns
  // true. Keep the checks ahead of the writes, or an operation missing from `applied` could still
  // leave traces.
  switch (op.type) {
    case 'add-member':
      return addMember(draft, op)
    case 'attach-device':
      return attachDevice(draft, op)
    case 'revoke-device': {
      const device = requireDevice(draft, op.deviceId)
      // The first revocation stands: a later one changes neither its version nor whether the
      // computer counts as lost.
      if (device.revokedIn !== null) return false
      // Without `asCopy` the computer counts as lost.
      revoke(draft, device, { asLost: !op.asCopy })
      return true
    }
    case 'abandon-gap': {
      const device = requireDevice(draft, op.deviceId)
      if (device.abandonedThrough !== null) return false
      // Giving up on a computer's gap also ends its access. One that was revoked earlier keeps its
      // version and its mark, and only gets the end point below.
      if (device.revokedIn === null) revoke(draft, device, { asLost: true })
      device.abandonedThrough = op.through
      return true
    }
    case 'remove-member':
      return removeMember(draft, op.memberId)
    case 'reinvite':
      return reinvite(draft, op)
    case 'set-role': {
      const member = requireMember(draft, op.memberId)
      // Compared before the primary owner is looked at, so that giving them the role they have
      // already is no change and not a refusal.
      if (member.role === op.role) return false
      if (member.memberId === draft.primaryOwner) {
        throw new OpError('Make someone else the primary owner first.')
      }
      member.role = op.role
      return true
    }
    case 'transfer':
      return transfer(draft, op.memberId)
    case 'hand-approving':
      return handApproving(draft, op.deviceId)
    case 'reset-identity':
      return resetIdentity(draft, op)
    case 'settings': {
      // The operation may carry just some of the settings; the others keep their values.
      const settings = { ...draft.private.settings, ...op.settings }
      // The spread leaves existing keys in their old places, so the order in which the operation
      // lists its settings doesn't make a difference between the two texts.
      if (JSON.stringify(settings) === JSON.stringify(draft.private.settings)) return false
      draft.private.settings = settings
      return true
    }
    case 'rename': {
      // Half a surrogate pair becomes U+FFFD before the comparison. The same broken name sent
      // twice is thus a change only the first time.
      const name = op.name.toWellFormed()
      if (draft.private.libraryName === name) return false
      draft.private.libraryName = name
      return true
    }
    case 'display-name': {
      // An unknown id is refused here, so no name is stored for somebody who isn't on the list.
      // Removed members still pass.
      const { memberId } = requireMember(draft, op.memberId)
      if (displayNameOf(draft.private, memberId) === op.name) return false
      nameMember(draft, memberId, op.name)
      return true
    }
    case 'close':
      if (draft.personal) throw new OpError('Your personal library can’t be deleted.')
      // What counts is how many operations were given, so even one that would change nothing
      // stands in the way.
      if (!draft.isAlone) throw new OpError('Deleting a library is a change of its own.')
      draft.closed = true
      return true
    default:
      return false // a newer version stored it
  }
}

/**
 * Picks one operation out of the union by its type: `Op<'reinvite'>` has just the fields of a
 * reinvite.
 */
type Op<Type extends MemberListOp['type']> = Extract<MemberListOp, { type: Type }>

function addMember(draft: Draft, op: Op<'add-member'>): boolean {
  if (draft.personal) throw new OpError('Your personal library can’t be shared.')
  // Removed members and revoked computers are found too. Somebody who was here before comes back
  // through reinvite, which keeps a single entry for each id.
  if (memberById(draft, op.memberId) || findDevice(draft, op.device.deviceId)) return false
  draft.members.push({
    memberId: op.memberId,
    role: op.role,
    addedIn: draft.version,
    removedIn: null,
    identity: identityEntry(op.identity, draft.version),
    formerIdentities: [],
    devices: [
      deviceEntry(op.device, draft.version, { certificate: op.certificate, voucher: null }),
    ],
  })
  nameMember(draft, op.memberId, op.displayName)
  return true
}

function attachDevice(draft: Draft, op: Op<'attach-device'>): boolean {
  // Asked before the member is checked, so repeating an attachment stays harmless even after that
  // person was removed.
  if (findDevice(draft, op.device.deviceId)) return false
  const member = requireActiveMember(draft, op.memberId)
  const { certificate, voucher } = op
  member.devices.push(deviceEntry(op.device, draft.version, { certificate, voucher }))
  return true
}

function removeMember(draft: Draft, memberId: string): boolean {
  const member = requireMember(draft, memberId)
  if (!memberIsActive(member)) return false
  if (memberId === draft.primaryOwner) {
    throw new OpError('Make someone else the primary owner before removing yourself.')
  }
  // The entry stays and only gets its end. Its computers are revoked with it, but not as lost;
  // those revoked earlier keep their own version.
  member.removedIn = draft.version
  for (const device of member.devices) revoke(draft, device, { asLost: false })
  return true
}

function reinvite(draft: Draft, op: Op<'reinvite'>): boolean {
  const member = requireMember(draft, op.memberId)
  const listed = findDevice(draft, op.device.deviceId)
  // The same invitation again, for somebody who is in with this very computer, is no change. Every
  // other listing is refused, including the person's own computer from before the removal, since
  // revoking is final.
  if (listed?.member === member && memberIsActive(member)) return false
  if (listed) throw new OpError('That computer is already in this library.')
  // The entry is opened again with its old role, identity and `addedIn`. Only the new computer is
  // active; the earlier ones remain revoked.
  member.removedIn = null
  const proof = { certificate: op.certificate, voucher: null }
  member.devices.push(deviceEntry(op.device, draft.version, proof))
  if (op.displayName !== undefined) nameMember(draft, op.memberId, op.displayName)
  return true
}

function transfer(draft: Draft, memberId: string): boolean {
  const member = requireMember(draft, memberId)
  if (memberId === draft.primaryOwner) return false
  if (!memberIsActive(member) || member.role !== 'owner') {
    throw new OpError('Only another owner can become the primary owner.')
  }
  // The approving computer has to belong to the primary owner, so both change together. The former
  // primary owner keeps the role of an owner.
  const approving = earliestActiveDevice(member)
  if (!approving) throw new OpError('They need an approved computer in this library first.')
  draft.primaryOwner = memberId
  draft.approvingDevice = approving
  return true
}

function handApproving(draft: Draft, deviceId: string): boolean {
  const listed = findDevice(draft, deviceId)
  // An unlisted computer fails here too: its member id is undefined, which equals no primary
  // owner.
  if (listed?.member.memberId !== draft.primaryOwner || listed.device.revokedIn !== null) {
    throw new OpError(
      'Only another of the primary owner’s computers can be the approving computer.',
    )
  }
  if (draft.approvingDevice === deviceId) return false
  draft.approvingDevice = deviceId
  return true
}

function resetIdentity(draft: Draft, op: Op<'reset-identity'>): boolean {
  const known = requireMember(draft, op.memberId)
  // The same person id means that the reset has happened. This comes before the check for removal,
  // so a repeat is no error even when the person has since left.
  if (known.identity.personId === op.identity.personId) return false
  const member = requireActiveMember(draft, op.memberId)
  const listed = findDevice(draft, op.device.deviceId)
  if (listed && listed.member !== member) {
    throw new OpError('That computer belongs to someone else.')
  }

  // The old identity must be filed before it is replaced below. If it held since version 1 and the
  // reset makes version 5, it is kept as from 1 through 4, and the new one starts at 5.
  member.formerIdentities.push({
    ...identityPublicOf(member.identity),
    from: member.identity.since,
    through: draft.version - 1,
  })
  member.identity = identityEntry(op.identity, draft.version)
  const proof = { certificate: op.certificate, voucher: null }
  // A computer that is already listed keeps its keys and `approvedIn` and gets the new certificate
  // in place of its old proof; its voucher is cleared.
  if (listed) Object.assign(listed.device, proof)
  else member.devices.push(deviceEntry(op.device, draft.version, proof))
  if (op.revokeOthers) {
    for (const device of member.devices) {
      if (device.deviceId !== op.device.deviceId) revoke(draft, device, { asLost: false })
    }
  }
  return true
}

/** The approving computer of the new list; null only while its primary owner has none at all. */
function settledApproving(draft: Draft): string | null {
  // The primary owner is found because members are never taken off the draft, and transfer accepts
  // only an id that is listed.
  const owner = memberById(draft, draft.primaryOwner)!
  const approving = owner.devices.find((device) => device.deviceId === draft.approvingDevice)
  // For a computer that isn't the owner's, this compares undefined with null and fails, as it
  // should.
  if (approving?.revokedIn === null) return approving.deviceId
  // With two computers, revoking the approving one alone ends in the refusal below, because the
  // other could take over. Revoking both gives null.
  if (earliestActiveDevice(owner) === null) return null
  throw new OpError('Make another of your computers the approving computer first.')
}

function requireMember(draft: Draft, memberId: string): MemberEntry {
  const member = memberById(draft, memberId)
  if (!member) throw new OpError('That person isn’t in this library.')
  return member
}

function requireActiveMember(draft: Draft, memberId: string): MemberEntry {
  const member = requireMember(draft, memberId)
  if (!memberIsActive(member)) throw new OpError('That person was removed from this library.')
  return member
}

function requireDevice(draft: Draft, deviceId: string): DeviceEntry {
  const listed = findDevice(draft, deviceId)
  if (!listed) throw new OpError('That computer isn’t in this library.')
  return listed.device
}

/** A computer that is lost takes the person's keys with it. Revoking is final. */
function revoke(draft: Draft, device: DeviceEntry, { asLost }: { asLost: boolean }) {
  // Removing a member and resetting an identity both walk over computers that may be revoked
  // already; without this line their version would be overwritten.
  if (device.revokedIn !== null) return
  device.revokedIn = draft.version
  if (asLost) device.revokedAsLost = true
}

/** Member ids come from others: assigned, one called "__proto__" would vanish. */
function nameMember(draft: Draft, memberId: string, name: string) {
  // A computed key in an object literal creates an own property, whatever its name, and the spread
  // carries it over the same way the next time somebody is named.
  draft.private.displayNames = {
    ...draft.private.displayNames,
    [memberId]: name.toWellFormed(),
  }
}

export function deviceEntry(
  device: DevicePublic,
  approvedIn: number,
  proof: Pick<DeviceEntry, 'certificate' | 'voucher'>,
): DeviceEntry {
  // Only the public fields named here are taken over, so anything else the given object carries
  // stays out of the list.
  const { deviceId, signingPublicKey, encryptionPublicKey } = device
  return {
    deviceId,
    signingPublicKey,
    encryptionPublicKey,
    certificate: proof.certificate,
    voucher: proof.voucher,
    approvedIn,
    revokedIn: null,
    abandonedThrough: null,
  }
}
