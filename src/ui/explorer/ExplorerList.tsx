/*
 * Lists the entries and folders of the current place and connects them with opening, editing,
 * selecting, dragging and removing. The place decides what is listed. The rows and the folders
 * shown with them then feed one shared selection, which bulk actions and dragging both read.
 * Folders are handed to the browser as leading items, and entries are wrapped so that they can be
 * dragged too.
 */
import { FolderOpen, FolderPlus } from 'lucide-react'
import type { Folder } from '../../shared/items.ts'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useLatestCallback } from '../foundation/useLatestCallback.ts'
import { useSingleClick } from '../foundation/useSingleClick.ts'
import { useEntryActions } from '../items/useEntryActions.tsx'
import { ActionContextMenu } from '../library/ActionContextMenu.tsx'
import { ActiveFilterBars } from '../library/ActiveFilterBars.tsx'
import { ArtifactBrowser } from '../library/browser/ArtifactBrowser.tsx'
import type { ArtifactListState } from '../library/browser/useArtifactListState.ts'
import type { LeadingItems } from '../library/contracts.ts'
import type { ArtifactEntry } from '../library/entries/entries.ts'
import type { Fileable, SingleFileable } from '../library/folders/FilingArea.tsx'
import { useBulkFolderActions } from '../library/folders/useBulkFolderActions.ts'
import type { FolderActions } from '../library/folders/useFolderActions.ts'
import { useRemoveEntries } from '../library/removing/useRemoveEntries.ts'
import { UnresolvedVariablesToggle } from '../library/UnresolvedVariablesToggle.tsx'
import { DraggableEntry } from './DraggableEntry.tsx'
import { FolderRow, FolderTile } from './FolderViews.tsx'
import { useExplorerItems } from './useExplorerItems.ts'
import type { ExplorerPlace } from './useExplorerPlace.ts'

interface ExplorerListProps {
  place: ExplorerPlace
  folderActions: FolderActions
}

export function ExplorerList({ place, folderActions }: ExplorerListProps) {
  const { mode, folderId, openFolder } = place
  const { list, shownFolders } = useExplorerItems(place)
  const { openItem, openPromptForEdit } = useNavigation()
  const { afterSingleClick, cancelClick } = useSingleClick()
  // The text changes with the mode and with the folder, for example from "browse null" at the root
  // to "browse" and an id inside a folder.
  const bulk = useBulkFolderActions(`${mode} ${folderId}`)
  const { removeEntries, removeDialog } = useRemoveEntries()
  function open({ kind, id }: ArtifactEntry) {
    // A double click begins with a single one, so a delayed opening may still be waiting. It is
    // cancelled here and in edit, or the entry could be opened a second time or over the editor.
    cancelClick()
    openItem(kind, id)
  }
  function edit(entry: ArtifactEntry) {
    cancelClick()
    if (entry.kind === 'prompt') openPromptForEdit(entry.data)
    else openItem('block', entry.id, 'edit')
  }
  const { contextMenuActions, rowActions, dialogs } = useEntryActions({
    bulk,
    onEdit: edit,
    // One entry goes through the same removal, and the same dialog, as a whole selection.
    onRemove: (entry) => removeEntries([entry]),
  })

  const selection = bulk.listSelection(list.sortedRows, removeEntries, shownFolders)
  /** Who takes hold of one selected thing moves all of them. Rows that didn't change keep asking. */
  const draggedWith = useLatestCallback((own: SingleFileable): Fileable => {
    const isSelected =
      own.type === 'item' ? selection.isSelected(own.entry) : bulk.isFolderSelected(own.folder)
    // Dragging something outside the selection moves just that and leaves the selection out of it.
    // With one entry and two folders selected the count is 3, so holding any of them moves all
    // three; with a count of 1 the thing itself is enough.
    if (!isSelected || selection.totalCount < 2) return own
    // Picked from the sorted rows, so the entries are in the order of the list and none is
    // included that the list doesn't hold.
    const entries = list.sortedRows.filter(selection.isSelected)
    return { type: 'selection', entries, folders: shownFolders.filter(bulk.isFolderSelected) }
  })

  // Shared by rows and tiles, so both views of a folder behave alike. The key is not in here
  // because React wants it given directly, not spread in with other props.
  const folderProps = (folder: Folder) => ({
    folder,
    selected: bulk.isFolderSelected(folder),
    onToggleSelect: () => bulk.toggleFolderSelected(folder),
    onOpen: () => openFolder(folder.id),
    dragged: () => draggedWith({ type: 'folder', folder }),
    actions: folderActions,
  })
  // The index has to be below the count given in leadingItems; the `!` only quiets the compiler
  // and checks nothing.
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
      selection={selection}
      contextMenuActions={contextMenuActions}
      rowActions={rowActions}
      onRowClick={(entry, byKeyboard) => {
        // No double click can follow a key press, so the entry opens at once. A mouse click waits,
        // because a second one would mean edit.
        if (byKeyboard) open(entry)
        else afterSingleClick(() => open(entry))
      }}
      onRowDoubleClick={edit}
      onLocationClick={openFolder}
      shownFolderId={mode === 'browse' ? folderId : undefined}
      renderContainer={(entry, view) => (
        <DraggableEntry dragged={() => draggedWith({ type: 'item', entry })}>{view}</DraggableEntry>
      )}
      leadingItems={leadingItems}
      aboveToolbarSlot={<ActiveFilterBars withFolder={false} />}
      toolbarExtraContent={<UnresolvedVariablesToggle scope="all" />}
      emptyState={<NothingToShow list={list} isRecent={mode === 'recent'} />}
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
              // At the root the id is null, and the new folder is created there.
              onSelect: () => folderActions.openCreateFolder(folderId),
            },
          ]}
        >
          <div className="min-h-0 flex-1">{browser}</div>
        </ActionContextMenu>
      )}
      {dialogs}
      {removeDialog}
    </>
  )
}

function NothingToShow({ list, isRecent }: { list: ArtifactListState; isRecent: boolean }) {
  // The order matters: a search text is named first, then other filters, and only without either
  // is the place itself called empty. A query of spaces alone counts as none.
  if (list.query.trim() !== '') return `Nothing matches "${list.query}".`
  if (list.isNarrowed) return 'No blocks or prompts match the current filters.'
  return (
    <>
      <FolderOpen aria-hidden className="size-7" />
      <p className="text-title font-semibold text-text">
        {isRecent ? 'No blocks or prompts yet.' : 'This folder is empty.'}
      </p>
    </>
  )
}
