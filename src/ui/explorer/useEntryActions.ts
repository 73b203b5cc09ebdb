/*
 * Gathers what can be done with one explorer item and offers it as row buttons, as a context menu
 * and as the `preview` and `edit` handlers. All of them end in the same few functions: opening
 * goes to navigation, moving and copying to the bulk folder actions with a list of one, and
 * removal, history and users to the caller's callbacks. Feature settings and the kind of item
 * decide which actions appear.
 */
import { ArrowRight, Copy, History, Link, Pencil, Trash2 } from 'lucide-react'
import type { Block } from '../../shared/items.ts'
import { useNavigation } from '../foundation/useNavigation.tsx'
import { useFeature } from '../foundation/useSettings.tsx'
import type { MenuAction, RowAction } from '../library/contracts.ts'
import type { ArtifactEntry } from '../library/entries.ts'
import type { BulkFolderActions } from '../library/folders/useBulkFolderActions.ts'
import { favoriteRatingActions } from '../library/menuActions.ts'
import { usedByLabel } from '../library/usedBy.ts'
import { useMarkEntry } from '../library/useMarkEntry.ts'
import { useSingleClick } from './useSingleClick.ts'

/**
 * History and users take a `Block`, not an entry, so the hook unwraps the entry before calling
 * them.
 */
interface EntryActionsOptions {
  bulk: BulkFolderActions
  onRemove: (entry: ArtifactEntry) => void
  onShowHistory: (block: Block) => void
  onShowUsers: (block: Block) => void
}

/** What can be done with one item of the explorer. */
export function useEntryActions({
  bulk,
  onRemove,
  onShowHistory,
  onShowUsers,
}: EntryActionsOptions) {
  const { openBlockById } = useNavigation()
  const { toggleFavorite, setRating } = useMarkEntry()
  const hasRatings = useFeature('favoritesRatings')
  const hasVersions = useFeature('versionHistory')
  const { afterSingleClick, cancelClick } = useSingleClick()

  const isBlock = ({ kind }: ArtifactEntry) => kind === 'block'
  // Cancels first, so that a preview still waiting from a single click doesn't follow once the
  // item is opened for editing.
  function open(entry: ArtifactEntry, mode: 'preview' | 'edit') {
    cancelClick()
    if (isBlock(entry)) openBlockById(entry.id, mode)
  }
  const edit = (entry: ArtifactEntry) => open(entry, 'edit')
  const move = (entry: ArtifactEntry) => bulk.openFolderAction('move', [entry])
  const copy = (entry: ArtifactEntry) => bulk.openFolderAction('copy', [entry])

  // Turns a block callback into one that takes an entry and ignores other kinds. It compares
  // `entry.kind` itself because `isBlock` returns a plain boolean, which would not narrow
  // `entry.data` to a `Block`.
  const withBlock = (act: (block: Block) => void) => (entry: ArtifactEntry) => {
    if (entry.kind === 'block') act(entry.data)
  }
  const showHistory = withBlock(onShowHistory)
  const showUsers = withBlock(onShowUsers)

  // These receive the entry when chosen or checked, so one list serves every row. The context menu
  // below is built per entry instead, with the entry bound in.
  const rowActions: RowAction[] = [
    { label: 'Edit', icon: Pencil, onSelect: edit, isVisible: isBlock },
    {
      label: 'Version history',
      icon: History,
      onSelect: showHistory,
      isVisible: (entry) => hasVersions && isBlock(entry),
    },
    { label: 'Move', icon: ArrowRight, onSelect: move },
    { label: 'Duplicate', icon: Copy, onSelect: copy },
    {
      label: 'Used by',
      icon: Link,
      onSelect: showUsers,
      isVisible: (entry) => usersOf(entry) > 0,
      // The label carries the count: a block used by 3 prompts asks for `usedByLabel(3,
      // 'prompt')`.
      labelFor: (entry) => usedByLabel(usersOf(entry), 'prompt'),
    },
    { label: 'Delete', icon: Trash2, onSelect: onRemove },
  ]

  return {
    // Goes through `afterSingleClick`, unlike `edit`, which opens at once.
    preview: (entry: ArtifactEntry) => afterSingleClick(() => open(entry, 'preview')),
    edit,
    rowActions,
    contextMenuActions: (entry: ArtifactEntry): MenuAction[] => [
      ...(isBlock(entry) ? [{ label: 'Edit', icon: Pencil, onSelect: () => edit(entry) }] : []),
      { label: 'Copy', icon: Copy, onSelect: () => copy(entry) },
      { label: 'Move', icon: ArrowRight, onSelect: () => move(entry) },
      ...(hasVersions && isBlock(entry)
        ? [{ label: 'History', icon: History, onSelect: () => showHistory(entry) }]
        : []),
      ...(isBlock(entry)
        ? [{ label: 'Used by', icon: Link, onSelect: () => showUsers(entry) }]
        : []),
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
  }
}

/**
 * Zero for anything but a block, which also hides the 'Used by' row action there.
 */
function usersOf(entry: ArtifactEntry): number {
  return entry.kind === 'block' ? entry.usedByCount : 0
}
