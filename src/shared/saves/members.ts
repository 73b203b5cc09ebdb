/** Fields that hold several things, each of which is changed by itself. */

import { isPlainObject } from '../isPlainObject.ts'

/** By the name that tells them apart. `value`: what a member says; `whole`: what stands for it in the field. */
type Members = Map<string, { value: unknown; whole: unknown }>

const MAPS = new Set(['skill', 'skill.metadata', 'skill.extra'])

const LISTS = new Map<string, (member: Record<string, unknown>) => [name: unknown, value: unknown]>(
  [
    ['files', ({ path, text, documentId }) => [path, documentId ? { documentId } : text]],
    [
      'blockRefs',
      ({ blockId, includeName = false, includeType = false }) => [
        blockId,
        { blockId, includeName, includeType },
      ],
    ],
    [
      'promptSteps',
      ({ promptId, includeStep = true, includeName = true }) => [
        promptId,
        { promptId, includeStep, includeName },
      ],
    ],
  ],
)
const LISTS_OF_TEXTS = new Set(['tags', 'promptIds', 'choices'])

/** Nobody reads through a longer list, and to compare it would keep everybody waiting. */
const MAX_MEMBERS = 1000

/** Null where a field is one thing, or its value isn't what it should be. Where it is missing, it has no members. */
export function membersOf(field: string, value: unknown): Members | null {
  // A Skill without front matter says the same as one with an empty name.
  if (field === 'skill' && value === undefined) return membersOf(field, { name: '' })
  if (MAPS.has(field)) {
    if (!isPlainObject(value)) return value === undefined ? new Map() : null
    return new Map(Object.entries(value).map(([name, value]) => [name, { value, whole: value }]))
  }
  if (!LISTS_OF_TEXTS.has(field) && !LISTS.has(field)) return null
  if (!Array.isArray(value)) return value === undefined ? new Map() : null
  if (value.length > MAX_MEMBERS) return null
  const members: Members = new Map()
  const read = LISTS.get(field)
  for (const whole of value) {
    const [name, value] = read && isPlainObject(whole) ? read(whole) : [whole, whole]
    // A list may name the same thing twice.
    let unique = typeof name === 'string' ? name : JSON.stringify(name)
    while (members.has(unique)) unique += ' '
    members.set(unique, { value, whole })
  }
  return members
}

/** The field that holds these members. */
export function fieldOf(field: string, members: Iterable<[string, unknown]>): unknown {
  return MAPS.has(field) ? Object.fromEntries(members) : [...members].map(([, whole]) => whole)
}
