import { useState } from 'react'
import type { EntityType } from '../../../shared/items.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { useLatestCallback } from '../../foundation/useLatestCallback.ts'
import {
  type HeldExpectedOutput,
  holdExpectedOutput,
  outputInput,
  saveHeldExpectedOutputs,
  type WrittenOutput,
} from './displayEntries.ts'

export type HeldExpectedOutputs = ReturnType<typeof useHeldExpectedOutputs>

/** The results that were added to an item before its first save; `begun` came back with its form. */
export function useHeldExpectedOutputs(
  entityType: EntityType,
  begun: readonly HeldExpectedOutput[] = [],
) {
  const [entries, setEntries] = useState(begun)

  /**
   * Saves them to the item, which now has an id, and tells how many couldn't be saved. The last of them
   * may have been added by that save.
   */
  const saveHeld = useLatestCallback(async (entityId: string): Promise<number> => {
    const failedCount = await saveHeldExpectedOutputs(entries, async (output) =>
      apiClient[`${entityType}s`].addExpectedOutput(entityId, await outputInput(output)),
    )
    setEntries([])
    return failedCount
  })
  return {
    entityType,
    /** The newest first. */
    entries,
    async add({ file, ...written }: WrittenOutput): Promise<string> {
      // It may be moved or deleted before the item is saved.
      const copy = file && new File([await file.arrayBuffer()], file.name, { type: file.type })
      const entry = holdExpectedOutput({ ...written, file: copy })
      setEntries((held) => [entry, ...held])
      return entry.id
    },
    remove: (id: string) => setEntries((held) => held.filter((entry) => entry.id !== id)),
    saveHeld,
  }
}
