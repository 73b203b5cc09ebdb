/**
 * An id stands in request paths and in records from other computers. Two rules of
 * different strictness say which texts may be one.
 */

export const MAX_ID_LENGTH = 200

/** What may be taken as an id at all: none of the characters that mean something in a path. */
const SAFE_ID_RE = /^(?!\.{1,2}$)[^\u0000-\u001f\u007f-\u009f/\\?#%]{1,200}$/

export function isSafeId(value: unknown): value is string {
  return typeof value === 'string' && SAFE_ID_RE.test(value)
}

/** What can be sent as one part of a path, since `pathSegment` encodes those characters. */
function canBeSegment(text: string): boolean {
  return (
    text !== '' &&
    text.length <= MAX_ID_LENGTH &&
    text !== '.' &&
    text !== '..' &&
    !/[\u0000-\u001f\u007f-\u009f]/.test(text)
  )
}

export class InvalidPathSegmentError extends Error {
  override name = 'InvalidPathSegmentError'

  constructor(message = 'Not a valid id') {
    super(message)
  }
}

export function pathSegment(value: unknown): string {
  if (typeof value !== 'string' || !canBeSegment(value)) throw new InvalidPathSegmentError()
  return encodeURIComponent(value)
}
