import { ArrowRight, Copy, History, Link, Pencil, Trash2 } from 'lucide-react'
import type { Block } from '../../shared/items.ts'
import { useFeature } from '../foundation/useSettings.tsx'
import type { BulkAction, MenuAction, RowAction } from '../library/contracts.ts'
import type { ArtifactEntry } from '../library/entries.ts'
import type { BulkFolderActions } from '../library/folders/useBulkFolderActions.ts'
import { favoriteRatingActions } from '../library/menuActions.ts'
import { usedByLabel } from '../library/usedBy.ts'
import { useMarkEntry } from '../library/useMarkEntry.ts'

interface BlockActionsOptions {
  bulk: BulkFolderActions
  onEdit: (id: string) => void
  onRemove: (entries: readonly ArtifactEntry[], onRemoved?: () => void) => void
  onShowHistory: (block: Block) => void
  onShowUsers: (block: Block) => void
}

/** What can be done with the blocks of the list. */
export function useBlockActions({
  bulk,
  onEdit,
  onRemove,
  onShowHistory,
  onShowUsers,
}: BlockActionsOptions) {
  const { toggleFavorite, setRating } = useMarkEntry()
  const hasVersions = useFeature('versionHistory')
  const hasRatings = useFeature('favoritesRatings')

  const withBlock = (act: (block: Block) => void) => (entry: ArtifactEntry) => {
    if (entry.kind === 'block') act(entry.data)
  }
  const showHistory = withBlock(onShowHistory)
  const showUsers = withBlock(onShowUsers)

  const rowActions: RowAction[] = [
    {
      label: 'Used by',
      icon: Link,
      onSelect: showUsers,
      isVisible: (entry) => usersOf(entry) > 0,
      labelFor: (entry) => usedByLabel(usersOf(entry), 'prompt'),
    },
  ]

  const contextMenuActions = (entry: ArtifactEntry): MenuAction[] => [
    { label: 'Edit', icon: Pencil, onSelect: () => onEdit(entry.id) },
    { label: 'Copy', icon: Copy, onSelect: () => bulk.openFolderAction('copy', [entry]) },
    { label: 'Move', icon: ArrowRight, onSelect: () => bulk.openFolderAction('move', [entry]) },
    ...(hasVersions
      ? [{ label: 'History', icon: History, onSelect: () => showHistory(entry) }]
      : []),
    { label: 'Used by', icon: Link, onSelect: () => showUsers(entry) },
    ...(hasRatings
      ? favoriteRatingActions(
          entry,
          () => toggleFavorite(entry),
          (rating) => setRating(entry, rating),
        )
      : []),
    {
      label: 'Delete',
      icon: Trash2,
      destructive: true,
      separatorBefore: true,
      onSelect: () => onRemove([entry]),
    },
  ]

  function bulkActions(shown: readonly ArtifactEntry[]): BulkAction[] {
    const selected = bulk.getSelectedEntries(shown)
    return [
      {
        label: 'Move',
        icon: ArrowRight,
        onSelect: () => bulk.openFolderAction('move', selected),
      },
      { label: 'Copy', icon: Copy, onSelect: () => bulk.openFolderAction('copy', selected) },
      {
        label: 'Delete',
        icon: Trash2,
        onSelect: () => onRemove(selected, bulk.clearSelection),
      },
    ]
  }
  return { rowActions, contextMenuActions, bulkActions }
}

function usersOf(entry: ArtifactEntry): number {
  return entry.kind === 'block' ? entry.usedByCount : 0
}
