import { type ReactElement, type ReactNode, useRef } from 'react'
import { Button } from '../../foundation/controls/Button.tsx'
import { ActionContextMenu } from '../ActionContextMenu.tsx'
import { BulkActionBar } from '../BulkActionBar.tsx'
import type {
  EntryContainer,
  LeadingItems,
  ListSelection,
  MenuAction,
  RowAction,
  TileGroup,
} from '../contracts.ts'
import { type ArtifactEntry, entryKey } from '../entries.ts'
import { Pagination } from '../Pagination.tsx'
import { ArtifactCard } from './ArtifactCard.tsx'
import { ArtifactRow } from './ArtifactRow.tsx'
import { ArtifactTable } from './ArtifactTable.tsx'
import { ListToolbar } from './ListToolbar.tsx'
import { TileView } from './TileView.tsx'
import type { ArtifactListState } from './useArtifactListState.ts'
import { usePaneEntryInView } from './usePaneEntryInView.ts'

interface ArtifactBrowserProps {
  list: ArtifactListState
  selection: ListSelection
  /** The right-click menu of an entry. */
  contextMenuActions: (entry: ArtifactEntry) => MenuAction[]
  rowActions?: readonly RowAction[]
  /** A double click delivers two clicks first. */
  onRowClick?: (entry: ArtifactEntry) => void
  onRowDoubleClick?: (entry: ArtifactEntry) => void
  onLocationClick: (folderId: string | null) => void
  /** Whether the detail pane shows this entry; it is brought into view once. */
  isPaneActive?: (entry: ArtifactEntry) => boolean
  /** What a tile shows under its head. */
  renderBody?: (entry: ArtifactEntry) => ReactNode
  renderContainer?: EntryContainer
  /** Puts the tiles of a page in sections; empty ones don't show. */
  tileGroupBy?: (entries: ArtifactEntry[]) => TileGroup[]
  leadingItems?: LeadingItems | undefined
  /** Stands in the toolbar, after the column chooser. */
  toolbarExtraContent?: ReactNode
  /** For the bars of the active filters. */
  aboveToolbarSlot?: ReactNode
  /** Stands in place of the list when nothing is left to show. */
  emptyState: ReactNode
}

/** The list view of blocks and prompts, as a table or as tiles. */
export function ArtifactBrowser({
  list,
  selection,
  contextMenuActions,
  rowActions = [],
  onRowClick,
  onRowDoubleClick,
  onLocationClick,
  isPaneActive,
  renderBody,
  renderContainer,
  tileGroupBy,
  leadingItems,
  toolbarExtraContent,
  aboveToolbarSlot,
  emptyState,
}: ArtifactBrowserProps) {
  const root = useRef<HTMLDivElement>(null)
  usePaneEntryInView(root, list, isPaneActive)
  const isSelecting = selection.totalCount > 0
  const entries = list.paginatedEntries

  const viewProps = (entry: ArtifactEntry) => ({
    entry,
    selected: selection.isSelected(entry),
    onToggleSelect: () => selection.onToggle(entry),
    paneActive: isPaneActive?.(entry) ?? false,
    onLocationClick,
    rowActions,
    onClick: onRowClick && (() => onRowClick(entry)),
    onDoubleClick: onRowDoubleClick && (() => onRowDoubleClick(entry)),
  })
  const withMenu = (entry: ArtifactEntry, view: ReactElement) => (
    <ActionContextMenu key={entryKey(entry)} actions={contextMenuActions(entry)}>
      {renderContainer ? renderContainer(entry, view) : view}
    </ActionContextMenu>
  )

  function content() {
    if (list.sortedEntries.length === 0 && !leadingItems?.count) {
      return <EmptyList list={list}>{emptyState}</EmptyList>
    }
    if (list.view === 'tile') {
      return (
        <div className="px-5 pt-3">
          <TileView
            entries={entries}
            groups={tileGroupBy?.(entries) ?? null}
            leadingItems={leadingItems}
            renderTile={(entry) =>
              withMenu(entry, <ArtifactCard body={renderBody?.(entry)} {...viewProps(entry)} />)
            }
          />
        </div>
      )
    }
    return (
      <ArtifactTable
        list={list}
        selection={selection}
        actionCount={rowActions.length}
        leadingItems={leadingItems}
      >
        {entries.map((entry) =>
          withMenu(entry, <ArtifactRow columns={list.shownColumns} {...viewProps(entry)} />),
        )}
      </ArtifactTable>
    )
  }

  return (
    <div
      ref={root}
      data-selecting={isSelecting || undefined}
      className="@container flex h-full min-h-0 flex-col"
    >
      <div className="px-5 pt-3 pb-2">
        {aboveToolbarSlot}
        <ListToolbar list={list} extraContent={toolbarExtraContent} />
      </div>
      <div className="relative min-h-0 flex-1">
        {isSelecting && (
          <div className="pointer-events-none absolute inset-x-5 bottom-3 z-20 flex justify-center *:pointer-events-auto">
            <BulkActionBar
              count={selection.totalCount}
              actions={selection.bulkActions}
              onClear={selection.onClear}
            />
          </div>
        )}
        {/* The last row stays reachable above the bar. */}
        <div className="h-full overflow-auto pb-4 in-data-selecting:pb-18">{content()}</div>
      </div>
      <Pagination
        page={list.page}
        pageSize={list.pageSize}
        totalItems={list.sortedEntries.length}
        onPageChange={list.setPage}
        onPageSizeChange={list.handlePageSizeChange}
      />
    </div>
  )
}

function EmptyList({ list, children }: { list: ArtifactListState; children: ReactNode }) {
  return (
    <div className="flex h-full flex-col items-center justify-center gap-3 px-5 pb-[12%] text-center text-text-3">
      {children}
      {list.hasColumnFilters && (
        <Button variant="outline" size="sm" onClick={list.clearColumnFilters}>
          Clear column filters
        </Button>
      )}
    </div>
  )
}
