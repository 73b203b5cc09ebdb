import type { ReactNode } from 'react'
import { Checkbox } from '../foundation/controls/Checkbox.tsx'
import { cn } from '../foundation/controls/cn.ts'
import { QUIET_CHECKBOX } from '../library/browser/quiet.ts'

const CHECKBOX_WIDTH = 48
const NAME_MIN_WIDTH = 180

export interface TableColumn {
  label: string
  /** The one column without a width takes the room that is left. */
  width?: number
  /** Its cells speak for themselves: only a screen reader needs the label. */
  isLabelHidden?: boolean
}

interface TabTableProps {
  columns: readonly TableColumn[]
  /** The box that selects all. */
  selectAll: ReactNode
  children: ReactNode
}

/** Its last column stays in sight: that is what the archive is for. */
export function TabTable({ columns, selectAll, children }: TabTableProps) {
  const minWidth = columns.reduce((sum, { width = NAME_MIN_WIDTH }) => sum + width, CHECKBOX_WIDTH)
  return (
    <table style={{ minWidth }} className="w-full table-fixed border-separate border-spacing-0">
      <thead className="sticky top-0 z-10 bg-surface">
        <tr className="h-8 [&>th]:border-b">
          <th className="w-12 pl-5">{selectAll}</th>
          {columns.map(({ label, width, isLabelHidden }) => (
            <th
              key={label}
              style={{ width }}
              className="truncate bg-surface px-3 text-left text-caption font-medium text-text-2 last:sticky last:right-0"
            >
              <span className={cn(isLabelHidden && 'sr-only')}>{label}</span>
            </th>
          ))}
        </tr>
      </thead>
      {children}
    </table>
  )
}

interface TabTableRowProps {
  name: string
  selected: boolean
  onToggleSelect: () => void
  /** Why this row can't be selected. */
  lockedHint?: string | undefined
  disabled: boolean
  /** A `ListCell` for each column. */
  children: ReactNode
}

export function TabTableRow({
  name,
  selected,
  onToggleSelect,
  lockedHint,
  disabled,
  children,
}: TabTableRowProps) {
  return (
    <tr
      className={cn(
        'group/entry h-9 text-text-2 [&>td]:border-b [&>td:last-child]:sticky [&>td:last-child]:right-0',
        selected
          ? 'bg-tint [&>td:last-child]:bg-tint'
          : 'hover:bg-hover [&>td:last-child]:bg-surface hover:[&>td:last-child]:bg-[linear-gradient(var(--color-hover)_0_0)]',
      )}
    >
      <td className="pl-5" title={lockedHint}>
        <Checkbox
          aria-label={`Select ${name}`}
          checked={selected}
          onCheckedChange={onToggleSelect}
          disabled={disabled || lockedHint !== undefined}
          className={QUIET_CHECKBOX}
        />
      </td>
      {children}
    </tr>
  )
}
