import { useMemo } from 'react'
import { useKeptState } from '../state/useKept.ts'
import {
  type ColumnFilters,
  type Columns,
  matchesColumnFilters,
  offeredColumnValues,
  sortOnce,
} from './columns.ts'
import { createSearch } from './search.ts'
import { usePaging } from './usePaging.ts'
import { useResizableColumns } from './useResizableColumns.ts'
import { type SortDefaults, useTableSort } from './useTableSort.ts'

interface TableOptions<Row, Key extends string> {
  /** The name under which its choices are stored. */
  storageKey: string
  /** Both must stay the very same while nothing changes, and so must `matches`. */
  rows: readonly Row[]
  columns: Columns<Row, Key>
  sortKeys: readonly Key[]
  defaults: SortDefaults<Key>
  /**
   * Whether a search finds a row, by a text that occurs in it; it is never asked about a blank one.
   */
  matches: (row: Row, query: string) => boolean
  /** Other choices of the screen that lead back to page 1 when they change. */
  resetDeps?: readonly unknown[]
}

export type TableState<Row, Key extends string> = ReturnType<typeof useTable<Row, Key>>

/** What a table shows of its rows, and how: search, filters, sort, widths and page. */
export function useTable<Row, Key extends string>({
  storageKey,
  rows,
  columns,
  sortKeys,
  defaults,
  matches,
  resetDeps = [],
}: TableOptions<Row, Key>) {
  const sort = useTableSort(storageKey, sortKeys, defaults)
  const { sortKey, sortDir } = sort
  const [query, setQuery] = useKeptState(`${storageKey} query`, () => '')
  const [columnFilters, setColumnFilters] = useKeptState<ColumnFilters<Key>>(
    `${storageKey} column filters`,
    () => new Map(),
  )

  // Each step keeps its result until its own inputs change, and the sort comes before the search:
  // so a key press costs one look at the rows.
  const sorted = sortOnce(rows, columns[sortKey], sortDir)
  const search = useMemo(() => createSearch(matches), [matches])
  const found = useMemo(() => search(sorted, query), [search, sorted, query])
  const sortedRows = useMemo(
    () =>
      columnFilters.size === 0
        ? found
        : found.filter((row) => matchesColumnFilters(row, columnFilters, columns)),
    [found, columnFilters, columns],
  )
  const paging = usePaging(storageKey, sortedRows.length, [
    query,
    columnFilters,
    sortKey,
    sortDir,
    ...resetDeps,
  ])
  const { page, pageSize } = paging

  return {
    columns,
    sortKeys,
    ...sort,
    /** The search text. */
    query,
    setQuery,
    columnFilters,
    hasColumnFilters: columnFilters.size > 0,
    clearColumnFilters: () => setColumnFilters(new Map()),
    /** Null takes the column's filter away; an empty set filters nothing, but stands. */
    handleColumnFilterChange(key: Key, chosen: ReadonlySet<string> | null) {
      const changed = new Map(columnFilters)
      if (chosen) changed.set(key, chosen)
      else changed.delete(key)
      setColumnFilters(changed)
    },
    /** The values that a column's filter offers; worked out when it opens. */
    columnFilterValues: (key: Key) => offeredColumnValues(found, key, columnFilters, columns),
    ...useResizableColumns<Key>(`${storageKey}-column-widths`),
    ...paging,
    /** All that is listed, on every page. */
    sortedRows,
    pageRows: sortedRows.slice((page - 1) * pageSize, page * pageSize),
  }
}
