/**
 * The one text of a JSON value: what is signed, hashed or compared byte for byte. Two computers
 * that never talk must come to the same bytes, so this form never changes. It is that of
 * RFC 8785; members without a value are left out, so that a structure signs alike in memory
 * and read back from a file.
 */

import { compareCodeUnits } from '../../../shared/compareCodeUnits.ts'

/** What came from outside isn't in the form it should have. */
export class MalformedError extends Error {
  override name = 'MalformedError'
}

/** No structure of ours comes near it; a file made to exhaust the call stack does. */
const MAX_DEPTH = 500

export function canonical(value: unknown): string {
  return canonicalAt(value, 0)
}

export function canonicalBytes(value: unknown): Uint8Array {
  return Buffer.from(canonical(value), 'utf8')
}

/** Whether two values are the same structure; never for one that has no canonical form. */
export function same(a: unknown, b: unknown): boolean {
  try {
    return canonical(a) === canonical(b)
  } catch {
    return false
  }
}

function canonicalAt(value: unknown, depth: number): string {
  if (depth > MAX_DEPTH) throw new MalformedError('A signed structure is nested too deeply.')
  if (value === null || typeof value === 'boolean') return String(value)
  if (typeof value === 'string') return canonicalString(value)
  if (typeof value === 'number') return canonicalNumber(value)
  if (Array.isArray(value)) {
    return `[${value.map((item) => canonicalAt(item, depth + 1)).join(',')}]`
  }
  if (typeof value !== 'object') throw new TypeError(`Not a JSON value: ${typeof value}`)
  const members = Object.entries(value)
    .filter(([, member]) => member !== undefined)
    .sort(([a], [b]) => compareCodeUnits(a, b))
    .map(([name, member]) => `${canonicalString(name)}:${canonicalAt(member, depth + 1)}`)
  return `{${members.join(',')}}`
}

function canonicalString(text: string): string {
  if (!text.isWellFormed()) {
    throw new MalformedError('A string in a signed structure is not well-formed Unicode.')
  }
  return JSON.stringify(text)
}

function canonicalNumber(value: number): string {
  if (!Number.isFinite(value)) {
    throw new MalformedError('Non-finite number in a signed structure.')
  }
  return String(value)
}
