import { ArrowRight, Copy, Trash2 } from 'lucide-react'
import type { Folder } from '../../../shared/items.ts'
import type { BulkAction } from '../contracts.ts'
import type { ArtifactEntry } from '../entries/entries.ts'
import type { FolderAction } from './runFolderAction.ts'

/** What can be done with all that is selected in a list. */
export function bulkActions(
  entries: readonly ArtifactEntry[],
  folders: readonly Folder[],
  onFile: (action: FolderAction) => void,
  onRemove: () => void,
): BulkAction[] {
  const hint =
    entries.length === 0
      ? 'Bulk delete covers blocks and prompts only — folders must be deleted one at a time.'
      : 'Folders in the selection are skipped — delete them individually.'
  return [
    {
      label: 'Move',
      icon: ArrowRight,
      onSelect: () => onFile({ mode: 'move', entries, folders }),
    },
    { label: 'Copy', icon: Copy, onSelect: () => onFile({ mode: 'copy', entries, folders }) },
    {
      label: 'Delete',
      isDelete: true,
      icon: Trash2,
      onSelect: onRemove,
      disabled: entries.length === 0,
      ...(folders.length > 0 && { title: hint }),
    },
  ]
}
