/**
 * What the lists of an item were before they were changed here: the tags, or what a prompt was built of. When
 * somebody else changes them too, that tells what both have begun from, and so what each of them did.
 */

import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'

/** By their columns, as they are stored. `madeAt` is the time of the change that made them; older versions note none. */
export type Lists = Readonly<Record<string, unknown>>

type Known = {
  /** The last one first. */
  states: readonly Lists[]
  /** Changes of others that came too late to count, each with the time of what it went on from. */
  older: readonly OlderChange[]
}
type OlderChange = { madeAt: string; from: string }

/** Each state has the whole lists. */
const MOST = 30

/** `known` is what this gave before; null if nothing. */
export function rememberLists(known: string | null, lists: Lists): string {
  const { states, older } = readKnown(known)
  return written({ states: [lists, ...states], older })
}

export function rememberOlder(known: string, change: OlderChange): string {
  const { states, older } = readKnown(known)
  return written({ states, older: [change, ...older] })
}

/** What was here too of all that a change went on from; `from` is the time of what it replaced. */
export function commonLists(known: string | null, from: string | null): Lists | null {
  const { states, older } = readKnown(known)
  const times: unknown[] = [from]
  // Each change is later than what it went on from: so the first one that fits is the next in the row.
  for (const change of older) if (change.madeAt === times.at(-1)) times.push(change.from)
  return states.find(({ madeAt }) => madeAt && times.includes(madeAt)) ?? states[0] ?? null
}

/** Older versions know the last state alone. */
function written({ states: [last, ...earlier], older }: Known): string {
  return JSON.stringify({
    ...last,
    earlier: earlier.slice(0, MOST - 1),
    older: older.slice(0, MOST),
  })
}

function readKnown(known: string | null): Known {
  const stored = parseJson(known ?? '')
  if (!isPlainObject(stored)) return { states: [], older: [] }
  const { earlier = [], older = [], ...last } = stored
  return { states: [last, ...(earlier as Lists[])], older: older as OlderChange[] }
}
