import { canonicalBytes } from '../../format/canonical.ts'
import { hashHex } from '../../format/crypto.ts'
import type { ChangePayload } from './payload.ts'

type Content = Pick<ChangePayload, 'op' | 'via' | 'row' | 'attachments'>

/** A payload is as it will be by the time that it is hashed. */
const known = new WeakMap<Content, string>()

/**
 * Names what a change leaves an item like: two changes of one hash differ in nothing that lasts.
 * Fails for a payload with half a character in it.
 */
export function payloadHash(payload: Content): string {
  return known.getOrInsertComputed(payload, hashOf)
}

function hashOf({ op, via, row, attachments }: Content): string {
  return hashHex(
    canonicalBytes({
      op: op === 'restore' ? 'upsert' : op,
      via,
      row,
      attachments: attachments?.length ? attachments : null,
    }),
  )
}
