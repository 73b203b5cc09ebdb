/** What a model's manifest may ask of the server program. Anything else refuses the manifest. */

import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'

export const DEFAULT_CONTEXT_SIZE = 8192
const MIN_CONTEXT_SIZE = 512
const MAX_CONTEXT_SIZE = 131_072

/**
 * Names the kind of value for each option. An option that is missing here refuses the manifest, so
 * a new one needs a line in this map.
 */
const ALLOWED_SERVER_ARGS = new Map<string, 'object' | 'switch' | 'number'>([
  ['--chat-template-kwargs', 'object'],
  ['--reasoning', 'switch'],
  ['--temp', 'number'],
  ['--top-p', 'number'],
  ['--top-k', 'number'],
  ['--min-p', 'number'],
  ['--presence-penalty', 'number'],
  ['--repeat-penalty', 'number'],
])

const VALUES = {
  object: { fits: (value: string) => isPlainObject(parseJson(value)), needs: 'a JSON object' },
  switch: { fits: (value: string) => /^(on|off|auto)$/.test(value), needs: 'on, off or auto' },
  number: {
    // Digits with an optional minus and decimals: '0.7' fits, '1e3' and '.5' don't. The second
    // test catches digits so many that they become infinity.
    fits: (value: string) => /^-?\d+(\.\d+)?$/.test(value) && Number.isFinite(Number(value)),
    needs: 'a number',
  },
}

export function checkContextSize(value: unknown): number {
  if (value === undefined) return DEFAULT_CONTEXT_SIZE
  // Fractions, texts and null become 0, which lies below the minimum and so ends in the error.
  const size = Number.isInteger(value) ? Number(value) : 0
  if (size >= MIN_CONTEXT_SIZE && size <= MAX_CONTEXT_SIZE) return size
  throw new Error('contextSize must be a whole number from 512 to 131072.')
}

export function checkServerArgs(value: unknown): string[] {
  if (value === undefined) return []
  const isList = Array.isArray(value) && value.every((item) => typeof item === 'string')
  if (!isList) throw new Error('serverArgs must be a list of strings.')
  // An even length lets the loop below take two items at a time without running past the end.
  if (value.length % 2 !== 0) throw new Error('serverArgs must be option and value pairs.')
  const seen = new Set<string>()
  for (let at = 0; at < value.length; at += 2) {
    const [option, given] = [String(value[at]), String(value[at + 1])]
    const kind = ALLOWED_SERVER_ARGS.get(option)
    if (!kind) throw new Error(`serverArgs: ${option} is not an allowed option.`)
    // Refused, so it can't depend on the server which of two values counts.
    if (seen.has(option)) throw new Error(`serverArgs: ${option} is given more than once.`)
    seen.add(option)
    if (!VALUES[kind].fits(given)) {
      throw new Error(`serverArgs: ${option} needs ${VALUES[kind].needs}.`)
    }
  }
  // A copy, so later changes to the caller's list don't reach the checked one.
  return [...value]
}
