import { useRef } from 'react'
import { type AcceptedAiRun, aiRunFitsSave } from '../../../shared/ai/runs.ts'
import type { EntityType } from '../../../shared/items.ts'
import { useReturnedText } from '../../foundation/state/droppedText.ts'

/**
 * Remembers an accepted suggestion until the item is saved: that version says so. A form that may come
 * back as it was closed (`droppedText.ts`) gives its `formKey`, and holds the `acceptedRun`, too.
 */
export function useAcceptedRun(owner: EntityType, itemId: string | null, formKey = '') {
  const returned = useReturnedText<{ acceptedRun: AcceptedAiRun | null }>(formKey)
  const accepted = useRef(returned?.acceptedRun ?? null)
  return {
    latest: () => accepted.current,
    remember(run: AcceptedAiRun | null) {
      accepted.current = run
    },
    forSave(): string | undefined {
      const run = accepted.current
      return run && aiRunFitsSave(run, owner, itemId) ? run.runId : undefined
    },
  }
}
