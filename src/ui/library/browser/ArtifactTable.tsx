/*
 * Puts the table together from the list state and the selection: the select-all box, the column
 * head, any leading rows, and the page's rows in a body of their own.
 */
import type { ReactNode } from 'react'
import { SelectAllCheckbox } from '../../foundation/table/SelectAllCheckbox.tsx'
import { Table } from '../../foundation/table/Table.tsx'
import { TableHeader } from '../../foundation/table/TableHeader.tsx'
import type { LeadingItems, ListSelection } from '../contracts.ts'
import { LeadingRows } from './LeadingRows.tsx'
import type { ArtifactListState } from './useArtifactListState.ts'

interface ArtifactTableProps {
  list: ArtifactListState
  selection: ListSelection
  leadingItems: LeadingItems | undefined
  /** The rows of the page. */
  children: ReactNode
}

export function ArtifactTable({ list, selection, leadingItems, children }: ArtifactTableProps) {
  // The box clears only when everything is selected. With 3 of 10 rows selected, a click selects
  // all 10, and the next one clears them.
  return (
    <Table
      selectAll={
        <SelectAllCheckbox
          allSelected={selection.allSelected}
          someSelected={selection.someSelected}
          onToggle={selection.allSelected ? selection.onClear : selection.onSelectAll}
        />
      }
      header={<TableHeader table={list} shown={list.shownColumns} name="name" />}
    >
      {leadingItems && <LeadingRows items={leadingItems} />}
      <tbody>{children}</tbody>
    </Table>
  )
}
