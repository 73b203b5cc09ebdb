import { useState } from 'react'
import type { EntityType } from '../../../shared/items.ts'
import type { ExpectedOutputInput } from '../../../shared/schemas/expectedOutputs.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { useReturnedText } from '../../foundation/state/droppedText.ts'
import { useLatestCallback } from '../../foundation/useLatestCallback.ts'
import {
  type HeldExpectedOutput,
  holdExpectedOutput,
  saveHeldExpectedOutputs,
} from './displayEntries.ts'

export type HeldExpectedOutputs = ReturnType<typeof useHeldExpectedOutputs>

/** The results that were added to an item before its first save. `formKey` is that of its form. */
export function useHeldExpectedOutputs(entityType: EntityType, formKey: string) {
  const returned = useReturnedText<{ outputs: readonly HeldExpectedOutput[] }>(formKey)
  const [entries, setEntries] = useState(returned?.outputs ?? [])

  /**
   * Saves them to the item, which now has an id, and tells how many couldn't be saved. The last of them
   * may have been added by that save.
   */
  const saveHeld = useLatestCallback(async (entityId: string): Promise<number> => {
    const failedCount = await saveHeldExpectedOutputs(entries, (input) =>
      apiClient[`${entityType}s`].addExpectedOutput(entityId, input),
    )
    setEntries([])
    return failedCount
  })
  return {
    entityType,
    /** The newest first. */
    entries,
    add(input: ExpectedOutputInput): string {
      const entry = holdExpectedOutput(input)
      setEntries((held) => [entry, ...held])
      return entry.id
    },
    remove: (id: string) => setEntries((held) => held.filter((entry) => entry.id !== id)),
    saveHeld,
  }
}
