import { ArrowDown, ArrowUp } from 'lucide-react'
import type { PointerEventHandler, ReactNode } from 'react'
import { cn } from '../controls/cn.ts'
import type { SortDirection } from './columns.ts'
import { HeaderCell, type HeaderCellProps } from './Table.tsx'

interface SortableColumnHeaderProps extends HeaderCellProps {
  label: string
  /** Null: the table is sorted by another column. */
  sorted: SortDirection | null
  onSort: () => void
  /** The pointer was pressed on the column's edge. */
  onResizeStart: PointerEventHandler<HTMLElement>
  /** Stands after the label. */
  children?: ReactNode
}

export function SortableColumnHeader({
  label,
  sorted,
  onSort,
  onResizeStart,
  children,
  className,
  ...props
}: SortableColumnHeaderProps) {
  const Arrow = sorted === 'asc' ? ArrowUp : ArrowDown
  return (
    <HeaderCell
      aria-sort={sorted === null ? undefined : sorted === 'asc' ? 'ascending' : 'descending'}
      className={cn('group/entry pr-1 select-none', className)}
      {...props}
    >
      <span className="flex items-center gap-0.5">
        <button
          type="button"
          onClick={onSort}
          className="flex min-w-0 items-center gap-1 rounded-chip hover:text-text"
        >
          <span dir="auto" className="truncate">
            {label}
          </span>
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
    </HeaderCell>
  )
}
