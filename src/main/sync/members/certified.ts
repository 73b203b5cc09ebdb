import { certificateValid, voucherValid } from '../format/proofs.ts'
import type { DeviceEntry, MemberEntry } from '../format/records.ts'

/**
 * Whether a computer is proven to belong to its member: by a certificate of the person, or by a
 * chain of vouchers that ends in one. `proven` holds computers of this member that are known to
 * be, and gets those that are found: thousands of them, each vouching for the next, are then
 * checked once each.
 */
export function deviceIsCertified(
  libraryId: string,
  member: MemberEntry,
  device: DeviceEntry,
  proven = new Set<string>(),
): boolean {
  const visited = new Set<string>()
  let current = device
  while (!proven.has(current.deviceId)) {
    // Two that vouch for each other prove nothing.
    if (visited.has(current.deviceId)) return false
    visited.add(current.deviceId)
    const { certificate, voucher } = current
    if (certificate && voucher) return false
    if (certificate) {
      if (!isCertificateOf(libraryId, member, current)) return false
      break
    }
    const voucherDevice = voucher && voucherDeviceOf(member, current)
    if (!voucherDevice) return false
    if (!voucherValid(voucher, libraryId, current, voucherDevice.signingPublicKey)) return false
    current = voucherDevice
  }
  for (const deviceId of visited) proven.add(deviceId)
  return true
}

/** The computer that vouched for this one, if it is the same person's. */
export function voucherDeviceOf(member: MemberEntry, { voucher }: DeviceEntry): DeviceEntry | null {
  if (voucher?.memberId !== member.memberId) return null
  return member.devices.find((device) => device.deviceId === voucher.voucherDeviceId) ?? null
}

/** A certificate of a former identity holds for computers that were approved in its time. */
function isCertificateOf(libraryId: string, member: MemberEntry, device: DeviceEntry): boolean {
  const { identity, formerIdentities } = member
  const certificate = device.certificate!
  if (certificate.personId === identity.personId) {
    return certificateValid(certificate, libraryId, device, identity)
  }
  const former = formerIdentities.find(({ personId }) => personId === certificate.personId)
  if (!former || device.approvedIn > former.through) return false
  return certificateValid(certificate, libraryId, device, former)
}
