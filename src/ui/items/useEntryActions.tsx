import { ArrowRight, Copy, History, Link, Pencil, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { downloadMarkdown } from '../editors/markdownFile.ts'
import { tellRefusal } from '../foundation/refusal.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { useFeature } from '../foundation/state/useSettings.tsx'
import type { MenuAction, RowAction } from '../library/contracts.ts'
import type { ArtifactEntry } from '../library/entries/entries.ts'
import { canEditPrompt } from '../library/entries/promptKinds.ts'
import { usedByLabel, usedBySetCountsFor } from '../library/entries/usedBy.ts'
import { useMarkEntry } from '../library/entries/useMarkEntry.ts'
import { BulkMoveDialog } from '../library/folders/BulkMoveDialog.tsx'
import type { BulkFolderActions } from '../library/folders/useBulkFolderActions.ts'
import {
  favoriteRatingActions,
  kindChangeActions,
  markdownDownloadActions,
  skillMenuActions,
} from '../library/menuActions.ts'
import { BlockUsedByDialog, PromptUsedByDialog } from '../library/usedBy/UsedByDialog.tsx'
import { useSkillActions } from './skills/useSkillActions.tsx'
import { readFinished } from './text/finishedEntry.ts'
import { BlockVersionHistoryDialog } from './versions/BlockVersionHistoryDialog.tsx'
import { PromptVersionHistoryDialog } from './versions/PromptVersionHistoryDialog.tsx'
import { useOffersHistory } from './versions/useOffersHistory.ts'

interface EntryActionsOptions {
  bulk: BulkFolderActions
  onEdit: (entry: ArtifactEntry) => void
  onRemove: (entry: ArtifactEntry) => void
  /** Also tells which prompt sets run a prompt. */
  withSets?: boolean
}

/** What can be done with one item of a list; the list places `dialogs` among its views. */
export function useEntryActions({ bulk, onEdit, onRemove, withSets = false }: EntryActionsOptions) {
  const { blocks, prompts } = useAppData()
  const { readOnlyReason } = useLibraries()
  const { toggleFavorite, setRating, setKind } = useMarkEntry()
  const hasRatings = useFeature('favoritesRatings')
  const offersHistory = useOffersHistory()
  const hasMarkdownEditor = useFeature('markdownEditor')
  const skills = useSkillActions()
  const [inHistory, setInHistory] = useState<ArtifactEntry | null>(null)
  const [inUse, setInUse] = useState<ArtifactEntry | null>(null)

  const canWrite = ({ data }: ArtifactEntry) => readOnlyReason(data.libraryId) === ''
  const usersOf = (entry: ArtifactEntry) =>
    entry.kind === 'block'
      ? entry.usedByCount
      : withSets
        ? (usedBySetCountsFor(prompts).get(entry.id) ?? 0)
        : 0

  const edit: RowAction = {
    label: 'Edit',
    icon: Pencil,
    onSelect: onEdit,
    isVisible: (entry) => entry.kind === 'block' || canEditPrompt(entry.data, hasMarkdownEditor),
  }
  const copy: RowAction = {
    label: 'Copy',
    icon: Copy,
    onSelect: (entry) => bulk.openFolderAction('copy', [entry]),
    // A copy stays in the same library.
    isVisible: canWrite,
  }
  const move: RowAction = {
    label: 'Move',
    icon: ArrowRight,
    onSelect: (entry) => bulk.openFolderAction('move', [entry]),
    isVisible: canWrite,
  }
  const history: RowAction = {
    label: 'History',
    icon: History,
    onSelect: setInHistory,
    isVisible: ({ data }) => offersHistory(data),
  }
  const usedBy: RowAction = {
    label: 'Used by',
    icon: Link,
    onSelect: setInUse,
    isVisible: (entry) => entry.kind === 'block' || usersOf(entry) > 0,
  }
  const usedByButton: RowAction = {
    ...usedBy,
    isVisible: (entry) => usersOf(entry) > 0,
    labelFor: (entry) =>
      usedByLabel(usersOf(entry), entry.kind === 'block' ? 'prompt' : 'prompt set'),
  }

  function menuRows(actions: readonly RowAction[], entry: ArtifactEntry): MenuAction[] {
    return actions
      .filter(({ isVisible }) => isVisible?.(entry) ?? true)
      .map(({ label, icon, onSelect }) => ({ label, icon, onSelect: () => onSelect(entry) }))
  }
  function promptRows(entry: ArtifactEntry): MenuAction[] {
    if (entry.kind === 'block') return []
    const { id, data } = entry
    return [
      ...markdownDownloadActions(data, () => downloadNow(entry)),
      ...skillMenuActions(
        data,
        () => skills.download(id),
        () => skills.copy(id),
      ),
      ...kindChangeActions(data, (kind) => setKind(entry, kind)),
    ]
  }

  return {
    contextMenuActions: (entry: ArtifactEntry): MenuAction[] => [
      ...menuRows([edit, copy], entry),
      ...promptRows(entry),
      ...menuRows([move, history, usedBy], entry),
      ...(hasRatings
        ? favoriteRatingActions(
            entry,
            () => toggleFavorite(entry, 'Done'),
            (rating) => setRating(entry, rating, 'Done'),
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
    /** Stands only on what something uses. */
    usedByButton,
    dialogs: (
      <>
        <BulkMoveDialog bulk={bulk} />
        <BlockVersionHistoryDialog
          block={inHistory?.kind === 'block' ? asListed(inHistory.data, blocks) : null}
          onClose={() => setInHistory(null)}
        />
        <PromptVersionHistoryDialog
          prompt={inHistory?.kind === 'prompt' ? asListed(inHistory.data, prompts) : null}
          onClose={() => setInHistory(null)}
        />
        <BlockUsedByDialog
          item={inUse?.kind === 'block' ? inUse : null}
          onClose={() => setInUse(null)}
        />
        <PromptUsedByDialog
          item={inUse?.kind === 'prompt' ? inUse : null}
          onClose={() => setInUse(null)}
        />
        {skills.dialogs}
      </>
    ),
  }
}

/** A restored version may have another name, and mend a damaged item. */
function asListed<Item extends { id: string }>(item: Item, items: readonly Item[]): Item {
  return items.find(({ id }) => id === item.id) ?? item
}

async function downloadNow(entry: ArtifactEntry) {
  const finished = await readFinished(entry).catch(tellRefusal)
  if (finished) downloadMarkdown(finished.text, entry.name)
}
