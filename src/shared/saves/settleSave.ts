/**
 * What a save changes of an item that others may have changed since its writer read it. Whatever
 * only one of them has changed stays, or goes in; where both have, the writer has to choose.
 */

import type { Began, Begun } from '../schemas/began.ts'
import { fieldOf, membersOf } from './members.ts'
import { mergeOrder } from './mergeOrder.ts'
import { sameValue } from './sameValue.ts'

/** Fields that mean something only together: a prompt's content, and what fills a variable. */
export const TOGETHER: readonly (readonly string[])[] = [
  ['saveMode', 'staticText', 'blockRefs'],
  ['value', 'runtime', 'hasDefault', 'hasChoices', 'choices', 'choiceLabels', 'choicesOnly'],
]

type Fields = Record<string, unknown>
type Save = { began: Began; stored: Fields; patch: Fields; overtaken: Fields }

type SettledSave<Patch> = {
  /** What to write. What the writer hasn't changed is left out. */
  patch: Partial<Patch>
  /**
   * The present value of each thing that both have changed; null where it is gone. Put into what
   * the writer began from, these let the same save through.
   */
  overtaken: Fields
}

export function settleSave<Patch extends object>(
  { began, ...sent }: Begun<Patch>,
  stored: object,
): SettledSave<Patch> {
  const patch: Fields = { ...sent }
  const overtaken: Fields = {}
  if (began) {
    const save: Save = { began, stored: stored as Fields, patch, overtaken }
    for (const fields of TOGETHER) settleTogether(save, fields)
    const alone = Object.keys(sent).filter((field) => !TOGETHER.flat().includes(field))
    for (const field of alone) settleField(save, field)
    // Who names the kind means only a category by `promptType`, also where the kind stays.
    if (patch.promptType !== undefined && 'kind' in sent) patch.kind ??= save.stored.kind
  }
  return { patch: patch as Partial<Patch>, overtaken }
}

/** Where only one of the fields has changed, it is like any other; else what others did counts for all. */
function settleTogether(save: Save, fields: readonly string[]) {
  const { began, stored, patch, overtaken } = save
  const sent = fields.filter((field) => patch[field] !== undefined)
  const isTold = (field: string) => Object.hasOwn(began, field)
  const own = sent.filter((field) => !isTold(field) || !sameValue(patch[field], began[field]))
  const others = fields.filter((field) => isTold(field) && !sameValue(began[field], stored[field]))
  if (sent.length === 0 || others.length === 0) return
  const changed = new Set([...own, ...others])
  const wanted: Fields = { ...began, ...patch }
  const isTheSame = [...changed].every((field) => sameValue(wanted[field], stored[field]))
  if (own.length === 0 || changed.size === 1 || isTheSame) {
    for (const field of sent) settleField(save, field)
  } else {
    // All of it is to be read, also what the writer never knew.
    const unknown = fields.filter((field) => !isTold(field) && stored[field] != null)
    for (const field of [...others, ...unknown]) overtaken[field] = stored[field] ?? null
  }
}

function settleField(save: Save, field: string) {
  const { began, stored, patch } = save
  if (patch[field] === undefined || !Object.hasOwn(began, field)) return
  if (sameValue(patch[field], began[field])) delete patch[field]
  else patch[field] = settleValue(save, field, began[field], stored[field], patch[field])
}

/** `path` names a part of a field as `began` and a refusal do. */
function settleValue(
  save: Save,
  path: string,
  begun: unknown,
  stored: unknown,
  wanted: unknown,
): unknown {
  const before = Object.hasOwn(save.began, path) ? save.began[path] : begun
  if (sameValue(wanted, before)) return stored
  if (sameValue(stored, before) || sameValue(stored, wanted)) return wanted
  const merged = settleMembers(save, path, before, stored, wanted)
  if (merged) return merged
  save.overtaken[path] = stored ?? null
  return stored
}

/** Null where the value is one thing. */
function settleMembers(
  save: Save,
  path: string,
  ...values: [begun: unknown, stored: unknown, wanted: unknown]
): unknown {
  const [begun, stored, wanted] = values
  const before = membersOf(path, begun ?? undefined)
  const now = membersOf(path, stored ?? undefined)
  const next = membersOf(path, wanted)
  if (!before || !now || !next) return null
  const settled = new Map<string, unknown>()
  for (const name of new Set([...now.keys(), ...next.keys()])) {
    const [was, is, becomes] = [before, now, next].map((members) => members.get(name))
    const value = settleValue(save, `${path}.${name}`, was?.value, is?.value, becomes?.value)
    if (value === undefined) continue
    const source = [becomes, is].find((member) => member && sameValue(member.value, value))
    settled.set(name, source ? source.whole : value)
  }
  const order = mergeOrder([...before.keys()], [...now.keys()], [...next.keys()], (name) =>
    settled.has(name),
  )
  return fieldOf(
    path,
    order.map((name) => [name, settled.get(name)]),
  )
}
