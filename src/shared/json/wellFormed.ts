import { isPlainObject } from '../isPlainObject.ts'

/**
 * Half of a surrogate pair, as a model may write it, can be neither stored nor sent: the sign for what can't be
 * read takes its place, in every text of the value.
 */
export function wellFormed(value: unknown): unknown {
  if (typeof value === 'string') return value.toWellFormed()
  if (Array.isArray(value)) return value.map(wellFormed)
  if (!isPlainObject(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [key.toWellFormed(), wellFormed(member)]),
  )
}
