import { startTransition, useState } from 'react'
import { ColumnFilterDropdown } from './ColumnFilterDropdown.tsx'
import { SortableColumnHeader } from './SortableColumnHeader.tsx'
import { HeaderCell } from './Table.tsx'
import type { TableState } from './useTable.ts'

interface TableHeaderProps<Row, Key extends string> {
  table: TableState<Row, Key>
  /** The columns to show, in their order. */
  shown: readonly Key[]
  /** The column that names the rows: it stays in sight. */
  name: Key
  /** The column that takes the room which the others leave, until the person gives it a width. */
  widest?: Key
}

/** The header of a `Table` whose columns sort, filter and resize it; each row ends with `actions`. */
export function TableHeader<Row, Key extends string>({
  table,
  shown,
  name,
  widest = name,
}: TableHeaderProps<Row, Key>) {
  const [openFilter, setOpenFilter] = useState<Key | null>(null)
  const hasWidest = shown.includes(widest) && table.widths[widest] === undefined
  return (
    <>
      {shown.map((key) => (
        <SortableColumnHeader
          key={key}
          label={table.columns[key].label}
          isName={key === name}
          takesRoom={key === widest}
          width={table.widths[key]}
          sorted={key === table.sortKey ? table.sortDir : null}
          onSort={() => table.handleHeaderSort(key)}
          onResizeStart={table.startResize(key)}
        >
          <ColumnFilterDropdown
            values={() => table.columnFilterValues(key)}
            selected={table.columnFilters.get(key) ?? null}
            onChange={(chosen) => table.handleColumnFilterChange(key, chosen)}
            open={key === openFilter}
            onOpenChange={(open) => startTransition(() => setOpenFilter(open ? key : null))}
          />
        </SortableColumnHeader>
      ))}
      <HeaderCell takesRoom={!hasWidest}>
        <span className="sr-only">Actions</span>
      </HeaderCell>
    </>
  )
}
