import { ArrowRight, Copy, Folder as FolderIcon, Pencil, Trash2 } from 'lucide-react'
import type { Folder } from '../../shared/items.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { Card } from '../foundation/controls/Card.tsx'
import { Checkbox } from '../foundation/controls/Checkbox.tsx'
import { cn } from '../foundation/controls/cn.ts'
import { isForControl } from '../foundation/controls/isForControl.ts'
import { dateLabel } from '../foundation/dates.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { ActionContextMenu } from '../library/ActionContextMenu.tsx'
import type { ColumnKey } from '../library/browser/columns.ts'
import { ListCell, ListRow } from '../library/browser/ListRow.tsx'
import { QUIET_BUTTONS, QUIET_CHECKBOX, UNTIL_CHECKBOX } from '../library/browser/quiet.ts'
import { RowName } from '../library/browser/RowName.tsx'
import { useTakeHold } from '../library/dragging/DragArea.tsx'
import { dropTarget } from '../library/dragging/dropTarget.ts'
import { folderPathLabel, folderTooltipText } from '../library/entries/folderTree.ts'
import { folderMenuActions } from '../library/folders/folderMenuActions.ts'
import type { FolderActions } from '../library/folders/useFolderActions.ts'

const DRAG_MARKS = 'data-dragging:opacity-40 data-drop-over:border-accent data-drop-over:bg-tint'

interface FolderViewProps {
  folder: Folder
  selected: boolean
  onToggleSelect: () => void
  onOpen: () => void
  actions: FolderActions
}

/** A folder among the tiles. */
export function FolderTile({ folder, selected, onToggleSelect, onOpen, actions }: FolderViewProps) {
  const { folders } = useAppData()
  const takeHold = useTakeHold()
  return (
    <ActionContextMenu actions={folderMenuActions(folder, actions)}>
      <Card
        title={folderTooltipText(folder, folders)}
        onClick={(event) => isForControl(event) || onOpen()}
        className={cn(
          'group/entry flex min-w-0 cursor-pointer items-center gap-2 px-3.5 text-text-2 hover:border-control',
          selected && 'border-accent/50 bg-tint',
          DRAG_MARKS,
        )}
        onPointerDown={(event) => takeHold(event, { type: 'folder', folder })}
        {...dropTarget(folder.id)}
      >
        <span className="grid place-items-center *:[grid-area:1/1]">
          <FolderIcon aria-hidden className={UNTIL_CHECKBOX} />
          <Checkbox
            aria-label={`Select ${folder.name}`}
            checked={selected}
            onCheckedChange={onToggleSelect}
            className={QUIET_CHECKBOX}
          />
        </span>
        <span className="flex min-w-0 font-medium text-text">
          <RowName name={folder.name} />
        </span>
        <span className={cn('ml-auto', QUIET_BUTTONS)}>
          <FolderButtons folder={folder} actions={actions} />
        </span>
      </Card>
    </ActionContextMenu>
  )
}

/** A folder among the rows of the table. */
export function FolderRow({
  folder,
  selected,
  onToggleSelect,
  onOpen,
  actions,
  columns,
}: FolderViewProps & { columns: readonly ColumnKey[] }) {
  const { folders } = useAppData()
  const { libraryName } = useLibraries()
  const takeHold = useTakeHold()

  function cellContent(column: ColumnKey) {
    switch (column) {
      case 'name':
        return (
          <span className="flex items-center gap-2 font-medium text-text">
            <FolderIcon aria-hidden className="text-text-2" />
            <RowName name={folder.name} />
          </span>
        )
      case 'kind':
        return 'Folder'
      case 'location':
        return folderPathLabel(folders, folder.parentId)
      case 'library':
        return libraryName(folder.libraryId)
      case 'createdAt':
      case 'updatedAt':
        return dateLabel(folder[column])
      case 'rating':
      case 'versionCount':
      case 'usedByCount':
        return '—'
      default:
        return null
    }
  }
  return (
    <ActionContextMenu actions={folderMenuActions(folder, actions)}>
      <ListRow
        name={folder.name}
        title={folderTooltipText(folder, folders)}
        selected={selected}
        onToggleSelect={onToggleSelect}
        onClick={onOpen}
        actions={<FolderButtons folder={folder} actions={actions} />}
        className={DRAG_MARKS}
        onPointerDown={(event) => takeHold(event, { type: 'folder', folder })}
        {...dropTarget(folder.id)}
      >
        {columns.map((column) => (
          <ListCell key={column}>{cellContent(column)}</ListCell>
        ))}
      </ListRow>
    </ActionContextMenu>
  )
}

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
