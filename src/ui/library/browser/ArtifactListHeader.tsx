/*
 * Draws the sticky head of the list: the box that selects all, a sortable and resizable header
 * with a filter for each shown column, and a last cell above the actions. Sorting, filters and
 * widths belong to the list state and the caller, which get each change with the column's key. The
 * only state kept here is which filter is open.
 */
import { ArrowDown, ArrowUp } from 'lucide-react'
import { type PointerEventHandler, type ReactNode, startTransition, useState } from 'react'
import { cn } from '../../foundation/controls/cn.ts'
import { ColumnFilterDropdown } from './ColumnFilterDropdown.tsx'
import { ARTIFACT_SORT_LABELS, type ColumnKey } from './columns.ts'
import type { SortDirection } from './sortEntries.ts'
import type { ArtifactListState } from './useArtifactListState.ts'

interface ArtifactListHeaderProps {
  list: ArtifactListState
  /** The width of each column; the one without a width takes the room that is left. */
  widths: Partial<Record<ColumnKey, number>>
  /** The box that selects all. */
  selectAll: ReactNode
  /** Undefined: the last cell takes the room that is left. */
  actionsWidth: number | undefined
}

/**
 * The list has a single sort key and direction. Sorted by name in descending order, the name
 * header gets 'desc' and every other header null.
 */
export function ArtifactListHeader({
  list,
  widths,
  selectAll,
  actionsWidth,
}: ArtifactListHeaderProps) {
  // A single key for the whole head, so at most one filter is open at a time; null means that none
  // is.
  const [openFilterColumn, setOpenFilterColumn] = useState<ColumnKey | null>(null)
  // startResize is called while drawing and returns the handler for that column, unlike the other
  // callbacks, which run on the event. The last cell is a td, which the row's border rule for th
  // doesn't reach, so it brings its own border.
  return (
    <thead className="sticky top-0 z-10 bg-surface">
      <tr className="h-8 [&>th]:border-b">
        <th className="w-12 pl-5">{selectAll}</th>
        {list.shownColumns.map((key) => (
          <SortableColumnHeader
            key={key}
            label={ARTIFACT_SORT_LABELS[key]}
            width={widths[key]}
            sorted={key === list.sortKey ? list.sortDir : null}
            onSort={() => list.handleHeaderSort(key)}
            onResizeStart={list.startResize(key)}
          >
            <ColumnFilterDropdown
              values={() => list.columnFilterValues(key)}
              selected={list.columnFilters.get(key) ?? null}
              onChange={(chosen) => list.handleColumnFilterChange(key, chosen)}
              open={key === openFilterColumn}
              onOpenChange={(open) => startTransition(() => setOpenFilterColumn(open ? key : null))}
            />
          </SortableColumnHeader>
        ))}
        <td style={{ width: actionsWidth }} className="border-b" />
      </tr>
    </thead>
  )
}

interface SortableColumnHeaderProps {
  label: string
  /**
   * Undefined sets no width, which leaves the column to the table's layout.
   */
  width: number | undefined
  /** Null: the list is sorted by another column. */
  sorted: SortDirection | null
  onSort: () => void
  /** The pointer was pressed on the column's edge. */
  onResizeStart: PointerEventHandler<HTMLElement>
  /** Stands after the label. */
  children?: ReactNode
}

function SortableColumnHeader({
  label,
  width,
  sorted,
  onSort,
  onResizeStart,
  children,
}: SortableColumnHeaderProps) {
  // Null falls to ArrowDown as well, but the arrow is drawn only when sorted is set.
  const Arrow = sorted === 'asc' ? ArrowUp : ArrowDown
  // The resize handle lies outside the sort button, so pressing it doesn't sort. It is placed
  // against the th, which is why that is relative, and touch-none keeps a finger's drag from
  // scrolling the page instead.
  return (
    <th
      aria-sort={sorted === null ? undefined : sorted === 'asc' ? 'ascending' : 'descending'}
      style={{ width }}
      className="group/entry relative pl-3 text-left text-caption font-medium text-text-2 select-none"
    >
      <span className="flex items-center gap-0.5">
        <button
          type="button"
          onClick={onSort}
          className="flex min-w-0 items-center gap-1 rounded-chip whitespace-nowrap hover:text-text"
        >
          <span className="truncate">{label}</span>
          {sorted && <Arrow aria-hidden className="size-3" />}
        </button>
        {children}
      </span>
      <span
        onPointerDown={onResizeStart}
        className={cn(
          'absolute inset-y-0 right-0 w-2 cursor-col-resize touch-none',
          'after:absolute after:inset-y-2 after:right-0 after:w-px after:bg-line-2 after:opacity-0 hover:after:opacity-100 group-hover/entry:after:opacity-100',
        )}
      />
    </th>
  )
}
