import { FolderPlus } from 'lucide-react'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { FOLDER_IN_OTHER_LIBRARY } from '../../../shared/libraries.ts'
import { ApiError } from '../../foundation/api/request.ts'
import { LineRun } from '../../foundation/longLists/LineRun.tsx'
import { tellRefusal } from '../../foundation/refusal.ts'
import { useFolders } from '../../foundation/state/useAppData.tsx'
import { useAppFilters } from '../../foundation/state/useAppFilters.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { type DropPlace, type Fileable, FilingArea } from '../../library/folders/FilingArea.tsx'
import { FolderActionDialogs } from '../../library/folders/FolderActionDialogs.tsx'
import { folderMenuActions } from '../../library/folders/folderMenuActions.ts'
import { useFolderActions } from '../../library/folders/useFolderActions.ts'
import { FolderNavRow, NAV_ROW_HEIGHT, TopNavRow } from './FolderNavRow.tsx'
import { type FolderTreeRow, folderTreeRows } from './folderTreeRows.ts'
import type { PickFilter } from './screenAfterFolderPick.ts'
import { useOpenRows } from './useOpenRows.ts'

/** The folders of every library. */
export function FolderNavTree({ pick }: { pick: PickFilter }) {
  const folders = useFolders()
  const { entries: libraries } = useLibraries()
  const { activeFolderId, activeLibraryId, selectFolder, changeFilters } = useAppFilters()
  const { isRowOpen, toggleRow } = useOpenRows()
  const actions = useFolderActions()

  const rows = folderTreeRows(folders, libraries, isRowOpen)

  function showLibrary(libraryId: string | null) {
    const picked = { activeFolderId: null, activeLibraryId: libraryId }
    pick(() => changeFilters(picked), picked)
  }

  function drop(dragged: Fileable, { folderId, libraryId }: DropPlace) {
    if (dragged.type !== 'folder') return
    // The top of another library is no folder that could be refused.
    if (dragged.folder.libraryId !== libraryId) {
      return tellRefusal(new ApiError(FOLDER_IN_OTHER_LIBRARY))
    }
    actions.reparentFolder(dragged.folder.id, folderId).catch(tellRefusal)
  }

  function drawRow(row: FolderTreeRow) {
    const onToggle = () => toggleRow(row.key)
    if (row.shows === 'folder') {
      const { folder } = row
      return (
        <FolderNavRow
          key={row.key}
          row={row}
          isActive={folder.id === activeFolderId}
          onToggle={onToggle}
          onSelect={() => pick(() => selectFolder(folder.id), { activeFolderId: folder.id })}
          menu={folderMenuActions(folder, {
            ...actions,
            openCreateFolder(parentId) {
              if (!row.isOpen) onToggle() // or nobody would see the new folder
              actions.openCreateFolder(parentId)
            },
          })}
        />
      )
    }
    const libraryId = row.library?.library.id ?? null
    return (
      <TopNavRow
        key={row.key}
        library={row.library}
        isOpen={row.isOpen}
        isActive={activeFolderId === null && activeLibraryId === libraryId}
        onToggle={onToggle}
        onSelect={() => showLibrary(libraryId)}
        menu={[
          {
            label: 'New folder',
            icon: FolderPlus,
            onSelect: () => actions.openCreateFolder(null, libraryId ?? PERSONAL_LIBRARY_ID),
          },
        ]}
      />
    )
  }

  return (
    <section aria-label="Folders" className="p-2">
      {libraries.length > 1 && (
        <button
          type="button"
          onClick={() => showLibrary(null)}
          className="mb-0.5 flex h-6.5 w-full items-center rounded-row px-2 text-caption font-medium text-text-3 hover:text-text"
        >
          Libraries
        </button>
      )}
      <FilingArea onDrop={drop}>
        <LineRun lines={rows} lineHeight={NAV_ROW_HEIGHT}>
          {drawRow}
        </LineRun>
      </FilingArea>
      <FolderActionDialogs actions={actions} />
    </section>
  )
}
