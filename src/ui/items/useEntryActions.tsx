import { ArrowRight, Copy, History, Link, Pencil, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { Block } from '../../shared/items.ts'
import { canOpenItem } from '../foundation/state/screens.ts'
import { useFeature } from '../foundation/state/useSettings.tsx'
import type { MenuAction, RowAction } from '../library/contracts.ts'
import type { ArtifactEntry } from '../library/entries/entries.ts'
import { usedByLabel } from '../library/entries/usedBy.ts'
import { useMarkEntry } from '../library/entries/useMarkEntry.ts'
import { BulkMoveDialog } from '../library/folders/BulkMoveDialog.tsx'
import type { BulkFolderActions } from '../library/folders/useBulkFolderActions.ts'
import { favoriteRatingActions } from '../library/menuActions.ts'
import { BlockUsedByDialog } from '../library/removing/BlockUsedByDialog.tsx'
import { BlockVersionHistoryDialog } from './BlockVersionHistoryDialog.tsx'

interface EntryActionsOptions {
  bulk: BulkFolderActions
  onEdit: (entry: ArtifactEntry) => void
  onRemove: (entry: ArtifactEntry) => void
}

/** What can be done with one item of a list; the list places `dialogs` among its views. */
export function useEntryActions({ bulk, onEdit, onRemove }: EntryActionsOptions) {
  const { toggleFavorite, setRating } = useMarkEntry()
  const hasRatings = useFeature('favoritesRatings')
  const hasVersions = useFeature('versionHistory')
  const [blockInHistory, setBlockInHistory] = useState<Block | null>(null)
  const [blockInUse, setBlockInUse] = useState<Block | null>(null)

  const edit: RowAction = {
    label: 'Edit',
    icon: Pencil,
    onSelect: onEdit,
    isVisible: ({ kind }) => canOpenItem(kind),
  }
  const copy: RowAction = {
    label: 'Copy',
    icon: Copy,
    onSelect: (entry) => bulk.openFolderAction('copy', [entry]),
  }
  const move: RowAction = {
    label: 'Move',
    icon: ArrowRight,
    onSelect: (entry) => bulk.openFolderAction('move', [entry]),
  }
  const history: RowAction = {
    label: 'History',
    icon: History,
    onSelect: (entry) => entry.kind === 'block' && setBlockInHistory(entry.data),
    isVisible: ({ kind }) => hasVersions && kind === 'block',
  }
  const usedBy: RowAction = {
    label: 'Used by',
    icon: Link,
    onSelect: (entry) => entry.kind === 'block' && setBlockInUse(entry.data),
    isVisible: ({ kind }) => kind === 'block',
  }
  const usedByButton: RowAction = {
    ...usedBy,
    isVisible: (entry) => usersOf(entry) > 0,
    labelFor: (entry) => usedByLabel(usersOf(entry), 'prompt'),
  }

  return {
    contextMenuActions: (entry: ArtifactEntry): MenuAction[] => [
      ...[edit, copy, move, history, usedBy]
        .filter(({ isVisible }) => isVisible?.(entry) ?? true)
        .map(({ label, icon, onSelect }) => ({ label, icon, onSelect: () => onSelect(entry) })),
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
        onSelect: () => onRemove(entry),
      },
    ],
    /** For a list that has the room. */
    rowActions: [
      edit,
      { ...history, label: 'Version history' },
      move,
      { ...copy, label: 'Duplicate' },
      usedByButton,
      { label: 'Delete', icon: Trash2, onSelect: onRemove },
    ],
    /** Stands only on blocks that a prompt uses. */
    usedByButton,
    dialogs: (
      <>
        <BulkMoveDialog bulk={bulk} />
        <BlockVersionHistoryDialog block={blockInHistory} onClose={() => setBlockInHistory(null)} />
        <BlockUsedByDialog block={blockInUse} onClose={() => setBlockInUse(null)} />
      </>
    ),
  }
}

function usersOf(entry: ArtifactEntry): number {
  return entry.kind === 'block' ? entry.usedByCount : 0
}
