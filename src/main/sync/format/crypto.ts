/**
 * libsodium, in the few forms that sync and backups use. What judges outside data answers false
 * or null for anything wrong; only what makes something fails.
 */

import { randomBytes as makeRandomBytes } from 'node:crypto'
import sodium from 'libsodium-wrappers'
import { canonicalBytes, MalformedError } from './canonical.ts'

const SIGNATURE_BYTES = 64
const SIGNING_KEY_BYTES = 32
const BASE64_RE = /^[A-Za-z0-9+/]*={0,2}$/

let isReady = false

/** Awaited once at the start, before anything else here is used. */
export async function initSodium() {
  await sodium.ready
  isReady = true
}

export function na(): typeof sodium {
  if (!isReady) throw new Error('libsodium is not ready: call initSodium() first.')
  return sodium
}

export function b64(bytes: Uint8Array): string {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64')
}

/** Padding may be missing. Callers check the length where it matters. */
export function fromB64(text: unknown): Uint8Array {
  if (typeof text !== 'string') throw new MalformedError('Not base64.')
  const bytes = Buffer.from(text, 'base64')
  if (isB64(text, bytes)) return bytes
  throw new MalformedError('Not base64.')
}

export function isB64(text: string, bytes = Buffer.from(text, 'base64')): boolean {
  // Mostly it is as everybody writes it: to look at each character takes twenty times as long.
  return bytes.toString('base64') === text || BASE64_RE.test(text)
}

/** BLAKE2b with 32 bytes, as 64 lower-case hex digits. */
export function hashHex(bytes: Uint8Array): string {
  return na().crypto_generichash(32, bytes, null, 'hex')
}

/** From the runtime: libsodium asks it for every four bytes anew, which takes longer than to encrypt. */
export function randomBytes(count: number): Uint8Array {
  return makeRandomBytes(count)
}

export function newSymmetricKey(): Uint8Array {
  return na().crypto_aead_xchacha20poly1305_ietf_keygen()
}

/** Zeroes secrets in place. */
export function wipe(...secrets: (Uint8Array | null | undefined)[]) {
  for (const secret of secrets) if (secret) na().memzero(secret)
}

export function sign(bytes: Uint8Array, signPrivateKey: Uint8Array): string {
  return b64(na().crypto_sign_detached(bytes, signPrivateKey))
}

/**
 * Accepts a signature only as `sign` writes it. No signature covers its own text, but the hash of a
 * record does: spelt otherwise, it would give anybody a second record that is signed as well.
 */
export function verify(signature: unknown, bytes: Uint8Array, signPublicKey: Uint8Array): boolean {
  const { crypto_sign_verify_detached } = na()
  try {
    const signed = fromB64(signature)
    const isWhole = signed.length === SIGNATURE_BYTES && b64(signed) === signature
    if (!isWhole || signPublicKey.length !== SIGNING_KEY_BYTES) return false
    return crypto_sign_verify_detached(signed, bytes, signPublicKey)
  } catch {
    return false
  }
}

export type Signed<Value> = Value & { signature: string }

export function signValue<Value extends object>(
  value: Value,
  signPrivateKey: Uint8Array,
): Signed<Value> {
  return { ...value, signature: sign(canonicalBytes(value), signPrivateKey) }
}

/** Whether a structure carries a signature of this key over all its other members. */
export function verifyValue(value: object, signPublicKey: Uint8Array): boolean {
  na()
  try {
    const { signature, ...unsigned } = value as { signature?: unknown }
    return verify(signature, canonicalBytes(unsigned), signPublicKey)
  } catch {
    return false
  }
}

/** Closed for everybody but the owner of this key; nobody can tell who closed it. */
export function sealTo(bytes: Uint8Array, boxPublicKey: Uint8Array): string {
  return b64(na().crypto_box_seal(bytes, boxPublicKey))
}

/** Whether anything can be sealed to a key that came from outside. */
export function isBoxPublicKey(text: unknown): boolean {
  return orNull(() => Buffer.from(sealTo(new Uint8Array(), fromB64(text)))) !== null
}

export type BoxKeys = { boxPublicKey: Uint8Array; boxPrivateKey: Uint8Array }

export function openSealed(sealed: unknown, keys: BoxKeys): Uint8Array | null {
  const { crypto_box_seal_open } = na()
  return orNull(() => crypto_box_seal_open(fromB64(sealed), keys.boxPublicKey, keys.boxPrivateKey))
}

/** `aad` travels beside the ciphertext in the clear, and can't be changed either. */
export function aeadEncrypt(bytes: Uint8Array, aad: Uint8Array, key: Uint8Array) {
  const { crypto_aead_xchacha20poly1305_ietf_encrypt: encrypt } = na()
  const nonce = randomBytes(sodium.crypto_aead_xchacha20poly1305_ietf_NPUBBYTES)
  return { nonce, ciphertext: encrypt(bytes, aad, null, nonce, key) }
}

export function aeadDecrypt(
  ciphertext: Uint8Array,
  aad: Uint8Array,
  nonce: Uint8Array,
  key: Uint8Array,
): Uint8Array | null {
  const { crypto_aead_xchacha20poly1305_ietf_decrypt: decrypt } = na()
  return orNull(() => decrypt(null, ciphertext, aad, nonce, key))
}

export function secretboxSeal(bytes: Uint8Array, key: Uint8Array) {
  const nonce = randomBytes(na().crypto_secretbox_NONCEBYTES)
  return { nonce, box: na().crypto_secretbox_easy(bytes, nonce, key) }
}

export function secretboxOpen(
  box: Uint8Array,
  nonce: Uint8Array,
  key: Uint8Array,
): Uint8Array | null {
  const { crypto_secretbox_open_easy } = na()
  return orNull(() => crypto_secretbox_open_easy(box, nonce, key))
}

/** Null for bytes that can't be had from what came from outside. */
export function orNull(open: () => Uint8Array): Uint8Array | null {
  try {
    return open()
  } catch {
    return null
  }
}
