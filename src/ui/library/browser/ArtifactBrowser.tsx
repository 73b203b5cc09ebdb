import { type ReactNode, useRef } from 'react'
import { Button } from '../../foundation/controls/Button.tsx'
import { cn } from '../../foundation/controls/cn.ts'
import { KeptScroller } from '../../foundation/state/KeptScroller.tsx'
import { Pagination } from '../../foundation/table/Pagination.tsx'
import { RovingRows } from '../../foundation/table/RovingRows.tsx'
import { TABLE_SCROLLER } from '../../foundation/table/Table.tsx'
import { usePaneRowInView } from '../../foundation/table/usePaneRowInView.ts'
import { ActiveMarkFilterBar } from '../ActiveFilterBars.tsx'
import { BulkActionBar } from '../BulkActionBar.tsx'
import type {
  EntryContainer,
  LeadingItems,
  ListSelection,
  MenuAction,
  RowAction,
  TileGroup,
} from '../contracts.ts'
import { type ArtifactEntry, entryKey } from '../entries/entries.ts'
import { ArtifactTable } from './ArtifactTable.tsx'
import { EntryHint } from './EntryHint.tsx'
import { EntryItem } from './EntryItem.tsx'
import { ListToolbar } from './ListToolbar.tsx'
import { LatestActs, useLatest } from './latestActs.ts'
import { TileView } from './TileView.tsx'
import type { ArtifactListState } from './useArtifactListState.ts'

interface ArtifactBrowserProps {
  list: ArtifactListState
  selection: ListSelection
  /** The right-click menu of an entry. */
  contextMenuActions: (entry: ArtifactEntry) => MenuAction[]
  rowActions?: readonly RowAction[]
  /** A double click delivers two clicks first; the keyboard only ever clicks once. */
  onRowClick: (entry: ArtifactEntry, byKeyboard: boolean) => void
  onRowDoubleClick: (entry: ArtifactEntry) => void
  onLocationClick: (folderId: string | null) => void
  /** Where `onLocationClick` has led already; undefined while the list is of no folder. */
  shownFolderId: string | null | undefined
  /** Whether the detail pane shows this entry; it is brought into view once. */
  isPaneActive?: ((entry: ArtifactEntry) => boolean) | undefined
  /** What a tile shows under its head; it must follow from the entry alone. */
  renderBody?: (entry: ArtifactEntry) => ReactNode
  /** Like the body, it must follow from the entry alone. */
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
  shownFolderId,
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
  usePaneRowInView(root, list, isPaneActive)
  const isSelecting = selection.totalCount > 0
  const isBeginning = list.awaitedCount !== undefined
  const acts = useLatest({
    contextMenuActions,
    rowActions,
    onToggleSelect: selection.onToggle,
    onRowClick,
    onRowDoubleClick,
    onLocationClick,
  })

  const drawEntry = (entry: ArtifactEntry) => (
    <EntryItem
      key={entryKey(entry)}
      entry={entry}
      selected={selection.isSelected(entry)}
      paneActive={isPaneActive?.(entry) ?? false}
      isHere={entry.folderId === shownFolderId}
      rowActions={rowActions}
      columns={list.view === 'list' ? list.shownColumns : null}
      isGrouped={tileGroupBy !== undefined}
      renderBody={renderBody}
      renderContainer={renderContainer}
    />
  )

  function content() {
    const entries = list.pageRows
    if (list.sortedRows.length === 0 && !leadingItems?.count) {
      return <EmptyList list={list}>{emptyState}</EmptyList>
    }
    if (list.view === 'tile') {
      return (
        <TileView
          entries={entries}
          groups={tileGroupBy?.(entries) ?? null}
          leadingItems={leadingItems}
          drawEntry={drawEntry}
        />
      )
    }
    return (
      <ArtifactTable list={list} selection={selection} leadingItems={leadingItems}>
        {entries.map(drawEntry)}
      </ArtifactTable>
    )
  }

  return (
    <div
      ref={root}
      aria-busy={isBeginning}
      data-selecting={isSelecting || undefined}
      className="@container flex h-full min-h-0 flex-col"
    >
      <div className="px-5 pt-3 pb-2">
        <div inert={isBeginning} className="contents">
          {aboveToolbarSlot}
        </div>
        <ListToolbar
          list={list}
          count={list.sortedRows.length + (leadingItems?.count ?? 0)}
          extraContent={toolbarExtraContent}
        />
      </div>
      <RovingRows
        inert={isBeginning}
        onSelectAll={selection.onSelectAll}
        className="relative min-h-0 flex-1"
      >
        {isSelecting && (
          <div className="pointer-events-none absolute inset-x-2 bottom-3 z-20 flex justify-center *:pointer-events-auto">
            <BulkActionBar
              count={selection.totalCount}
              actions={selection.bulkActions}
              onClear={selection.onClear}
            />
          </div>
        )}
        <KeptScroller
          name="list"
          list={[list.view, ...list.shownList]}
          // The last row can be scrolled above the bar.
          className={cn(
            'h-full pb-18 select-none',
            isSelecting && 'scroll-pb-14',
            TABLE_SCROLLER,
            list.view === 'tile' && '[scrollbar-gutter:stable]',
          )}
        >
          <LatestActs value={acts}>{content()}</LatestActs>
        </KeptScroller>
      </RovingRows>
      <EntryHint area={root} list={list} />
      <div inert={isBeginning} className="contents">
        <Pagination
          page={list.page}
          pageSize={list.pageSize}
          totalItems={list.awaitedCount ?? list.sortedRows.length}
          onPageChange={list.setPage}
          onPageSizeChange={list.handlePageSizeChange}
        />
      </div>
    </div>
  )
}

function EmptyList({ list, children }: { list: ArtifactListState; children: ReactNode }) {
  return (
    <div className="flex h-full flex-col items-center justify-center gap-3 px-5 pb-[12%] text-center wrap-anywhere text-text-3">
      {children}
      <ActiveMarkFilterBar />
      {list.hasColumnFilters && (
        <Button variant="outline" size="sm" onClick={list.clearColumnFilters}>
          Clear column filters
        </Button>
      )}
    </div>
  )
}
