/** Computers and people are named by the hash of their signing key, so anybody can check a name. */

import { b64, fromB64, hashHex, orNull } from './crypto.ts'

/** Stands in every structure of a shared folder. */
export const FORMAT = 'bw-sync/1' as const

export type KeyPairs = {
  signPublicKey: Uint8Array
  signPrivateKey: Uint8Array
  boxPublicKey: Uint8Array
  boxPrivateKey: Uint8Array
}

export type DeviceKeys = KeyPairs & { deviceId: string }
export type PersonKeys = KeyPairs & { personId: string }

type PublicKeys = { signingPublicKey: string; encryptionPublicKey: string }
export type DevicePublic = { deviceId: string } & PublicKeys
export type PersonPublic = { personId: string } & PublicKeys

const DEVICE_ID_LENGTH = 32
const SIGNING_KEY_BYTES = 32

export function deviceIdOf(signPublicKey: Uint8Array): string {
  return personIdOf(signPublicKey).slice(0, DEVICE_ID_LENGTH)
}

export function personIdOf(signPublicKey: Uint8Array): string {
  return hashHex(signPublicKey)
}

export function devicePublic(device: DeviceKeys): DevicePublic {
  return { deviceId: device.deviceId, ...publicKeys(device) }
}

export function identityPublic(person: PersonKeys): PersonPublic {
  return { personId: person.personId, ...publicKeys(person) }
}

/** Whether this id is the name of this key. Anything may be asked. */
export function deviceIdBinds(deviceId: unknown, signingPublicKey: unknown): boolean {
  return binds(deviceId, signingPublicKey, deviceIdOf)
}

export function personIdBinds(personId: unknown, signingPublicKey: unknown): boolean {
  return binds(personId, signingPublicKey, personIdOf)
}

function publicKeys(keys: KeyPairs): PublicKeys {
  return {
    signingPublicKey: b64(keys.signPublicKey),
    encryptionPublicKey: b64(keys.boxPublicKey),
  }
}

function binds(id: unknown, signingPublicKey: unknown, idOf: (key: Uint8Array) => string): boolean {
  const key = orNull(() => fromB64(signingPublicKey))
  return key?.length === SIGNING_KEY_BYTES && idOf(key) === id
}
