/*
 * Builds the Move, Copy and Delete actions for a mixed selection of items and folders. The
 * selection is first narrowed to what is shown; Move and Copy then take both kinds, while Delete
 * hands over the items alone.
 */
import { ArrowRight, Copy, Trash2 } from 'lucide-react'
import type { Folder } from '../../shared/items.ts'
import type { BulkAction } from '../library/contracts.ts'
import type { ArtifactEntry } from '../library/entries.ts'
import type { BulkFolderActions } from '../library/folders/useBulkFolderActions.ts'

/** What can be done with all that is selected of the items and folders shown. */
export function explorerBulkActions(
  bulk: BulkFolderActions,
  shownEntries: readonly ArtifactEntry[],
  shownFolders: readonly Folder[],
  onRemove: (entries: ArtifactEntry[]) => void,
): BulkAction[] {
  const entries = bulk.getSelectedEntries(shownEntries)
  const folders = bulk.getSelectedFolders(shownFolders)
  // Used when folders are selected. With 2 prompts and 1 folder, Delete stays enabled and says
  // that the folder is skipped; with 1 folder alone it is disabled and says why.
  const hint =
    entries.length === 0
      ? 'Bulk delete covers blocks and prompts only — folders must be deleted one at a time.'
      : 'Folders in the selection are skipped — delete them individually.'
  return [
    {
      label: 'Move',
      icon: ArrowRight,
      onSelect: () => bulk.openFolderAction('move', entries, folders),
    },
    {
      label: 'Copy',
      icon: Copy,
      onSelect: () => bulk.openFolderAction('copy', entries, folders),
    },
    {
      label: 'Delete',
      icon: Trash2,
      onSelect: () => onRemove(entries),
      disabled: entries.length === 0,
      ...(folders.length > 0 && { title: hint }),
    },
  ]
}
