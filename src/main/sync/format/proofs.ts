/**
 * The two proofs that a person stands behind a computer: a certificate, signed by the person's
 * own key, or a voucher, signed by another of their computers. Each holds for one library, one
 * computer and that computer's keys, and never expires.
 */

import { fromB64, orNull, type Signed, signValue, verifyValue } from './crypto.ts'
import {
  type DeviceKeys,
  type DevicePublic,
  FORMAT,
  type PersonKeys,
  type PersonPublic,
} from './ids.ts'

type Proof = {
  format: typeof FORMAT
  libraryId: string
  deviceId: string
  deviceSigningPublicKey: string
  deviceEncryptionPublicKey: string
  createdAt: string
}

export type DeviceCertificate = Signed<Proof & { kind: 'device-certificate'; personId: string }>

export type DeviceVoucher = Signed<
  Proof & { kind: 'device-voucher'; memberId: string; voucherDeviceId: string }
>

export function makeCertificate(
  person: PersonKeys,
  device: DevicePublic,
  libraryId: string,
  now = new Date(),
): DeviceCertificate {
  return signValue(
    {
      format: FORMAT,
      kind: 'device-certificate',
      libraryId,
      personId: person.personId,
      ...provenDevice(device),
      createdAt: now.toISOString(),
    },
    person.signPrivateKey,
  )
}

export function makeVoucher(
  voucher: DeviceKeys,
  memberId: string,
  device: DevicePublic,
  libraryId: string,
  now = new Date(),
): DeviceVoucher {
  return signValue(
    {
      format: FORMAT,
      kind: 'device-voucher',
      libraryId,
      memberId,
      voucherDeviceId: voucher.deviceId,
      ...provenDevice(device),
      createdAt: now.toISOString(),
    },
    voucher.signPrivateKey,
  )
}

/** `identity` is the member's current identity or a former one. */
export function certificateValid(
  certificate: DeviceCertificate | null,
  libraryId: string,
  device: DevicePublic,
  identity: Pick<PersonPublic, 'personId' | 'signingPublicKey'>,
): boolean {
  return (
    certificate !== null &&
    certificate.kind === 'device-certificate' &&
    provesDevice(certificate, libraryId, device) &&
    certificate.personId === identity.personId &&
    isSignedBy(certificate, identity.signingPublicKey)
  )
}

/**
 * Says nothing about who vouched: the caller checks that member and vouching computer
 * belong together, and hands in that computer's key.
 */
export function voucherValid(
  voucher: DeviceVoucher | null,
  libraryId: string,
  device: DevicePublic,
  voucherSigningPublicKey: string,
): boolean {
  return (
    voucher !== null &&
    voucher.kind === 'device-voucher' &&
    provesDevice(voucher, libraryId, device) &&
    isSignedBy(voucher, voucherSigningPublicKey)
  )
}

function provenDevice(device: DevicePublic) {
  return {
    deviceId: device.deviceId,
    deviceSigningPublicKey: device.signingPublicKey,
    deviceEncryptionPublicKey: device.encryptionPublicKey,
  }
}

function provesDevice(proof: Proof, libraryId: string, device: DevicePublic): boolean {
  return (
    proof.format === FORMAT &&
    proof.libraryId === libraryId &&
    proof.deviceId === device.deviceId &&
    proof.deviceSigningPublicKey === device.signingPublicKey &&
    proof.deviceEncryptionPublicKey === device.encryptionPublicKey
  )
}

/** Whether a structure is signed with the key that this base64 text names. */
export function isSignedBy(value: object, signingPublicKey: string): boolean {
  const key = orNull(() => fromB64(signingPublicKey))
  return key !== null && verifyValue(value, key)
}
