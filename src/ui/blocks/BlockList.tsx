import type { ListedBlock } from '../../shared/items.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useAppFilters } from '../foundation/state/useAppFilters.tsx'
import { useEntryActions } from '../items/useEntryActions.tsx'
import { ActiveFilterBars } from '../library/ActiveFilterBars.tsx'
import { AllFoldersButton } from '../library/AllFoldersButton.tsx'
import { ArtifactBrowser } from '../library/browser/ArtifactBrowser.tsx'
import { useArtifactListState } from '../library/browser/useArtifactListState.ts'
import type { TileGroup } from '../library/contracts.ts'
import type { ArtifactEntry } from '../library/entries/entries.ts'
import type { FirstLists } from '../library/entries/useFirstItems.ts'
import { useFolderEntries } from '../library/entries/useFolderEntries.ts'
import { useBulkFolderActions } from '../library/folders/useBulkFolderActions.ts'
import { UnresolvedVariablesToggle } from '../library/UnresolvedVariablesToggle.tsx'
import { MarkdownBeginning } from '../markdown/MarkdownBeginning.tsx'
import { BLOCKS_TABLE } from './blocksTable.ts'

interface BlockListProps {
  /** What there is to see until all blocks have been read. */
  first: FirstLists | null
  /** The block in the pane. */
  openId: string | null
  onOpen: (id: string, byKeyboard: boolean) => void
  onEdit: (id: string) => void
  onRemove: (entries: readonly ArtifactEntry[], onRemoved?: () => void) => void
}

export function BlockList({ first, openId, onOpen, onEdit, onRemove }: BlockListProps) {
  const { config } = useAppData()
  const { activeFolderId, activeLibraryId, selectFolder } = useAppFilters()
  const list = useArtifactListState({
    ...BLOCKS_TABLE,
    first,
    entries: useFolderEntries(activeFolderId, 'block'),
    neverShown: ['kind', 'category', 'typeCategory'],
  })
  const bulk = useBulkFolderActions(`${activeLibraryId} ${activeFolderId}`)
  const { contextMenuActions, usedByButton, dialogs } = useEntryActions({
    bulk,
    onEdit: ({ id }) => onEdit(id),
    onRemove: (entry) => onRemove([entry]),
  })

  return (
    <>
      <ArtifactBrowser
        list={list}
        selection={bulk.listSelection(list.sortedRows, onRemove)}
        contextMenuActions={contextMenuActions}
        rowActions={[usedByButton]}
        onRowClick={({ id }, byKeyboard) => onOpen(id, byKeyboard)}
        onRowDoubleClick={({ id }) => onEdit(id)}
        onLocationClick={selectFolder}
        shownFolderId={activeFolderId}
        isPaneActive={openId === null ? undefined : ({ id }) => id === openId}
        renderBody={({ data }) => 'content' in data && <BlockBeginning block={data} />}
        tileGroupBy={(entries) => groupByType(entries, config.blockTypes)}
        toolbarExtraContent={<UnresolvedVariablesToggle scope="blocks" />}
        aboveToolbarSlot={<ActiveFilterBars />}
        emptyState={
          <>
            {list.query.trim() === ''
              ? 'No blocks match the current filters.'
              : `No blocks match “${list.query}”.`}
            <AllFoldersButton />
          </>
        }
      />
      {dialogs}
    </>
  )
}

function BlockBeginning({ block }: { block: ListedBlock }) {
  const look = 'line-clamp-4 text-small leading-4.5 text-text-2'
  if (block.unreadable) return <p className={look}>Its text is damaged and can’t be read.</p>
  return <MarkdownBeginning item={block} className={look} />
}

/** The configured types first, then whatever else is there. */
function groupByType(entries: ArtifactEntry[], blockTypes: readonly string[]): TileGroup[] {
  const groups = Map.groupBy(entries, ({ type }) => type)
  const types = new Set([...blockTypes, ...groups.keys()])
  return [...types].map((type) => ({ key: type, label: type, entries: groups.get(type) ?? [] }))
}
