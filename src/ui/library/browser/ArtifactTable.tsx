import type { ReactNode } from 'react'
import type { LeadingItems, ListSelection } from '../contracts.ts'
import { SelectAllCheckbox } from '../SelectAllCheckbox.tsx'
import { ArtifactListHeader } from './ArtifactListHeader.tsx'
import { ARTIFACT_COLUMN_DEFAULT_WIDTHS, type ColumnKey } from './columns.ts'
import { LeadingRows } from './LeadingRows.tsx'
import type { ArtifactListState } from './useArtifactListState.ts'

const CHECKBOX_WIDTH = 48
const ACTION_WIDTH = 24
const TABLE_EDGE = 28

interface ArtifactTableProps {
  list: ArtifactListState
  selection: ListSelection
  /** The most icon buttons that a row can have. */
  actionCount: number
  leadingItems: LeadingItems | undefined
  /** The rows of the page. */
  children: ReactNode
}

export function ArtifactTable({
  list,
  selection,
  actionCount,
  leadingItems,
  children,
}: ArtifactTableProps) {
  const actionsWidth = actionCount * ACTION_WIDTH + TABLE_EDGE
  const widths: Partial<Record<ColumnKey, number>> = { ...list.columnWidths }
  const minWidth = list.shownColumns.reduce(
    (sum, key) => sum + list.columnWidths[key],
    CHECKBOX_WIDTH + actionsWidth,
  )
  // Names get the room that is left, until the person gives them a width.
  const isNameFlexible = widths.name === ARTIFACT_COLUMN_DEFAULT_WIDTHS.name
  if (isNameFlexible) delete widths.name

  return (
    <table style={{ minWidth }} className="w-full table-fixed border-separate border-spacing-0">
      <ArtifactListHeader
        list={list}
        widths={widths}
        selectAll={
          <SelectAllCheckbox
            allSelected={selection.allSelected}
            someSelected={selection.someSelected}
            onToggle={selection.allSelected ? selection.onClear : selection.onSelectAll}
          />
        }
        actionsWidth={isNameFlexible ? actionsWidth : undefined}
      />
      {leadingItems && <LeadingRows items={leadingItems} />}
      <tbody>{children}</tbody>
    </table>
  )
}
