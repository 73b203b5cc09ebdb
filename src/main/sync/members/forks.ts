/**
 * A fork: versions of the member list that were signed over the same one. Which of them counts
 * depends on the versions alone: on these, that one, and those that stand on them.
 */

import {
  type DeviceEntry,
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
  identityRetired,
  memberById,
  memberIsActive,
  roleRank,
} from './record.ts'
import { signerKey } from './wellFormed.ts'

/**
 * What they say themselves, where nothing that came after them tells. Null where nothing tells them apart: then
 * the primary owner has to sort it out.
 */
function resolveFork(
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

/** The versions over each one, by its hash. */
export type Followers = ReadonlyMap<string, readonly MemberListRecord[]>

export function followersIn(versions: Iterable<MemberListRecord>): Followers {
  return Map.groupBy(versions, ({ prev }) => prev)
}

/**
 * Which of several versions over the same one counts. Of two, it is the one on whose side the other's signer
 * was put out since, however late the other one comes and whatever it holds. "people": both say so of each
 * other, and no rule can tell the owner from a thief. Null: keys of the owner can still settle it.
 */
export function decideFork(
  before: MemberListRecord,
  versions: readonly MemberListRecord[],
  followers: Followers,
): MemberListRecord | 'people' | null {
  if (versions.length === 1) return versions[0]
  const left = sidesLeft(before, versions, followers)
  const candidates = left.map(({ version }) => version)
  const winner = resolveFork(before, candidates)
  const putOut = left.filter((side) => left.some((other) => putsOut(before, other, side)))
  if (winner && !putOut.some(({ version }) => version === winner)) return winner

  const byPc = (version: MemberListRecord) => version.signer.deviceId !== undefined
  if (putOut.length > 0) {
    // The kit puts out both copies of a computer, though one of them may have replaced or retired its keys.
    const areCopies = versions.filter(byPc).length > 1
    if (areCopies && !(winner && byPc(winner))) return winner
    return settlementOf(before, left) ? null : 'people'
  }
  const isFinal = candidates.some((version) => endsOwnAuthority(before, version))
  const canKitSign = candidates.every(byPc) && !identityRetired(ownerOf(before))
  return (isFinal && !canKitSign) || left.some(isByLostComputer) ? 'people' : null
}

/** The other version may be by its thief, who has put its disk back as it was before. */
function isByLostComputer({ version, ends }: Side): boolean {
  const { deviceId, personId } = version.signer
  const isReset = personId !== undefined && personId !== ownerOf(version).identity.personId
  const pc = isReset ? newKeysComputer(version)?.deviceId : deviceId
  return ends.some((end) => pc !== undefined && findDevice(end, pc)?.device.revokedAsLost)
}

type OpenFork = {
  before: MemberListRecord
  versions: readonly MemberListRecord[]
  /** Those that none of the others beats. */
  sides: Side[]
  /** No keys can settle it. */
  isForPeople: boolean
}

/** Where nothing tells which versions over one of a chain counts; the oldest first. */
export function openForks(chain: readonly MemberListRecord[], followers: Followers): OpenFork[] {
  return chain.flatMap((before) => {
    const versions = followers.get(versionHash(before)) ?? []
    const verdict = versions.length > 1 ? decideFork(before, versions, followers) : versions[0]
    if (verdict !== null && verdict !== 'people') return []
    const sides = sidesLeft(before, versions, followers)
    return { before, versions, sides, isForPeople: verdict === 'people' }
  })
}

/** A version, and the newest ones that stand on it: itself, if none does. */
export type Side = { version: MemberListRecord; ends: MemberListRecord[] }

export function sideOf(version: MemberListRecord, followers: Followers): Side {
  const reached = [version]
  const ends: MemberListRecord[] = []
  // Grows while it is walked: a chain may be longer than any call stack.
  for (const record of reached) {
    const next = followers.get(versionHash(record)) ?? []
    if (next.length === 0) ends.push(record)
    for (const follower of next) reached.push(follower)
  }
  return { version, ends }
}

/** Without those whose signer another one has put out, and that haven't done the same to it. */
function sidesLeft(
  before: MemberListRecord,
  versions: readonly MemberListRecord[],
  followers: Followers,
): Side[] {
  const sides = versions.map((version) => sideOf(version, followers))
  return sides.filter(
    (side) => !sides.some((other) => putsOut(before, other, side) && !putsOut(before, side, other)),
  )
}

/** Whether on one side the other's signer was removed, or their keys replaced or retired. */
function putsOut(before: MemberListRecord, { version, ends }: Side, victim: Side): boolean {
  const { deviceId, personId } = victim.version.signer
  // What two copies of a computer say of it holds for them both.
  const isCopy = deviceId !== undefined && version.signer.deviceId === deviceId
  if (version === victim.version || isCopy) return false
  return ends.some((end) => {
    const owner = memberById(end, before.primaryOwner)
    if (!owner || !memberIsActive(owner)) return true
    if (deviceId === undefined) {
      return owner.identity.personId !== personId || identityRetired(owner)
    }
    return owner.devices.some((device) => device.deviceId === deviceId && device.revokedIn !== null)
  })
}

/**
 * What puts out again whoever was put out on any of the branches above a version. Where a fork is settled
 * by a version in place of them all, nobody comes back in by that.
 */
export function removalsAbove(
  previous: MemberListRecord,
  versions: Iterable<MemberListRecord>,
): MemberListOp[] {
  const { ends } = sideOf(previous, followersIn(versions))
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

/** The computer that settles a fork, and the versions one of which it can make its own. */
type Settlement = { by: string; kept: MemberListRecord[] }

/**
 * Where the primary owner's keys were replaced on two computers at once, each time by the former ones, the
 * approving computer settles it. Null for any other fork, where a side has put that one out, or where each has
 * put out the computer that made the other's new keys.
 */
export function canBeSettledBy(
  before: MemberListRecord,
  versions: readonly MemberListRecord[],
  followers: Followers,
): Settlement | null {
  return settlementOf(before, sidesLeft(before, versions, followers))
}

function settlementOf(before: MemberListRecord, left: readonly Side[]): Settlement | null {
  const areResets =
    left.length > 1 &&
    left.every(({ version }) => {
      const { memberId, identity } = ownerOf(version)
      const { personId } = version.signer
      return personId && personId !== identity.personId && memberId === before.primaryOwner
    })
  const by = approvingDeviceOf(before)
  if (!areResets || by === null || left.some(isByLostComputer)) return null
  const hasPutOut = ({ ends }: Side, deviceId: string) =>
    ends.some((end) => {
      const listed = findDevice(end, deviceId)
      return listed !== null && !deviceIsActive(listed.member, listed.device)
    })
  if (left.some((side) => hasPutOut(side, by))) return null
  const kept = left.filter((side) => {
    const maker = newKeysComputer(side.version)
    return maker && !left.some((other) => other !== side && hasPutOut(other, maker.deviceId))
  })
  return kept.length > 0 ? { by, kept: kept.map(({ version }) => version) } : null
}

/** Where the primary owner's keys in a version were made; a sound program always says so. */
export function newKeysComputer(version: MemberListRecord): DeviceEntry | undefined {
  const { identity, devices } = ownerOf(version)
  return devices.find((device) => device.certificate?.personId === identity.personId)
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

function ownerOf(version: MemberListRecord): MemberEntry {
  return memberById(version, version.primaryOwner)!
}

function signerKeyString({ deviceId, personId }: RecordSigner): string {
  return deviceId === undefined ? `p:${personId}` : `d:${deviceId}`
}

/** Earlier approved computers first, then those listed first. */
function approvalOrder(owner: MemberEntry, { signer }: MemberListRecord): number {
  const byApproval = owner.devices.toSorted((a, b) => a.approvedIn - b.approvedIn)
  return byApproval.findIndex((device) => device.deviceId === signer.deviceId)
}
