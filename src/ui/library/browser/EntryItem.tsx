import { type MouseEvent, memo, type ReactNode } from 'react'
import { ActionContextMenu } from '../ActionContextMenu.tsx'
import type { EntryContainer, RowAction } from '../contracts.ts'
import type { ArtifactEntry } from '../entries/entries.ts'
import { ArtifactCard } from './ArtifactCard.tsx'
import { ArtifactRow } from './ArtifactRow.tsx'
import type { ColumnKey } from './columns.ts'
import { useLatestActs } from './latestActs.ts'

interface EntryItemProps {
  entry: ArtifactEntry
  selected: boolean
  /** The detail pane shows it. */
  paneActive: boolean
  /** The list shows its folder already. */
  isHere: boolean
  rowActions: readonly RowAction[]
  /** The cells of a table row; null for a tile. */
  columns: readonly ColumnKey[] | null
  /** Whether tiles stand under headings of their own. */
  isGrouped: boolean
  // What these two give must follow from the entry alone.
  renderBody: ((entry: ArtifactEntry) => ReactNode) | undefined
  renderContainer: EntryContainer | undefined
}

/** A row or tile with its right-click menu, drawn again only when it looks different. */
export const EntryItem = memo(function EntryItem({
  entry,
  columns,
  isGrouped,
  renderBody,
  renderContainer,
  ...look
}: EntryItemProps) {
  const acts = useLatestActs()
  const shared = {
    ...look,
    entry,
    onToggleSelect: () => acts.current.onToggleSelect(entry),
    // The pointer counts its clicks.
    onClick: ({ detail }: MouseEvent) => acts.current.onRowClick(entry, detail === 0),
    onDoubleClick: () => acts.current.onRowDoubleClick(entry),
  }
  const view = columns ? (
    <ArtifactRow columns={columns} {...shared} />
  ) : (
    <ArtifactCard level={isGrouped ? 3 : 2} body={renderBody?.(entry)} {...shared} />
  )
  return (
    <ActionContextMenu actions={() => acts.current.contextMenuActions(entry)}>
      {renderContainer?.(entry, view) ?? view}
    </ActionContextMenu>
  )
}, looksSame)

function looksSame(last: EntryItemProps, next: EntryItemProps): boolean {
  return (
    last.entry === next.entry &&
    last.selected === next.selected &&
    last.paneActive === next.paneActive &&
    last.isHere === next.isHere &&
    last.columns?.join() === next.columns?.join() &&
    labelsOf(last) === labelsOf(next)
  )
}

/** They may follow from other items, too, such as how many use this one. */
function labelsOf({ entry, rowActions }: EntryItemProps): string {
  return rowActions
    .filter(({ isVisible }) => isVisible?.(entry) ?? true)
    .map(({ label, labelFor }) => labelFor?.(entry) ?? label)
    .join()
}
