import { type RefObject, useState } from 'react'
import type { EntityType } from '../../../shared/items.ts'
import { dropText, useReturnedText } from '../../foundation/state/droppedText.ts'
import { itemTarget } from '../../foundation/state/screens.ts'
import type { DroppedText } from '../../foundation/state/unsavedForms.ts'
import { hasAnswers, type RuntimeFields } from './runtimeFields.ts'

export const VALUES_TITLE = 'Fill in your values'

/** What stands in the boxes. */
export type HeldValues = RefObject<RuntimeFields | null>

/** Whose text asks for values: what was typed for it comes back to it alone. */
export type ValuesOwner = Pick<DroppedText, 'key' | 'what' | 'target' | 'opener'>

/** An item, which may be closed by the time that its view takes back what was typed (`useOpener`). */
export function valuesOwner(kind: EntityType, { id, name }: { id: string; name: string }) {
  const key = `values of ${kind} ${id}`
  return { key, what: valuesFor(name), opener: key, target: itemTarget(kind, id) }
}

/** Those of several items may be on offer. */
export function valuesFor(name: string): string {
  return `${name}: “${VALUES_TITLE}”`
}

/** What was typed, with what its owner needs to ask for it once more. */
export interface TypedValues<Again> {
  fields: RuntimeFields
  again: Again
}

/** Offers what was typed, if anything was. */
export function dropValues(owner: ValuesOwner, fields: RuntimeFields | null, again: unknown) {
  if (!fields || !hasAnswers(fields)) return
  const held: TypedValues<unknown> = { fields, again }
  dropText({ ...owner, held })
}

/**
 * What was typed comes back with one click after "Cancel". A form may also go on with what `held` has
 * from before.
 */
export function useReturningValues(
  owner: ValuesOwner,
  again: unknown,
  onCancel: () => void,
  held: HeldValues,
  /** Where they come back after the next start. */
  keptFor = { owner, again },
) {
  const [before] = useState(held.current)
  const returned = useReturnedText<TypedValues<unknown>>(owner.key)?.fields ?? before
  function cancel() {
    dropValues(owner, held.current, again)
    onCancel()
  }
  return { returned, held, keptFor, formKey: owner.key, onCancel: cancel, onDiscard: onCancel }
}
