import { useAppFilters } from '../../foundation/state/useAppFilters.tsx'
import { type SortDefaults, useTableSort } from '../../foundation/table/useTableSort.ts'
import type { ArtifactEntry } from '../entries/entries.ts'
import { useFirstItems } from '../entries/useFirstItems.ts'
import type { ColumnKey } from './columns.ts'

interface Table {
  storageKey: string
  sortKeys: readonly ColumnKey[]
  defaults: SortDefaults<ColumnKey>
}

/** What there is to see of a list until all of it has been read. Whoever filters it waits for that. */
export function useFirstRows(
  kind: ArtifactEntry['kind'],
  { storageKey, sortKeys, defaults }: Table,
) {
  const first = useFirstItems(kind, useTableSort(storageKey, sortKeys, defaults))
  const { favoriteOnly, minRating } = useAppFilters()
  return favoriteOnly || minRating !== null ? null : first
}
