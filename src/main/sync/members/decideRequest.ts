/**
 * What a request asks of the member list. Every computer that looks at one judges it alike: the one
 * that answers it, those that may vouch for it, and the one that waits for the answer.
 */

import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { canonical } from '../format/canonical.ts'
import { isInt } from '../format/checks.ts'
import { isBoxPublicKey } from '../format/crypto.ts'
import { deviceIdBinds, type PersonPublic, personIdBinds } from '../format/ids.ts'
import { certificateValid, type DeviceVoucher, isSignedBy, voucherValid } from '../format/proofs.ts'
import type { MemberEntry, MemberListRecord } from '../format/records.ts'
import {
  type FolderRequest,
  type JoinRequest,
  type LeaveRequest,
  requestDevicePublic,
} from '../format/requests.ts'
import { deviceIsCertified } from './certified.ts'
import {
  approvingDeviceOf,
  deviceIsActive,
  findDevice,
  identityRetired,
  isFormerIdentity,
  keysMadeAt,
  memberById,
  memberIsActive,
  memberOfPerson,
} from './record.ts'

export type RequestDecision =
  | { outcome: 'invalid'; reason: string }
  /** The computer is off the list already. */
  | { outcome: 'left'; memberId: string }
  | { outcome: 'leave'; memberId: string; throughSeq: number }
  | { outcome: 'already-approved'; memberId: string }
  /** A new computer of a member, proven by the person's own key or by another of their computers. */
  | { outcome: 'attach'; memberId: string; voucher: DeviceVoucher | null }
  | { outcome: 'waiting-for-voucher' }
  /** Without a member, somebody has yet to say who it is. */
  | { outcome: 'reset'; memberId: string | null; fromApprovedDevice: boolean }
  | { outcome: 'new-member' }

/** Somebody who was removed and asks to come back. */
export const REMOVED_MEMBER = 'removed member'
export const TWO_VOUCHERS = 'vouched by two members'

/**
 * Several times what one takes. It stays in every later version of the list: a few that are blown up
 * would fill it for good.
 */
const MAX_CERTIFICATE_CHARS = 4096

/** `vouchers` are those for the computer that asks, unchecked. */
export function decideRequest(
  head: MemberListRecord,
  syncId: string,
  request: FolderRequest,
  vouchers: readonly DeviceVoucher[] = [],
): RequestDecision {
  const { deviceId, deviceSigningPublicKey: signingKey } = request
  if (request.libraryId !== syncId) return invalid('another library')
  if (!deviceIdBinds(deviceId, signingKey)) return invalid('deviceId does not bind to key')
  if (!isSignedBy(request, signingKey)) return invalid('request signature')
  if (request.kind === 'leave') return decideLeave(head, request)

  const early =
    request.kind === 'join'
      ? (decideListedJoin(head, request) ?? decideUnproven(head, syncId, request, vouchers))
      : decideListedReset(head, request)
  if (early) return early
  const { identity, certificate } = request
  if (!isPlainObject(identity)) return invalid('certificate without identity')
  if (!isBound(identity) || (certificate && certificate.personId !== identity.personId)) {
    return invalid('personId does not bind')
  }
  const isProven =
    isPlainObject(certificate) &&
    certificateValid(certificate, syncId, requestDevicePublic(request), identity) &&
    canonical(certificate).length <= MAX_CERTIFICATE_CHARS
  if (!isProven) return invalid('certificate does not check out')
  return request.kind === 'join'
    ? decideJoin(head, identity)
    : decideReset(head, syncId, request, identity)
}

/**
 * Whether a computer with new keys was removed after it had asked to use them, say since its person has lost it.
 * There is nothing left to answer.
 */
export function isOutdated(
  head: MemberListRecord,
  { kind, deviceId }: Pick<FolderRequest, 'kind' | 'deviceId'>,
): boolean {
  const listed = kind === 'identity-reset' ? findDevice(head, deviceId) : null
  return listed !== null && !deviceIsActive(listed.member, listed.device)
}

function decideLeave(head: MemberListRecord, request: LeaveRequest): RequestDecision {
  const { identity, certificate, deviceId, throughSeq } = request
  if (identity !== null || certificate !== null) return invalid('leave with an identity')
  const listed = findDevice(head, deviceId)
  if (!listed) return invalid('not in the member list')
  const { member, device } = listed
  const { signingPublicKey, encryptionPublicKey } = requestDevicePublic(request)
  const isSame =
    device.signingPublicKey === signingPublicKey &&
    device.encryptionPublicKey === encryptionPublicKey
  if (!isSame) return invalid('device key differs from the record')
  const { memberId } = member
  if (!deviceIsActive(member, device)) return { outcome: 'left', memberId }
  if (approvingDeviceOf(head) === deviceId) return invalid('the approving computer')
  return isInt(throughSeq) ? { outcome: 'leave', memberId, throughSeq } : invalid('bad throughSeq')
}

function decideListedJoin(
  head: MemberListRecord,
  { deviceId }: JoinRequest,
): RequestDecision | null {
  const listed = findDevice(head, deviceId)
  if (!listed) return null
  const { member, device } = listed
  return deviceIsActive(member, device)
    ? { outcome: 'already-approved', memberId: member.memberId }
    : invalid('revoked device')
}

/** Without the person's key, another of their computers has to know this one. */
function decideUnproven(
  head: MemberListRecord,
  syncId: string,
  request: JoinRequest,
  vouchers: readonly DeviceVoucher[],
): RequestDecision | null {
  if (request.certificate !== null) return null
  const valid = vouchers.filter((voucher) => isVouchedFor(head, syncId, request, voucher))
  if (valid.length === 0) return { outcome: 'waiting-for-voucher' }
  const [voucher] = valid
  const { memberId } = voucher
  return valid.every((other) => other.memberId === memberId)
    ? { outcome: 'attach', memberId, voucher }
    : invalid(TWO_VOUCHERS)
}

function isVouchedFor(
  head: MemberListRecord,
  syncId: string,
  request: JoinRequest,
  voucher: DeviceVoucher,
): boolean {
  const writer = findDevice(head, voucher.voucherDeviceId)
  return (
    writer?.member.memberId === voucher.memberId &&
    deviceIsActive(writer.member, writer.device) &&
    voucherValid(voucher, syncId, requestDevicePublic(request), writer.device.signingPublicKey) &&
    deviceIsCertified(syncId, writer.member, writer.device)
  )
}

function decideListedReset(
  head: MemberListRecord,
  { deviceId, identity, certificate }: JoinRequest,
): RequestDecision | null {
  const listed = findDevice(head, deviceId)
  const isDone =
    listed !== null &&
    deviceIsActive(listed.member, listed.device) &&
    isPlainObject(identity) &&
    ([listed.member.identity, ...listed.member.formerIdentities].some(
      ({ personId }) => personId === identity.personId,
    ) ||
      isOvertaken(head, listed.member, certificate))
  if (isDone) return { outcome: 'already-approved', memberId: listed.member.memberId }
  return certificate === null ? invalid('reset without certificate') : null
}

/**
 * Two of a person's computers have replaced the keys: the newer ones count, whichever the owner approves first.
 * In a library of their own, nobody is asked.
 */
function isOvertaken(
  head: MemberListRecord,
  member: MemberEntry,
  certificate: JoinRequest['certificate'],
): boolean {
  const madeAt = member.memberId === head.primaryOwner ? null : keysMadeAt(head, member)
  return madeAt !== null && isPlainObject(certificate) && certificate.createdAt < madeAt
}

function decideReset(
  head: MemberListRecord,
  syncId: string,
  { deviceId, claimsMember }: JoinRequest,
  { personId }: PersonPublic,
): RequestDecision {
  if (memberOfPerson(head, personId) || isFormerIdentity(head, personId)) {
    return invalid('reset to a known identity')
  }
  const listed = findDevice(head, deviceId)
  if (claimsMember === null && !listed) {
    return { outcome: 'reset', memberId: null, fromApprovedDevice: false }
  }
  const member = claimsMember === null ? null : memberById(head, claimsMember)
  if (!member || !memberIsActive(member)) return invalid('no such active member')
  const isTheirs =
    !listed ||
    (listed.member === member &&
      deviceIsActive(member, listed.device) &&
      deviceIsCertified(syncId, member, listed.device))
  if (!isTheirs) return invalid('device of another member')
  return { outcome: 'reset', memberId: member.memberId, fromApprovedDevice: listed !== null }
}

function decideJoin(head: MemberListRecord, identity: PersonPublic): RequestDecision {
  const member = memberOfPerson(head, identity.personId)
  if (!member) {
    return isFormerIdentity(head, identity.personId)
      ? invalid('former identity')
      : { outcome: 'new-member' }
  }
  if (!memberIsActive(member)) return invalid(REMOVED_MEMBER)
  if (identityRetired(member)) return invalid('retired identity')
  const isSame =
    member.identity.signingPublicKey === identity.signingPublicKey &&
    member.identity.encryptionPublicKey === identity.encryptionPublicKey
  return isSame
    ? { outcome: 'attach', memberId: member.memberId, voucher: null }
    : invalid('identity key differs from the record')
}

/** The person's id is that of the signing key, and the library's key can be sealed to the other. */
function isBound({ personId, signingPublicKey, encryptionPublicKey }: PersonPublic): boolean {
  return personIdBinds(personId, signingPublicKey) && isBoxPublicKey(encryptionPublicKey)
}

function invalid(reason: string): RequestDecision {
  return { outcome: 'invalid', reason }
}
