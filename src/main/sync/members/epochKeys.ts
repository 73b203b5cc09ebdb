/**
 * The keys of a library, by epoch. A new epoch begins whenever somebody who held the key loses
 * access; whoever holds the newest key can open all earlier ones, so a newcomer reads everything.
 */

import { type BoxKeys, fromB64, openSealed, orNull, secretboxOpen } from '../format/crypto.ts'
import type { Keyring, MemberListRecord } from '../format/records.ts'

export type EpochKeys = Map<number, Uint8Array>

const KEY_BYTES = 32

/** With the keys of a computer or a person that has a copy; null when they open nothing. */
export function openEpochKeys(
  { keyring }: MemberListRecord,
  recipientId: string,
  keys: BoxKeys,
): EpochKeys | null {
  if (!Object.hasOwn(keyring.copies, recipientId)) return null
  const key = openSealed(keyring.copies[recipientId], keys)
  return key?.length === KEY_BYTES ? walkEpochKeys(keyring, key) : null
}

/** From the newest key back to the first; null unless every one of them opens. */
function walkEpochKeys(keyring: Keyring, key: Uint8Array): EpochKeys | null {
  const keys: EpochKeys = new Map([[keyring.epoch, key]])
  let current = key
  for (let epoch = keyring.epoch; epoch > 1; epoch--) {
    const { wrappedPrevious, nonce } = keyring.chain[epoch - 2]
    const [box, boxNonce] = [wrappedPrevious, nonce].map((text) => orNull(() => fromB64(text)))
    const previous = box && boxNonce && secretboxOpen(box, boxNonce, current)
    if (!previous) return null
    keys.set(epoch - 1, previous)
    current = previous
  }
  return keys
}
