import { FolderOpen, FolderPlus } from 'lucide-react'
import { useState } from 'react'
import type { Block, Folder } from '../../shared/items.ts'
import { BlockVersionHistoryDialog } from '../items/BlockVersionHistoryDialog.tsx'
import { ActionContextMenu } from '../library/ActionContextMenu.tsx'
import { ActiveFilterBars } from '../library/ActiveFilterBars.tsx'
import { ArtifactBrowser } from '../library/browser/ArtifactBrowser.tsx'
import type { LeadingItems } from '../library/contracts.ts'
import { BulkMoveDialog } from '../library/folders/BulkMoveDialog.tsx'
import { useBulkFolderActions } from '../library/folders/useBulkFolderActions.ts'
import type { FolderActions } from '../library/folders/useFolderActions.ts'
import { BlockUsedByDialog } from '../library/removing/BlockUsedByDialog.tsx'
import { useRemoveEntries } from '../library/removing/useRemoveEntries.ts'
import { UnresolvedVariablesToggle } from '../library/UnresolvedVariablesToggle.tsx'
import { DraggableEntry } from './DraggableEntry.tsx'
import { explorerBulkActions } from './explorerBulkActions.ts'
import { FolderRow, FolderTile } from './FolderViews.tsx'
import { useEntryActions } from './useEntryActions.ts'
import { useExplorerItems } from './useExplorerItems.ts'
import type { ExplorerPlace } from './useExplorerPlace.ts'

interface ExplorerListProps {
  place: ExplorerPlace
  folderActions: FolderActions
}

export function ExplorerList({ place, folderActions }: ExplorerListProps) {
  const { mode, folderId, openFolder } = place
  const { list, shownFolders } = useExplorerItems(place)
  const [blockInUse, setBlockInUse] = useState<Block | null>(null)
  const [blockInHistory, setBlockInHistory] = useState<Block | null>(null)
  const bulk = useBulkFolderActions(`${mode} ${folderId}`)
  const { removeEntries, removeDialog } = useRemoveEntries()
  const { preview, edit, contextMenuActions, rowActions } = useEntryActions({
    bulk,
    onRemove: (entry) => removeEntries([entry]),
    onShowHistory: setBlockInHistory,
    onShowUsers: setBlockInUse,
  })

  const folderProps = (folder: Folder) => ({
    folder,
    selected: bulk.isFolderSelected(folder),
    onToggleSelect: () => bulk.toggleFolderSelected(folder),
    onOpen: () => openFolder(folder.id),
    actions: folderActions,
  })
  const folderAt = (index: number) => shownFolders[index]!
  const leadingItems: LeadingItems = {
    count: shownFolders.length,
    rowAt: (index) => (
      <FolderRow
        key={folderAt(index).id}
        columns={list.shownColumns}
        {...folderProps(folderAt(index))}
      />
    ),
    tileAt: (index) => <FolderTile key={folderAt(index).id} {...folderProps(folderAt(index))} />,
  }

  const browser = (
    <ArtifactBrowser
      list={list}
      selection={bulk.listSelection(
        list.sortedEntries,
        explorerBulkActions(bulk, list.sortedEntries, shownFolders, (entries) =>
          removeEntries(entries, bulk.clearSelection),
        ),
        shownFolders,
      )}
      contextMenuActions={contextMenuActions}
      rowActions={rowActions}
      onRowClick={preview}
      onRowDoubleClick={edit}
      onLocationClick={openFolder}
      renderContainer={(entry, view) => <DraggableEntry entry={entry}>{view}</DraggableEntry>}
      leadingItems={leadingItems}
      aboveToolbarSlot={<ActiveFilterBars withFolder={false} />}
      toolbarExtraContent={<UnresolvedVariablesToggle scope="all" />}
      emptyState={<NothingToShow query={list.filter} isRecent={mode === 'recent'} />}
    />
  )

  return (
    <>
      {mode === 'recent' ? (
        browser
      ) : (
        // A right click on what is no item or folder.
        <ActionContextMenu
          // Each folder is scrolled from its top.
          key={folderId}
          actions={[
            {
              label: 'New folder',
              icon: FolderPlus,
              onSelect: () => folderActions.openCreateFolder(folderId),
            },
          ]}
        >
          <div className="min-h-0 flex-1">{browser}</div>
        </ActionContextMenu>
      )}
      <BulkMoveDialog bulk={bulk} />
      <BlockVersionHistoryDialog block={blockInHistory} onClose={() => setBlockInHistory(null)} />
      <BlockUsedByDialog block={blockInUse} onClose={() => setBlockInUse(null)} />
      {removeDialog}
    </>
  )
}

function NothingToShow({ query, isRecent }: { query: string; isRecent: boolean }) {
  if (query.trim() !== '') return `Nothing matches "${query}".`
  return (
    <>
      <FolderOpen aria-hidden className="size-7" />
      <p className="text-title font-semibold text-text">
        {isRecent ? 'No blocks or prompts yet.' : 'This folder is empty.'}
      </p>
    </>
  )
}
