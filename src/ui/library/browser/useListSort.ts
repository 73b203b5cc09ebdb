/*
 * Keeps a list's sort column and direction as two stored choices, and hands them out with the
 * handlers that change them. Header clicks, the direction toggle and the star filter all end in
 * the same two updaters, so each starts from what the last one set.
 */
import { useLayoutEffect, useRef } from 'react'
import { useStoredChoice } from '../../foundation/useStoredChoice.ts'
import type { ColumnKey } from './columns.ts'
import type { SortDirection } from './sortEntries.ts'

const SORT_DIRECTIONS = ['asc', 'desc'] as const

export interface SortDefaults {
  sortKey: ColumnKey
  sortDir: SortDirection
}

interface ListSortOptions {
  storageKey: string
  sortKeys: readonly ColumnKey[]
  defaults: SortDefaults
  /** The sidebar's filter. */
  minRating: number | null
  canShowRating: boolean
}

export function useListSort({
  storageKey,
  sortKeys,
  defaults,
  minRating,
  canShowRating,
}: ListSortOptions) {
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

  function sortBy(key: ColumnKey, direction: SortDirection) {
    updateSortKey(key)
    updateSortDir(direction)
  }
  const toggleSortDir = () => updateSortDir(sortDir === 'asc' ? 'desc' : 'asc')

  // Whoever starts to filter by stars wants to see the best first.
  const lastMinRating = useRef(minRating)
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when that filter changes
  useLayoutEffect(() => {
    // Going from null to 4 stars sorts; going on from 4 to 3 doesn't, so a sort picked meanwhile
    // stays. At the first run both values are equal, so nothing happens.
    if (lastMinRating.current === null && minRating !== null && canShowRating) {
      sortBy('rating', 'desc')
    }
    // Must follow the comparison. It also records null, so clearing the filter lets the next one
    // sort again.
    lastMinRating.current = minRating
  }, [minRating])

  return {
    sortKey,
    sortDir,
    updateSortKey,
    toggleSortDir,
    /** A click on a column's header. */
    handleHeaderSort(key: ColumnKey) {
      if (key === sortKey) toggleSortDir()
      else sortBy(key, 'asc')
    },
  }
}
