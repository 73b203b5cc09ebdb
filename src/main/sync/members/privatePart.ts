/** What only members can read of a version: the library's name and settings, and people's names. */

import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { canonicalBytes } from '../format/canonical.ts'
import { aeadDecrypt, fromB64, orNull } from '../format/crypto.ts'
import { readJson } from '../format/readJson.ts'
import type { MemberListRecord, RecordPrivate } from '../format/records.ts'

/** Binds the private part to every clear field of its record. */
export function privateAad(record: Omit<MemberListRecord, 'private' | 'signature'>): Uint8Array {
  const { private: _private, signature: _signature, ...clear } = record as MemberListRecord
  return canonicalBytes(clear)
}

/** `key` is that of the record's epoch; null when it doesn't open the private part. */
export function decryptPrivate(record: MemberListRecord, key: Uint8Array): RecordPrivate | null {
  const [ciphertext, nonce] = [record.private.ciphertext, record.private.nonce].map((text) =>
    orNull(() => fromB64(text)),
  )
  const opened = ciphertext && nonce && aeadDecrypt(ciphertext, privateAad(record), nonce, key)
  const value = opened && readJson(opened)
  return isRecordPrivate(value) ? value : null
}

/** What a person is called; null where this computer can't tell. */
export function displayNameOf(privatePart: RecordPrivate | null, memberId: string): string | null {
  const names = privatePart?.displayNames ?? {}
  return Object.hasOwn(names, memberId) ? names[memberId] : null
}

export function displayName(privatePart: RecordPrivate | null, memberId: string): string {
  return displayNameOf(privatePart, memberId) ?? 'Someone'
}

/** Names are shown as they come, so they must be text. Newer settings may hold more. */
function isRecordPrivate(value: unknown): value is RecordPrivate {
  return (
    isPlainObject(value) &&
    typeof value.libraryName === 'string' &&
    isPlainObject(value.displayNames) &&
    Object.values(value.displayNames).every((name) => typeof name === 'string') &&
    isPlainObject(value.settings)
  )
}
