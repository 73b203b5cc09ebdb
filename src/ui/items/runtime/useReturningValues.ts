import { type RefObject, useState } from 'react'
import { dropText, useReturnedText } from '../../foundation/state/droppedText.ts'
import type { DroppedText } from '../../foundation/state/unsavedForms.ts'
import { hasAnswers, type RuntimeFields } from './runtimeFields.ts'

export const VALUES_TITLE = 'Fill in your values'
export const VALUES_KEY = 'values'

/** What stands in the boxes. */
export type HeldValues = RefObject<RuntimeFields | null>

/** Leads back to the item whose text asked for them, also once that is closed. */
export type ValuesPlace = Pick<DroppedText, 'target' | 'opener'>

/** Offers what was typed, if anything was; `again` does what asked for it. */
export function dropValues(held: RuntimeFields | null, again: () => void, place?: ValuesPlace) {
  if (!held || !hasAnswers(held)) return
  dropText({ key: VALUES_KEY, held, what: `“${VALUES_TITLE}”`, reopen: again, ...place })
}

/**
 * What was typed comes back with one click after "Cancel"; `again` does what asked for the values.
 * A form may also go on with what `held` has from before.
 */
export function useReturningValues(
  again: () => void,
  onCancel: () => void,
  held: HeldValues,
  place?: ValuesPlace,
) {
  const [before] = useState(held.current)
  const returned = useReturnedText<RuntimeFields>(VALUES_KEY) ?? before
  function cancel() {
    dropValues(held.current, again, place)
    onCancel()
  }
  return { returned, held, onCancel: cancel, onDiscard: onCancel }
}
