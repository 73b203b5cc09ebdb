import type { Folder } from '../../shared/items.ts'
import type { AppFilters } from '../foundation/state/appFilters.ts'
import { type SortDirection, sortRows } from '../foundation/table/columns.ts'
import type { ColumnKey } from '../library/browser/columns.ts'
import { folderMatchesQuery } from '../library/entries/entrySearch.ts'

/** `recent`: what changed lately, from all folders. `browse`: folder by folder. */
export type ExplorerMode = 'recent' | 'browse'

/** Whoever comes with a folder, a tag, a heart or the like in mind looks for it in everything. */
export function firstMode({
  activeFolderId,
  activeTags,
  favoriteOnly,
  minRating,
  unresolvedOnly,
}: Omit<AppFilters, 'activeLibraryId'>): ExplorerMode {
  const isPlace = activeFolderId !== null || activeTags.size > 0
  return isPlace || favoriteOnly || minRating !== null || unresolvedOnly ? 'browse' : 'recent'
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

/** By name, unless a date is asked for. */
function sortFolders(folders: readonly Folder[], key: ColumnKey, direction: SortDirection) {
  const isOrdered = key === 'createdAt' || key === 'updatedAt'
  const sortOf = (folder: Folder) => (isOrdered ? folder[key] : folder.name.toLowerCase())
  return sortRows(folders, { sortOf, isOrdered }, direction)
}
