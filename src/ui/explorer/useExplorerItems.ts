import { useMemo } from 'react'
import { useAppData } from '../foundation/useAppData.tsx'
import { useAppFilters } from '../foundation/useAppFilters.tsx'
import { useSettings } from '../foundation/useSettings.tsx'
import type { ColumnKey } from '../library/browser/columns.ts'
import { useArtifactListState } from '../library/browser/useArtifactListState.ts'
import { toEntries } from '../library/entries.ts'
import { isWithinRecentDays } from '../library/itemFilters.ts'
import { usedByCountsFor } from '../library/usedBy.ts'
import { foldersInFolder, itemsInFolder } from './explorerPlace.ts'
import type { ExplorerPlace } from './useExplorerPlace.ts'

const SORT_KEYS: readonly ColumnKey[] = [
  'name',
  'kind',
  'typeCategory',
  'location',
  'library',
  'favorite',
  'rating',
  'createdAt',
  'updatedAt',
  'versionCount',
  'usedByCount',
]

/** The items that the explorer lists, and the folders before them. */
export function useExplorerItems(place: ExplorerPlace) {
  const { mode, folderId } = place
  const { blocks, prompts, folders, versionCounts } = useAppData()
  const { activeLibraryId } = useAppFilters()
  const { recentDays } = useSettings().settings

  const entries = useMemo(() => {
    const here = toEntries(itemsInFolder(blocks, folderId), itemsInFolder(prompts, folderId), {
      versionCounts,
      usedByCounts: usedByCountsFor(prompts),
    })
    const now = Date.now()
    return mode === 'recent'
      ? here.filter((entry) => isWithinRecentDays(entry, recentDays, now))
      : here
  }, [blocks, prompts, versionCounts, folderId, mode, recentDays])

  const list = useArtifactListState({
    storageKey: 'explorer',
    entries,
    sortKeys: SORT_KEYS,
    neverShown: ['type', 'category'],
    defaults: { view: 'tile', sortKey: 'updatedAt', sortDir: 'desc' },
    resetDeps: [mode],
  })

  const { filter: query, sortKey, sortDir } = list
  const showsFolders = place.canShowFolders && place.wantsFolders
  const shownFolders = useMemo(() => {
    if (!showsFolders) return []
    const listing = { parentId: folderId, libraryId: activeLibraryId, query, sortKey, sortDir }
    return foldersInFolder(folders, listing)
  }, [showsFolders, folders, folderId, activeLibraryId, query, sortKey, sortDir])

  return { list, shownFolders }
}
