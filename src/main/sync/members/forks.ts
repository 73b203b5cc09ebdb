/**
 * A fork: versions of the member list that were signed over the same one. Which of them counts
 * depends on them and on that version alone.
 */

import {
  type MemberEntry,
  type MemberListRecord,
  type RecordSigner,
  versionHash,
} from '../format/records.ts'
import type { MemberListOp } from './operations.ts'
import {
  approvingDeviceOf,
  deviceIsActive,
  findDevice,
  memberById,
  memberIsActive,
  roleRank,
} from './record.ts'
import { signerKey } from './wellFormed.ts'

/** Null where nothing tells them apart: then the primary owner has to sort it out. */
export function resolveFork(
  previous: MemberListRecord,
  competitors: readonly MemberListRecord[],
): MemberListRecord | null {
  const standing = competitors.filter(
    (victim) =>
      !competitors.some((other) => other !== victim && outvotesSigner(previous, other, victim)),
  )
  const left = standing.length > 0 ? standing : competitors
  if (left.length === 1) return left[0]

  // The person's own key stands above the computer that usually signs.
  const byPerson = left.filter((record) => record.signer.personId !== undefined)
  if (byPerson.length > 0) return byPerson.length === 1 ? byPerson[0] : null

  const owner = memberById(previous, previous.primaryOwner)
  if (!owner) return null
  const [first, second] = left.toSorted((a, b) => approvalOrder(owner, a) - approvalOrder(owner, b))
  return signerKeyString(first.signer) === signerKeyString(second.signer) ? null : first
}

/**
 * What puts out again whoever was put out on any of the branches above a version. Where a fork is settled
 * by a version in place of them all, nobody comes back in by that.
 */
export function removalsAbove(
  previous: MemberListRecord,
  versions: Iterable<MemberListRecord>,
): MemberListOp[] {
  const followers = Map.groupBy(versions, ({ prev }) => prev)
  const reached = [previous]
  const ends: MemberListRecord[] = []
  for (const record of reached) {
    const next = followers.get(versionHash(record)) ?? []
    if (next.length === 0) ends.push(record)
    reached.push(...next)
  }
  return previous.members.filter(memberIsActive).flatMap(({ memberId, devices }) => {
    const isRemoved = ends.some((end) => !memberIsActive(memberById(end, memberId)!))
    if (isRemoved && memberId !== previous.primaryOwner)
      return [{ type: 'remove-member', memberId }]
    return devices.flatMap(({ deviceId, revokedIn }): MemberListOp[] => {
      const revoked = ends
        .map((end) => findDevice(end, deviceId)!.device)
        .filter((device) => device.revokedIn !== null)
      if (revokedIn !== null || revoked.length === 0) return []
      const isLost = revoked.some(({ revokedAsLost }) => revokedAsLost)
      return [{ type: 'revoke-device', deviceId, ...(!isLost && { asCopy: true }) }]
    })
  })
}

/**
 * Whether a version takes away the authority by which it was signed itself. No other one by the same key can
 * count over it; where there are two such, nothing ever tells them apart.
 */
export function endsOwnAuthority(previous: MemberListRecord, record: MemberListRecord): boolean {
  return outvotesSigner(previous, record, record)
}

/**
 * The computer that settles a fork of versions which the primary owner's keys have signed and replaced: the
 * approving one. Null for any other fork, or where one of the versions puts it out.
 */
export function canBeSettledBy(
  before: MemberListRecord,
  versions: readonly MemberListRecord[],
): string | null {
  const isOfResets =
    versions.length > 1 &&
    versions.every(({ signer }) => signer.personId !== undefined) &&
    versions.some((version) => endsOwnAuthority(before, version))
  if (!isOfResets || resolveFork(before, versions)) return null
  const approving = approvingDeviceOf(before)
  const isIn = (version: MemberListRecord) => {
    const listed = approving && findDevice(version, approving)
    return listed && deviceIsActive(listed.member, listed.device)
  }
  return versions.every(isIn) ? approving : null
}

/** Whether a version takes away the authority by which another one was signed. */
function outvotesSigner(
  previous: MemberListRecord,
  record: MemberListRecord,
  victim: MemberListRecord,
): boolean {
  const signer = signerKey(previous, victim.signer)?.member
  const entry = signer && memberById(record, signer.memberId)
  if (!entry || !memberIsActive(entry) || roleRank(entry.role) < roleRank('owner')) return true
  const { deviceId, personId } = victim.signer
  if (deviceId === undefined) return entry.identity.personId !== personId
  const device = entry.devices.find((device) => device.deviceId === deviceId)
  return !device || !deviceIsActive(entry, device)
}

function signerKeyString({ deviceId, personId }: RecordSigner): string {
  return deviceId === undefined ? `p:${personId}` : `d:${deviceId}`
}

/** Earlier approved computers first, then those listed first. */
function approvalOrder(owner: MemberEntry, { signer }: MemberListRecord): number {
  const byApproval = owner.devices.toSorted((a, b) => a.approvedIn - b.approvedIn)
  return byApproval.findIndex((device) => device.deviceId === signer.deviceId)
}
