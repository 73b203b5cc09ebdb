import { ArrowRight, Copy, FolderPlus, Pencil, Trash2 } from 'lucide-react'
import type { Folder } from '../../../shared/items.ts'
import type { MenuAction } from '../contracts.ts'
import type { FolderActions } from './useFolderActions.ts'

/** The right-click menu of a folder. */
export function folderMenuActions(folder: Folder, actions: FolderActions): MenuAction[] {
  return [
    {
      label: 'New folder',
      icon: FolderPlus,
      onSelect: () => actions.openCreateFolder(folder.id),
    },
    { label: 'Rename', icon: Pencil, onSelect: () => actions.openRenameFolder(folder) },
    { label: 'Move', icon: ArrowRight, onSelect: () => actions.openMoveFolder(folder) },
    { label: 'Copy', icon: Copy, onSelect: () => actions.openCopyFolder(folder) },
    {
      label: 'Delete',
      icon: Trash2,
      destructive: true,
      separatorBefore: true,
      onSelect: () => actions.openDeleteFolder(folder),
    },
  ]
}
