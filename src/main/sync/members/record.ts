/** What a version of the member list says about its people and their computers. */

import type { LibraryRole } from '../../../shared/items.ts'
import type { PersonPublic } from '../format/ids.ts'
import type {
  DeviceEntry,
  IdentityEntry,
  MemberEntry,
  MemberListRecord,
} from '../format/records.ts'

export const ROLES: readonly LibraryRole[] = ['owner', 'editor', 'reader']

/** What the questions below need: also a list that has yet to become a version. */
export type MemberList = Pick<MemberListRecord, 'members' | 'primaryOwner'>

export type ListedDevice = { member: MemberEntry; device: DeviceEntry }

/** In any state: revoked computers and removed people stay listed. */
export function findDevice(
  list: Pick<MemberList, 'members'>,
  deviceId: string,
): ListedDevice | null {
  for (const member of list.members) {
    const device = member.devices.find((device) => device.deviceId === deviceId)
    if (device) return { member, device }
  }
  return null
}

export function memberById(list: Pick<MemberList, 'members'>, memberId: string) {
  return list.members.find((member) => member.memberId === memberId) ?? null
}

/** By their current identity alone. */
export function memberOfPerson(list: Pick<MemberList, 'members'>, personId: string) {
  return list.members.find((member) => member.identity.personId === personId) ?? null
}

export function isFormerIdentity(list: Pick<MemberList, 'members'>, personId: string): boolean {
  return list.members.some((member) =>
    member.formerIdentities.some((identity) => identity.personId === personId),
  )
}

export function memberIsActive(member: MemberEntry): boolean {
  return member.removedIn === null
}

export function deviceIsActive(member: MemberEntry, device: DeviceEntry): boolean {
  return memberIsActive(member) && device.revokedIn === null
}

/** The active computer that was approved first; the one listed first among equals. */
export function earliestActiveDevice(member: MemberEntry): string | null {
  const active = member.devices.filter((device) => deviceIsActive(member, device))
  return active.sort((a, b) => a.approvedIn - b.approvedIn)[0]?.deviceId ?? null
}

/** The computer that approves changes to the list. */
export function approvingDeviceOf(
  record: MemberList & Pick<MemberListRecord, 'approvingDevice'>,
): string | null {
  if (record.approvingDevice !== undefined) return record.approvingDevice
  const owner = memberById(record, record.primaryOwner)
  return owner && earliestActiveDevice(owner)
}

export function activeDeviceIds(list: Pick<MemberList, 'members'>): string[] {
  return list.members.flatMap((member) =>
    member.devices
      .filter((device) => deviceIsActive(member, device))
      .map((device) => device.deviceId),
  )
}

/**
 * Whether the person's keys may be in other hands, with a computer that was lost after they came
 * into use. Until they are replaced, they neither sign nor open anything new.
 */
export function identityRetired(member: MemberEntry): boolean {
  return member.devices.some(
    ({ revokedAsLost, revokedIn }) =>
      revokedAsLost === true && revokedIn !== null && revokedIn > member.identity.since,
  )
}

/**
 * When a member's present keys were made, if they have replaced others. Null also where that says nothing:
 * somebody else may have them, or a clock was ahead.
 */
export function keysMadeAt(
  { createdAt: now }: Pick<MemberListRecord, 'createdAt'>,
  member: MemberEntry,
): string | null {
  const [madeAt] = member.devices
    .flatMap(({ certificate }) => certificate ?? [])
    .filter(({ personId }) => personId === member.identity.personId)
    .map(({ createdAt }) => createdAt)
    .sort()
  const isKnown = madeAt !== undefined && madeAt <= now && !identityRetired(member)
  return isKnown && member.formerIdentities.length > 0 ? madeAt : null
}

/** Who gets a copy of the library's key, by person and device id, with the key to seal it to. */
export function keyringRecipients(list: Pick<MemberList, 'members'>): Map<string, string> {
  const recipients = new Map<string, string>()
  for (const member of list.members.filter(memberIsActive)) {
    const { identity, devices } = member
    if (!identityRetired(member)) recipients.set(identity.personId, identity.encryptionPublicKey)
    for (const device of devices) {
      if (device.revokedIn === null) recipients.set(device.deviceId, device.encryptionPublicKey)
    }
  }
  return recipients
}

export function roleRank(role: string): number {
  if (role === 'owner') return 2
  return role === 'editor' ? 1 : 0
}

export function identityPublicOf(identity: PersonPublic): PersonPublic {
  const { personId, signingPublicKey, encryptionPublicKey } = identity
  return { personId, signingPublicKey, encryptionPublicKey }
}

export function identityEntry(identity: PersonPublic, since: number): IdentityEntry {
  return { ...identityPublicOf(identity), since }
}
