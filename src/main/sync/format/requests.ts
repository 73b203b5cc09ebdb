/**
 * How a computer asks for a place in a library's member list: with one signed file in the shared
 * folder. What it may have is decided by `decideRequest`; here is only what the file says.
 */

import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { isBoxPublicKey, type Signed, signValue } from './crypto.ts'
import {
  type DeviceKeys,
  type DevicePublic,
  deviceIdBinds,
  devicePublic,
  FORMAT,
  type PersonPublic,
} from './ids.ts'
import { type DeviceCertificate, type DeviceVoucher, isSignedBy } from './proofs.ts'
import { readJson } from './readJson.ts'

type Asked = {
  format: typeof FORMAT
  libraryId: string
  deviceId: string
  deviceSigningPublicKey: string
  deviceEncryptionPublicKey: string
  createdAt: string
}

/** "identity-reset": the person has new keys, or lost every computer that was in the library. */
export type JoinRequest = Signed<
  Asked & {
    kind: 'join' | 'identity-reset'
    /** Who asks, and the person's proof; both null on a computer without the person's keys. */
    identity: PersonPublic | null
    certificate: DeviceCertificate | null
    /** The member that somebody says to be who asks for a reset. */
    claimsMember: string | null
    /** The version of the member list in which a member wants their new keys: there may be another list. */
    list?: string
    /** Names, sealed for each computer of the library alone: by device id. */
    note?: Record<string, string>
  }
>

/** A computer of the personal library stops syncing it. */
export type LeaveRequest = Signed<
  Asked & {
    kind: 'leave'
    identity: null
    certificate: null
    claimsMember: null
    /** The last line that it wrote. */
    throughSeq: number
  }
>

/** Only its signature has been checked, and that it names its own computer. */
export type FolderRequest = JoinRequest | LeaveRequest

type NewRequest = {
  device: DeviceKeys
  kind: 'join' | 'identity-reset'
  /** The library's id in its folder. */
  syncId: string
  identity: PersonPublic | null
  certificate: DeviceCertificate | null
  claimsMember?: string | null
  list?: string
  note?: Record<string, string> | null
  now?: Date
}

export function makeRequest(input: NewRequest): JoinRequest {
  const { device, kind, identity, certificate, claimsMember = null, list, note } = input
  return signValue(
    {
      ...asked(device, input.syncId, input.now),
      kind,
      identity,
      certificate,
      claimsMember: kind === 'identity-reset' ? claimsMember : null,
      ...(list && { list }),
      ...(note && Object.keys(note).length > 0 && { note }),
    },
    device.signPrivateKey,
  )
}

export function makeLeaveRequest(
  device: DeviceKeys,
  syncId: string,
  throughSeq: number,
  now?: Date,
): LeaveRequest {
  return signValue(
    {
      ...asked(device, syncId, now),
      kind: 'leave' as const,
      identity: null,
      certificate: null,
      claimsMember: null,
      throughSeq,
    },
    device.signPrivateKey,
  )
}

/** Null for anything but a request to this library that its own computer has signed. */
export function parseRequest(bytes: Uint8Array, syncId: string): FolderRequest | null {
  const request = readJson(bytes)
  if (!isPlainObject(request) || request.format !== FORMAT || request.libraryId !== syncId) {
    return null
  }
  const { kind, deviceId, deviceSigningPublicKey: signingKey } = request
  const isWhole =
    (kind === 'join' || kind === 'identity-reset' || kind === 'leave') &&
    deviceIdBinds(deviceId, signingKey) &&
    isBoxPublicKey(request.deviceEncryptionPublicKey) &&
    isSignedBy(request, signingKey as string)
  return isWhole ? (request as FolderRequest) : null
}

/** Its signature, and who vouches, is for `decideRequest` to judge. */
export function parseVoucher(bytes: Uint8Array, syncId: string): DeviceVoucher | null {
  const voucher = readJson(bytes)
  const isVoucher =
    isPlainObject(voucher) &&
    voucher.format === FORMAT &&
    voucher.kind === 'device-voucher' &&
    voucher.libraryId === syncId
  return isVoucher ? (voucher as DeviceVoucher) : null
}

export function requestDevicePublic(request: FolderRequest): DevicePublic {
  return {
    deviceId: request.deviceId,
    signingPublicKey: request.deviceSigningPublicKey,
    encryptionPublicKey: request.deviceEncryptionPublicKey,
  }
}

function asked(device: DeviceKeys, syncId: string, now = new Date()): Asked {
  const { deviceId, signingPublicKey, encryptionPublicKey } = devicePublic(device)
  return {
    format: FORMAT,
    libraryId: syncId,
    deviceId,
    deviceSigningPublicKey: signingPublicKey,
    deviceEncryptionPublicKey: encryptionPublicKey,
    createdAt: now.toISOString(),
  }
}
