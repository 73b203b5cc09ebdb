/*
 * Draws the icon button that flips the sort direction through its callback. Its label, hint and
 * icon name the direction in force now, not the one that a click leads to.
 */
import { ArrowDownWideNarrow, ArrowUpNarrowWide } from 'lucide-react'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import type { SortDirection } from '../../foundation/table/columns.ts'

interface SortDirectionButtonProps {
  sortDir: SortDirection
  toggleSortDir: () => void
}

export function SortDirectionButton({ sortDir, toggleSortDir }: SortDirectionButtonProps) {
  const isAscending = sortDir === 'asc'
  return (
    <IconButton
      label={isAscending ? 'Sort ascending' : 'Sort descending'}
      hint={isAscending ? 'Ascending' : 'Descending'}
      onClick={toggleSortDir}
    >
      {isAscending ? <ArrowUpNarrowWide aria-hidden /> : <ArrowDownWideNarrow aria-hidden />}
    </IconButton>
  )
}
