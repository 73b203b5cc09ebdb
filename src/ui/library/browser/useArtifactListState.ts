import { useState } from 'react'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useAppFilters } from '../../foundation/state/useAppFilters.tsx'
import { useStoredChoice } from '../../foundation/useStoredChoice.ts'
import type { ArtifactEntry } from '../entries/entries.ts'
import { usePaging } from '../usePaging.ts'
import {
  ARTIFACT_COLUMN_DEFAULT_WIDTHS,
  ARTIFACT_COLUMNS,
  type ColumnFilters,
  type ColumnKey,
  HIDEABLE_ARTIFACT_COLUMNS,
} from './columns.ts'
import { offeredColumnValues } from './narrowEntries.ts'
import { useHiddenColumns } from './useHiddenColumns.ts'
import { useListedEntries } from './useListedEntries.ts'
import { type SortDefaults, useListSort } from './useListSort.ts'
import { useResizableColumns } from './useResizableColumns.ts'

const LIST_VIEWS = ['tile', 'list'] as const
type ListView = (typeof LIST_VIEWS)[number]

interface ArtifactListOptions {
  /** The name under which its choices are stored: "blocks", "prompts" or "explorer". */
  storageKey: string
  /**
   * What the screen lists before sidebar and toolbar narrow it; the folder filter is the
   * screen's own. It must stay the very same array while nothing changes.
   */
  entries: readonly ArtifactEntry[]
  sortKeys: readonly ColumnKey[]
  /** The columns that make no sense on this screen. */
  neverShown: readonly ColumnKey[]
  defaults: SortDefaults & { view: ListView }
  /** Other choices of the screen that lead back to page 1 when they change. */
  resetDeps?: readonly unknown[]
}

export type ArtifactListState = ReturnType<typeof useArtifactListState>

/** What a list of blocks and prompts shows, and how: search, filters, sort, columns and page. */
export function useArtifactListState({
  storageKey,
  entries,
  neverShown,
  defaults,
  resetDeps = [],
  ...options
}: ArtifactListOptions) {
  const { folders } = useAppData()
  const appFilters = useAppFilters()

  const { hiddenColumns, forcedHiddenColumns, toggleColumn } = useHiddenColumns()
  const isOffered = (key: ColumnKey) => !forcedHiddenColumns.has(key) && !neverShown.includes(key)
  const sortKeys = options.sortKeys.filter(isOffered)
  const [view, updateView] = useStoredChoice(`${storageKey}-view-mode`, LIST_VIEWS, defaults.view)
  const sort = useListSort({
    storageKey,
    sortKeys,
    defaults,
    minRating: appFilters.minRating,
    canShowRating: !hiddenColumns.has('rating'),
  })
  const { widths: columnWidths, startResize } = useResizableColumns(
    `${storageKey}-column-widths`,
    ARTIFACT_COLUMN_DEFAULT_WIDTHS,
  )
  const [filter, setFilter] = useState('')
  const [columnFilters, setColumnFilters] = useState<ColumnFilters>(new Map())

  const { searched, sortedEntries } = useListedEntries(entries, { ...sort, filter, columnFilters })
  const { activeFolderId, activeLibraryId, activeTags, favoriteOnly, minRating, unresolvedOnly } =
    appFilters
  const { page, setPage, pageSize, handlePageSizeChange } = usePaging(
    `${storageKey}-page-size`,
    sortedEntries.length,
    [
      filter,
      columnFilters,
      sort.sortKey,
      sort.sortDir,
      activeFolderId,
      activeLibraryId,
      activeTags,
      favoriteOnly,
      minRating,
      unresolvedOnly,
      ...resetDeps,
    ],
  )

  const clearColumnFilters = () => setColumnFilters(new Map())
  const hasColumnFilters = columnFilters.size > 0
  return {
    view,
    updateView,
    ...sort,
    sortKeys,
    /** The search text. */
    filter,
    setFilter,
    columnFilters,
    hasColumnFilters,
    clearColumnFilters,
    /** Null takes the column's filter away; an empty set filters nothing, but stands. */
    handleColumnFilterChange(key: ColumnKey, chosen: ReadonlySet<string> | null) {
      const changed = new Map(columnFilters)
      if (chosen) changed.set(key, chosen)
      else changed.delete(key)
      setColumnFilters(changed)
    },
    /** The values that a column's filter offers; worked out when it opens. */
    columnFilterValues: (key: ColumnKey) =>
      offeredColumnValues(searched, key, columnFilters, folders),
    /** Anything that narrows the list, here or in the sidebar. */
    hasActiveFilters:
      filter.trim() !== '' ||
      hasColumnFilters ||
      activeFolderId !== null ||
      activeLibraryId !== null ||
      activeTags.size > 0 ||
      favoriteOnly ||
      minRating !== null ||
      unresolvedOnly,
    clearFilters() {
      setFilter('')
      clearColumnFilters()
      appFilters.clearAppFilters()
    },
    shownColumns: ARTIFACT_COLUMNS.filter((key) => isOffered(key) && !hiddenColumns.has(key)),
    hideableColumns: HIDEABLE_ARTIFACT_COLUMNS.filter(isOffered),
    toggleColumn,
    columnWidths,
    startResize,
    page,
    setPage,
    pageSize,
    handlePageSizeChange,
    /** All that is listed, on every page. */
    sortedEntries,
    paginatedEntries: sortedEntries.slice((page - 1) * pageSize, page * pageSize),
  }
}
