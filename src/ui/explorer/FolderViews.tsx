/*
 * Draws one folder of the explorer, as a tile or as a table row, with the same actions on both.
 * The two views share their props, a selection key from `folderSelectionKey`, a context menu from
 * `folderMenuActions` and the buttons of `FolderButtons`. A click opens the folder, while a
 * pointer press asks `dragged()` what is to be carried and hands it to `takeHold`. Each view is
 * also a drop target under the folder's id. Selecting, opening and changing go out through the
 * callbacks, so neither view keeps state of its own.
 */
import { ArrowRight, Copy, Folder as FolderIcon, Pencil, Trash2 } from 'lucide-react'
import { type Folder, PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { cn } from '../foundation/controls/cn.ts'
import { dateLabel } from '../foundation/dates.ts'
import { useTakeHold } from '../foundation/dragging/DragArea.tsx'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { QUIET_BUTTONS } from '../foundation/table/quiet.ts'
import { NameCell, TableCell } from '../foundation/table/Table.tsx'
import { TableRow } from '../foundation/table/TableRow.tsx'
import { ActionContextMenu } from '../library/ActionContextMenu.tsx'
import type { ColumnKey } from '../library/browser/columns.ts'
import { RowName } from '../library/browser/RowName.tsx'
import { Tile, TileCheckbox } from '../library/browser/Tile.tsx'
import { placeLabel } from '../library/entries/folderTree.ts'
import { folderSelectionKey } from '../library/entries/selection.ts'
import { dropTarget, type Fileable } from '../library/folders/FilingArea.tsx'
import { folderMenuActions } from '../library/folders/folderMenuActions.ts'
import type { FolderActions } from '../library/folders/useFolderActions.ts'
import { LibraryBadge, LibraryOf } from '../library/LibraryBadge.tsx'

/**
 * Shared by tile and row so that dragging looks alike in both. The second state also sets the
 * `--row` variable, so styles below that read it take on the tint too.
 */
const DRAG_MARKS =
  'data-dragging:opacity-40 data-drop-over:border-accent data-drop-over:bg-tint data-drop-over:[--row:var(--color-tint)]'

interface FolderViewProps {
  folder: Folder
  selected: boolean
  onToggleSelect: () => void
  /**
   * A function rather than a value: what is carried is worked out at the press, so it can follow
   * the selection of that moment and costs nothing while rendering.
   */
  onOpen: () => void
  /** Asked when the pointer takes hold of it. */
  dragged: () => Fileable
  actions: FolderActions
}

/** A folder among the tiles. */
export function FolderTile({
  folder,
  selected,
  onToggleSelect,
  onOpen,
  dragged,
  actions,
}: FolderViewProps) {
  const { libraryName } = useLibraries()
  const takeHold = useTakeHold<Fileable>()
  // A folder of the personal library gets no badge; one of any other library names that library on
  // its tile.
  const isShared = folder.libraryId !== PERSONAL_LIBRARY_ID
  return (
    <ActionContextMenu actions={folderMenuActions(folder, actions)}>
      <Tile
        rowKey={folderSelectionKey(folder)}
        name={folder.name}
        selected={selected}
        onClick={onOpen}
        className={cn('items-center gap-2 px-3.5', DRAG_MARKS)}
        onPointerDown={(event) => takeHold(event, dragged())}
        {...dropTarget(folder.id)}
      >
        <TileCheckbox
          icon={FolderIcon}
          name={folder.name}
          selected={selected}
          onToggleSelect={onToggleSelect}
        />
        <span className="flex min-w-0 font-medium text-text">
          <RowName name={folder.name} />
        </span>
        {isShared && (
          // It leaves the name its room, down to its icon.
          <LibraryBadge name={libraryName(folder.libraryId)} className="min-w-7 shrink-99" />
        )}
        <span className={cn('ml-auto', QUIET_BUTTONS)}>
          <FolderButtons folder={folder} actions={actions} />
        </span>
      </Tile>
    </ActionContextMenu>
  )
}

/** A folder among the rows of the table. */
export function FolderRow({
  folder,
  selected,
  onToggleSelect,
  onOpen,
  dragged,
  actions,
  columns,
}: FolderViewProps & { columns: readonly ColumnKey[] }) {
  // The whole folder list is needed here because a folder knows its parent by id alone, and the
  // location column has to turn that into a label.
  const { folders } = useAppData()
  const takeHold = useTakeHold<Fileable>()

  // Fills the cells other than the name, which the row draws itself with icon and library.
  function cellContent(column: ColumnKey) {
    switch (column) {
      case 'kind':
        return 'Folder'
      case 'location':
        // Passes `parentId`, not the folder's own id: the location is where the folder lies, so
        // one at the top passes null.
        return placeLabel(folders, folder.libraryId, folder.parentId)
      case 'library':
        return <LibraryOf libraryId={folder.libraryId} />
      case 'createdAt':
      case 'updatedAt':
        // `column` is narrowed to the two date fields here, so it can serve as the key into the
        // folder.
        return dateLabel(folder[column])
      case 'rating':
      case 'versionCount':
      case 'usedByCount':
        // Folders have no such numbers. The dash keeps that apart from a count of 0.
        return '—'
      default:
        // Columns without a case, such as `favorite`, stay blank but still get their cell, which
        // keeps the row aligned with the others.
        return null
    }
  }
  return (
    <ActionContextMenu actions={folderMenuActions(folder, actions)}>
      <TableRow
        rowKey={folderSelectionKey(folder)}
        name={folder.name}
        selection={{ selected, onToggleSelect }}
        onClick={onOpen}
        actions={<FolderButtons folder={folder} actions={actions} />}
        className={DRAG_MARKS}
        onPointerDown={(event) => takeHold(event, dragged())}
        {...dropTarget(folder.id)}
      >
        {columns.map((column) =>
          column === 'name' ? (
            <NameCell key={column}>
              <RowName icon={FolderIcon} name={folder.name} libraryId={folder.libraryId} />
            </NameCell>
          ) : (
            <TableCell key={column}>{cellContent(column)}</TableCell>
          ),
        )}
      </TableRow>
    </ActionContextMenu>
  )
}

/**
 * `as const` keeps each `action` a literal name, which lets `actions[action](folder)` type-check
 * as a method of `FolderActions`. Labels double as React keys, so they must stay unique.
 */
const FOLDER_BUTTONS = [
  { label: 'Rename folder', icon: Pencil, action: 'openRenameFolder' },
  { label: 'Move folder', icon: ArrowRight, action: 'openMoveFolder' },
  { label: 'Copy folder', icon: Copy, action: 'openCopyFolder' },
  { label: 'Delete folder', icon: Trash2, action: 'openDeleteFolder' },
] as const

function FolderButtons({ folder, actions }: Pick<FolderViewProps, 'folder' | 'actions'>) {
  return FOLDER_BUTTONS.map(({ label, icon: Icon, action }) => (
    <Button
      key={label}
      variant="ghost"
      size="icon-row"
      aria-label={label}
      title={label}
      onClick={() => actions[action](folder)}
      className="size-6"
    >
      <Icon aria-hidden />
    </Button>
  ))
}
