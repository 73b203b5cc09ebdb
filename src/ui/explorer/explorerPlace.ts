import type { Folder } from '../../shared/items.ts'
import type { AppFilters } from '../foundation/state/appFilters.ts'
import type { ColumnKey } from '../library/browser/columns.ts'
import { type SortDirection, sortFolders } from '../library/browser/sortEntries.ts'
import { folderMatchesQuery } from '../library/entries/entrySearch.ts'

/** `recent`: what changed lately, from all folders. `browse`: folder by folder. */
export type ExplorerMode = 'recent' | 'browse'

/** Whoever comes with a folder, tags or variables in mind looks for them in everything. */
export function firstMode({
  activeFolderId,
  activeTags,
  unresolvedOnly,
}: Pick<AppFilters, 'activeFolderId' | 'activeTags' | 'unresolvedOnly'>): ExplorerMode {
  return activeFolderId !== null || activeTags.size > 0 || unresolvedOnly ? 'browse' : 'recent'
}

interface FolderListing {
  parentId: string | null
  libraryId: string | null
  query: string
  sortKey: ColumnKey
  sortDir: SortDirection
}

/** The folders that lead the list of a folder's items. */
export function foldersInFolder(
  folders: readonly Folder[],
  { parentId, libraryId, query, sortKey, sortDir }: FolderListing,
): Folder[] {
  const shown = folders.filter(
    (folder) =>
      folder.parentId === parentId &&
      (libraryId === null || folder.libraryId === libraryId) &&
      folderMatchesQuery(folder, query, folders),
  )
  return sortFolders(shown, sortKey, sortDir)
}
