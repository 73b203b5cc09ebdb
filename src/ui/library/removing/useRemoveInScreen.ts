import { useScreenGuard, useScreenHandle } from '../../foundation/state/useScreen.ts'
import { focusedRowKey } from '../../foundation/table/RovingRows.tsx'
import type { ArtifactEntry } from '../entries/entries.ts'
import { useRemoveEntries } from './useRemoveEntries.ts'

interface Pane {
  selectedId: string | null
  clearPane: () => void
}

/**
 * Removes items of a list that has a detail pane beside it. The "Delete" shortcut takes the item
 * that the keyboard is on, or else the open one; while some are selected, `BulkActionBar` answers it.
 */
export function useRemoveInScreen(pane: Pane, entryOf: (id: string) => ArtifactEntry | undefined) {
  const { removeEntries, removeDialog } = useRemoveEntries()
  const guardPane = useScreenGuard()

  function remove(entries: readonly ArtifactEntry[], onRemoved?: () => void) {
    const takesOpenOne = entries.some(({ id }) => id === pane.selectedId)
    const ask = () =>
      removeEntries(entries, () => {
        if (takesOpenOne) pane.clearPane()
        onRemoved?.()
      })
    // What is being written in it would go along.
    if (takesOpenOne) guardPane(ask)
    else ask()
  }
  useScreenHandle({
    deleteCurrent() {
      // "block:<id>"
      const rowId = focusedRowKey()?.replace(/^\w+:/, '')
      const entry = (rowId && entryOf(rowId)) || (pane.selectedId && entryOf(pane.selectedId))
      if (entry) remove([entry])
    },
  })
  return { remove, removeDialog }
}
