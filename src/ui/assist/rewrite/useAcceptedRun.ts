import { useRef } from 'react'
import { type AcceptedAiRun, aiRunFitsSave } from '../../../shared/ai/runs.ts'
import type { EntityType } from '../../../shared/items.ts'

/** Remembers an accepted suggestion until the item is saved: that version says so. */
export function useAcceptedRun(owner: EntityType, itemId: string | null) {
  const accepted = useRef<AcceptedAiRun | null>(null)
  return {
    remember(run: AcceptedAiRun | null) {
      accepted.current = run
    },
    forSave(): string | undefined {
      const run = accepted.current
      return run && aiRunFitsSave(run, owner, itemId) ? run.runId : undefined
    },
  }
}
