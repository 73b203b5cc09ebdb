/*
 * Keeps a table's sort column and direction as two separate stored choices, so changing the column
 * through `updateSortKey` leaves the direction as it was.
 */
import { useStoredChoice } from '../useStoredChoice.ts'
import type { SortDirection } from './columns.ts'

const SORT_DIRECTIONS = ['asc', 'desc'] as const

export interface SortDefaults<Key extends string> {
  sortKey: Key
  sortDir: SortDirection
}

/** By what a table is sorted; this computer remembers it. */
export function useTableSort<Key extends string>(
  storageKey: string,
  sortKeys: readonly Key[],
  defaults: SortDefaults<Key>,
) {
  const [sortKey, updateSortKey] = useStoredChoice(
    `${storageKey}-sort-key`,
    sortKeys,
    defaults.sortKey,
  )
  const [sortDir, updateSortDir] = useStoredChoice(
    `${storageKey}-sort-dir`,
    SORT_DIRECTIONS,
    defaults.sortDir,
  )
  function sortBy(key: Key, direction: SortDirection) {
    updateSortKey(key)
    updateSortDir(direction)
  }
  const toggleSortDir = () => updateSortDir(sortDir === 'asc' ? 'desc' : 'asc')

  return {
    sortKey,
    sortDir,
    updateSortKey,
    toggleSortDir,
    sortBy,
    /** A click on a column's header. */
    handleHeaderSort(key: Key) {
      // Sorted by a column ascending, a click on that header turns it to descending and the next
      // one back. A click on another header starts at ascending, whichever direction was in force.
      if (key === sortKey) toggleSortDir()
      else sortBy(key, 'asc')
    },
  }
}
