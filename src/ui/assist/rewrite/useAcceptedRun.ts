import { useState } from 'react'
import { type AcceptedAiRun, aiRunFitsSave } from '../../../shared/ai/runs.ts'
import type { EntityType } from '../../../shared/items.ts'

/**
 * Remembers an accepted suggestion until the item is saved: that version says so. A form that comes back
 * as it was closed gives the one that it `held`.
 */
export function useAcceptedRun(
  owner: EntityType,
  itemId: string | null,
  held: AcceptedAiRun | null = null,
) {
  const [latest, remember] = useState(held)
  return {
    latest,
    remember,
    forSave: () => (latest && aiRunFitsSave(latest, owner, itemId) ? latest.runId : undefined),
  }
}
