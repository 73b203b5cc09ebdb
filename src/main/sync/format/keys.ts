/** The four keys of a computer or a person: their making, their text and their end. */

import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'
import { b64, fromB64, na, orNull, wipe } from './crypto.ts'
import { type KeyPairs, type PersonKeys, personIdOf } from './ids.ts'

const KEY_BYTES = {
  signPublicKey: 32,
  signPrivateKey: 64,
  boxPublicKey: 32,
  boxPrivateKey: 32,
} as const

type KeyName = keyof typeof KEY_BYTES
const KEY_NAMES = Object.keys(KEY_BYTES) as KeyName[]

export function newPersonKeys(): PersonKeys {
  const keys = newKeyPairs()
  return { personId: personIdOf(keys.signPublicKey), ...keys }
}

export function newKeyPairs(): KeyPairs {
  const signing = na().crypto_sign_keypair()
  const box = na().crypto_box_keypair()
  return {
    signPublicKey: signing.publicKey,
    signPrivateKey: signing.privateKey,
    boxPublicKey: box.publicKey,
    boxPrivateKey: box.privateKey,
  }
}

/** Ends the use of a person's keys. Whoever opened, loaded or made them calls this on every path. */
export function wipePerson(person: PersonKeys | null) {
  if (person) wipeKeys(person)
}

export function wipeKeys(keys: KeyPairs) {
  wipe(keys.signPrivateKey, keys.boxPrivateKey)
}

/** The keys in base64, in the order of their text. */
export function encodeKeys(keys: KeyPairs): Record<KeyName, string> {
  return {
    signPublicKey: b64(keys.signPublicKey),
    signPrivateKey: b64(keys.signPrivateKey),
    boxPublicKey: b64(keys.boxPublicKey),
    boxPrivateKey: b64(keys.boxPrivateKey),
  }
}

/** Null unless all four are there, whole. */
export function decodeKeys(value: unknown): KeyPairs | null {
  if (!isPlainObject(value)) return null
  const keys = KEY_NAMES.map((name) => orNull(() => fromB64(value[name])))
  if (keys.some((key, index) => key?.length !== KEY_BYTES[KEY_NAMES[index]])) {
    wipe(...keys)
    return null
  }
  return Object.fromEntries(KEY_NAMES.map((name, index) => [name, keys[index]])) as KeyPairs
}

/** What the keystore wraps, and what one computer seals for another of the same person. */
export function personKeysText(person: KeyPairs): string {
  return JSON.stringify(encodeKeys(person))
}

export function personKeysFromText(text: string): PersonKeys | null {
  const keys = decodeKeys(parseJson(text))
  return keys && { personId: personIdOf(keys.signPublicKey), ...keys }
}
