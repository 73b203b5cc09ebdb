import { useState } from 'react'
import type { Folder } from '../../../shared/items.ts'
import { announce } from '../../foundation/announce.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { ApiError } from '../../foundation/api/request.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useTellReadOnly } from '../../foundation/state/useTellReadOnly.ts'
import type { ListSelection } from '../contracts.ts'
import { type ArtifactEntry, entryKey, entryRef } from '../entries/entries.ts'
import { blocksToSearch } from '../entries/entrySearch.ts'
import { folderSelectionKey, refusalMessage, toggleKey } from '../entries/selection.ts'
import { bulkActions } from './bulkActions.ts'
import { blocksToTakeAlong } from './folderRules.ts'
import type { GoingAlong } from './MoveItemDialog.tsx'
import {
  type FolderAction,
  folderActionLibraryIds,
  keyOf,
  partIn,
  runFolderAction,
} from './runFolderAction.ts'

const NOTHING: ReadonlySet<string> = new Set()

export type BulkFolderActions = ReturnType<typeof useBulkFolderActions>

/**
 * What is selected in a list, and the move or copy that is being asked about; show
 * `BulkMoveDialog` with it. A new `scopeKey` (another folder, say) empties the selection.
 */
export function useBulkFolderActions(scopeKey: string) {
  const lists = useAppData()
  const tellReadOnly = useTellReadOnly()
  const [selected, setSelected] = useState(NOTHING)
  const [folderAction, setFolderAction] = useState<FolderAction | null>(null)
  const [lastScope, setLastScope] = useState(scopeKey)
  if (scopeKey !== lastScope) {
    setLastScope(scopeKey)
    setSelected(NOTHING)
  }

  const isSelected = (entry: ArtifactEntry) => selected.has(entryKey(entry))
  const isFolderSelected = (folder: Folder) => selected.has(folderSelectionKey(folder))

  function ask(action: FolderAction) {
    const items = [...action.entries.map(({ data }) => data), ...action.folders]
    if (!tellReadOnly(items)) setFolderAction(action)
  }

  async function handleFolderAction(
    folderId: string | null,
    libraryId: string,
    along: GoingAlong = {},
  ) {
    if (!folderAction) return
    const presentLibraryIds = folderActionLibraryIds(folderAction)
    const leavesLibrary = !presentLibraryIds.includes(libraryId)
    const destination = leavesLibrary ? { folderId, libraryId, ...along } : { folderId }
    const chosen = presentLibraryIds.length > 1 ? partIn(libraryId, folderAction) : folderAction
    const { done, failed } = await runFolderAction(chosen, destination, lists)
    // What is done stays done, also when the lists can't be read again now.
    await Promise.all([
      lists.reloadBlocks(),
      lists.reloadPrompts(),
      lists.reloadFolders(),
      lists.reloadArchived(),
      ...(along.variableIds ? [lists.reloadVariables()] : []),
    ]).catch(() => {})

    if (failed.length === 0) {
      announce(chosen.mode === 'move' ? 'Moved' : 'Copied')
      return setSelected(NOTHING)
    }
    // The next try is only for the rest.
    setSelected((held) => held.difference(new Set(done.map(keyOf))))
    const { mode, entries, folders } = chosen
    const settled = new Set(done)
    const isLeft = (item: ArtifactEntry | Folder) => !settled.has(item)
    setFolderAction({ mode, entries: entries.filter(isLeft), folders: folders.filter(isLeft) })
    throw new ApiError(refusalMessage(failed, entries.length + folders.length))
  }

  return {
    isFolderSelected,
    toggleFolderSelected: (folder: Folder) =>
      setSelected((held) => toggleKey(held, folderSelectionKey(folder))),

    /**
     * The selection as the list view takes it; `shown` is the whole list, on every page. What
     * is filtered out stays selected, but nothing is done with it.
     */
    listSelection(
      shown: readonly ArtifactEntry[],
      onRemove: (entries: readonly ArtifactEntry[], onRemoved: () => void) => void,
      shownFolders: readonly Folder[] = [],
    ): ListSelection {
      const clear = () => setSelected(NOTHING)
      const entries = selected.size > 0 ? shown.filter(isSelected) : []
      const folders = selected.size > 0 ? shownFolders.filter(isFolderSelected) : []
      const totalCount = entries.length + folders.length
      const isAll = totalCount === shown.length + shownFolders.length
      return {
        isSelected,
        onToggle: (entry) => setSelected((held) => toggleKey(held, entryKey(entry))),
        onClear: clear,
        onSelectAll: () =>
          setSelected(new Set([...shownFolders.map(folderSelectionKey), ...shown.map(entryKey)])),
        allSelected: totalCount > 0 && isAll,
        someSelected: totalCount > 0 && !isAll,
        totalCount,
        bulkActions: bulkActions(entries, folders, ask, () => onRemove(entries, clear)),
      }
    },

    folderAction,
    openFolderAction: (mode: FolderAction['mode'], entries: readonly ArtifactEntry[]) =>
      ask({ mode, entries, folders: [] }),
    closeFolderAction: () => setFolderAction(null),
    leaveOut: (ids: readonly string[]) =>
      folderAction &&
      setFolderAction({
        ...folderAction,
        entries: folderAction.entries.filter(({ id }) => !ids.includes(id)),
      }),
    handleFolderAction,
    planMove: (libraryId: string) =>
      apiClient.items.planMove((folderAction?.entries ?? []).map(entryRef), libraryId),
    blocksThatMustMove: (libraryId: string) =>
      blocksToTakeAlong(
        folderAction?.entries ?? [],
        blocksToSearch(lists.blocks, lists.archivedBlocks),
        libraryId,
      ),
  }
}
