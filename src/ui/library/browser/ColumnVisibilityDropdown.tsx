/*
 * Offers a popover with a check row for each column that may be hidden. It holds no copy of the
 * choice: a click reports the key, and the tick changes once the caller passes a new shown list.
 */
import { Columns3 } from 'lucide-react'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../foundation/controls/Popover.tsx'
import { CheckRow } from '../../foundation/table/CheckRow.tsx'
import { ARTIFACT_SORT_LABELS, type ColumnKey } from './columns.ts'

interface ColumnVisibilityDropdownProps {
  columns: readonly ColumnKey[]
  /**
   * Only looked up for membership; the order of the rows comes from columns.
   */
  shown: readonly ColumnKey[]
  /**
   * Gets the key alone, so the receiver works out whether to show or hide the column.
   */
  onToggle: (key: ColumnKey) => void
}

/** It stays open, so that several columns can be chosen at once. */
export function ColumnVisibilityDropdown({
  columns,
  shown,
  onToggle,
}: ColumnVisibilityDropdownProps) {
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton label="Show/hide columns" hint="Columns">
          <Columns3 aria-hidden />
        </IconButton>
      </PopoverTrigger>
      <PopoverContent aria-label="Columns" className="w-52 p-1">
        <p className="px-2 py-1 text-caption font-medium text-text-3">Show columns</p>
        {columns.map((key) => (
          <CheckRow key={key} checked={shown.includes(key)} onToggle={() => onToggle(key)}>
            {ARTIFACT_SORT_LABELS[key]}
          </CheckRow>
        ))}
      </PopoverContent>
    </Popover>
  )
}
