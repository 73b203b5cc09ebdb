/** The people of a library and their computers, as its newest member list has them. */

import { approvalCode } from '../../../shared/approvalCode.ts'
import { AppError } from '../../../shared/errors.ts'
import type { LibraryMember, MemberDevice } from '../../../shared/schemas/sharing.ts'
import { headOf, knownPrivateOf, loadContext } from '../folder/context.ts'
import type { MemberEntry, MemberListRecord } from '../format/records.ts'
import { deviceIsCertified } from '../members/certified.ts'
import { displayName } from '../members/privatePart.ts'
import { approvingDeviceOf, identityRetired, memberIsActive } from '../members/record.ts'
import { versionStanding } from '../store/appVersions.ts'
import { pcNamer } from '../store/pcNames.ts'

/** Fails for a library that doesn't sync. */
export function listMembers(libraryId: string): LibraryMember[] {
  const ctx = loadContext(libraryId)
  const head = headOf(ctx)
  if (!head) return []
  const { deviceId: own } = ctx.device
  const names = knownPrivateOf(ctx)
  const pcs = pcNamer(libraryId, head, names, own)
  const approving = approvingDeviceOf(head)
  const { older } = versionStanding(libraryId, head, own, ctx.now())
  const certified = certifiedDevices(head)

  return head.members.map((member) => ({
    memberId: member.memberId,
    name: displayName(names, member.memberId),
    role: member.role,
    primary: member.memberId === head.primaryOwner,
    removed: !memberIsActive(member),
    devices: member.devices.map(
      ({ deviceId, revokedIn }): MemberDevice => ({
        deviceId,
        approvalCode: approvalCode(deviceId),
        name: pcs.name(deviceId),
        pc: pcs.label(deviceId),
        certified: certified.has(deviceId),
        revoked: revokedIn !== null || !memberIsActive(member),
        thisDevice: deviceId === own,
        approving: deviceId === approving,
        olderApp: older.has(deviceId),
      }),
    ),
    keysRetired: memberIsActive(member) && identityRetired(member),
  }))
}

/** Empty where there is no list, for whoever only wants a name. */
export function membersOf(libraryId: string): LibraryMember[] {
  try {
    return listMembers(libraryId)
  } catch (error) {
    if (error instanceof AppError) return []
    throw error
  }
}

/** The window asks every few seconds, and each signature takes a while to check. */
const checked = new WeakMap<MemberListRecord, Set<string>>()

function certifiedDevices(head: MemberListRecord): Set<string> {
  let certified = checked.get(head)
  if (!certified) {
    certified = new Set(head.members.flatMap((member) => certifiedOf(head.libraryId, member)))
    checked.set(head, certified)
  }
  return certified
}

function certifiedOf(syncId: string, member: MemberEntry): string[] {
  const proven = new Set<string>()
  return member.devices
    .filter((device) => deviceIsCertified(syncId, member, device, proven))
    .map(({ deviceId }) => deviceId)
}
