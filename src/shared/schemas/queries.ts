/** The values of a query string arrive as texts. */

import { z } from 'zod'

export const queryNumber = z.coerce.number().int()

export const queryBoolean = z.union([
  z.boolean(),
  z.enum(['true', 'false']).transform((text) => text === 'true'),
])

const stringOrStringArray = z.union([z.string(), z.array(z.string())])

/** A key given once or repeated; the handler always gets a list. */
export function queryList<Item extends z.ZodType<unknown, string>>(item: Item) {
  return stringOrStringArray
    .transform((value) => (Array.isArray(value) ? value : [value]))
    .pipe(z.array(item))
}

/** An ISO 8601 time with its offset; zod takes it without seconds only when told so. */
export const queryTime = z.union(
  [z.iso.datetime({ offset: true }), z.iso.datetime({ offset: true, precision: -1 })],
  'Invalid ISO datetime',
)
