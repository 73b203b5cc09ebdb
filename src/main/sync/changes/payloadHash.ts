import { canonicalBytes } from '../format/canonical.ts'
import { hashHex } from '../format/crypto.ts'
import type { ChangePayload } from './payload.ts'

type Content = Pick<ChangePayload, 'op' | 'via' | 'row' | 'attachments'>

/**
 * Names what a change leaves an item like: two changes of one hash differ in nothing that lasts.
 * Fails for a payload with half a character in it.
 */
export function payloadHash({ op, via, row, attachments }: Content): string {
  return hashHex(
    canonicalBytes({
      op: op === 'restore' ? 'upsert' : op,
      via,
      row,
      attachments: attachments?.length ? attachments : null,
    }),
  )
}
