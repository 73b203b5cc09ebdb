import { useMemo } from 'react'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useAppFilters } from '../foundation/state/useAppFilters.tsx'
import { usePaging } from '../foundation/table/usePaging.ts'
import { matchesFavoriteAndRating } from '../library/entries/itemFilters.ts'
import { archivedEntries, matchesArchiveSearch } from './archivedEntries.ts'

export type ArchivedList = ReturnType<typeof useArchivedList>

/** What the archive holds, and what of it search, filters and page leave. */
export function useArchivedList(filter: string) {
  const { archivedBlocks, archivedPrompts } = useAppData()
  const { favoriteOnly, minRating, activeLibraryId } = useAppFilters()
  const entries = useMemo(
    () =>
      archivedEntries(archivedBlocks, archivedPrompts).filter(
        ({ data }) => activeLibraryId === null || data.libraryId === activeLibraryId,
      ),
    [archivedBlocks, archivedPrompts, activeLibraryId],
  )
  const shownEntries = useMemo(
    () =>
      entries.filter(
        (entry) =>
          matchesFavoriteAndRating(entry, favoriteOnly, minRating) &&
          matchesArchiveSearch(entry, filter),
      ),
    [entries, favoriteOnly, minRating, filter],
  )
  const choices = [filter, favoriteOnly, minRating, activeLibraryId]
  const paging = usePaging('archive', shownEntries.length, choices)
  const { page, pageSize } = paging

  return {
    /** In every library. */
    isEmpty: archivedBlocks.length + archivedPrompts.length === 0,
    entries,
    shownEntries,
    pageEntries: shownEntries.slice((page - 1) * pageSize, page * pageSize),
    paging,
    /** A selection ends when one of these changes. */
    scopeKey: JSON.stringify([...choices, pageSize]),
  }
}
