import { useState } from 'react'
import { type AcceptedAiRun, aiRunFitsSave } from '../../../shared/ai/runs.ts'
import type { EntityType } from '../../../shared/items.ts'
import { useReturnedText } from '../../foundation/state/droppedText.ts'

/**
 * Remembers an accepted suggestion until the item is saved: that version says so. A form that may come
 * back as it was closed (`droppedText.ts`) gives its `formKey`, and holds the `acceptedRun`, too.
 */
export function useAcceptedRun(owner: EntityType, itemId: string | null, formKey: string) {
  const returned = useReturnedText<{ acceptedRun: AcceptedAiRun | null }>(formKey)
  const [latest, remember] = useState(returned?.acceptedRun ?? null)
  return {
    latest,
    remember,
    forSave: () => (latest && aiRunFitsSave(latest, owner, itemId) ? latest.runId : undefined),
  }
}
