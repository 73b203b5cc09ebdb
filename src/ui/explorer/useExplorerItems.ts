/*
 * Works out what the explorer shows at its current place: the items, run through the shared list
 * state, and the folders that go before them. The place decides the mode and folder, the list
 * state supplies search and sorting, and the folders are then filtered and sorted by those same
 * values, so both halves follow one search field and one sort order.
 */
import { useMemo } from 'react'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useAppFilters } from '../foundation/state/useAppFilters.tsx'
import { useSettings } from '../foundation/state/useSettings.tsx'
import type { ColumnKey } from '../library/browser/columns.ts'
import { useArtifactListState } from '../library/browser/useArtifactListState.ts'
import { isWithinRecentDays } from '../library/entries/itemFilters.ts'
import { useFolderEntries } from '../library/entries/useFolderEntries.ts'
import { foldersInFolder } from './explorerPlace.ts'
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
  const { folders } = useAppData()
  const { activeLibraryId } = useAppFilters()
  const { recentDays } = useSettings().settings

  const here = useFolderEntries(folderId)
  // Browsing passes the entries on unchanged. Otherwise one `now` is taken for the whole pass, so
  // all entries are measured against the same moment; it is renewed when a dependency changes, not
  // as time goes by.
  const entries = useMemo(() => {
    if (mode === 'browse') return here
    const now = Date.now()
    return here.filter((entry) => isWithinRecentDays(entry, recentDays, now))
  }, [here, mode, recentDays])

  const list = useArtifactListState({
    storageKey: 'explorer',
    entries,
    sortKeys: SORT_KEYS,
    neverShown: ['type', 'category'],
    defaults: { view: 'tile', sortKey: 'updatedAt', sortDir: 'desc' },
    resetDeps: [mode],
  })

  const { query, sortKey, sortDir } = list
  // The place must allow folders and the person must want them; the stored wish alone doesn't
  // bring them into the recent list.
  const showsFolders = place.canShowFolders && place.wantsFolders
  const shownFolders = useMemo(() => {
    if (!showsFolders) return []
    const listing = { parentId: folderId, libraryId: activeLibraryId, query, sortKey, sortDir }
    return foldersInFolder(folders, listing)
  }, [showsFolders, folders, folderId, activeLibraryId, query, sortKey, sortDir])

  return { list, shownFolders }
}
