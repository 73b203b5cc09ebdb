/** Whole changes that wait in a table for what they belong to. */

import { decryptString, encryptString } from '../../../storage/encryption.ts'
import type { ChangePayload } from '../items/payload.ts'

export function encryptPayload(payload: ChangePayload): string {
  return encryptString(JSON.stringify(payload))
}

/** Null for one that was damaged meanwhile: it is gone, and must not hold up the others. */
export function decryptPayload(stored: string): ChangePayload | null {
  try {
    return JSON.parse(decryptString(stored))
  } catch {
    return null
  }
}
