/*
 * Runs a screen's entries through a chain of memoized steps: the app-wide filters, library names,
 * the sort, the search and last the column filters. Each step reads the array of the one before,
 * so a change repeats only the steps from there on. Beside the chain, an effect prepares the
 * search texts of the sorted entries while the browser is idle.
 */
import { useEffect, useMemo } from 'react'
import { workThroughWhenIdle } from '../../foundation/longLists/workThroughWhenIdle.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useAppFilters } from '../../foundation/state/useAppFilters.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import type { ArtifactEntry } from '../entries/entries.ts'
import { blocksToSearch, matchesQuery, prepareSearchText } from '../entries/entrySearch.ts'
import { type ColumnFilters, type ColumnKey, matchesColumnFilters } from './columns.ts'
import { narrowEntries } from './narrowEntries.ts'
import { type SortDirection, sortEntries } from './sortEntries.ts'

interface ListChoices {
  sortKey: ColumnKey
  sortDir: SortDirection
  /** The search text. */
  filter: string
  columnFilters: ColumnFilters
}

/**
 * What is left of a screen's entries, sorted. Each step keeps its result until its own inputs
 * change, and the sort comes before the search: so a key press costs one look at the texts.
 */
export function useListedEntries(
  entries: readonly ArtifactEntry[],
  { sortKey, sortDir, filter, columnFilters }: ListChoices,
) {
  const { blocks, archivedBlocks, folders, unresolved } = useAppData()
  const { activeLibraryId, activeTags, favoriteOnly, minRating, unresolvedOnly } = useAppFilters()
  const { libraryName } = useLibraries()
  const withTags = useFeature('tags')

  // The filters are listed one by one as dependencies, because the object built here is new on
  // each run and would never compare equal.
  const narrowed = useMemo(() => {
    const filters = { activeLibraryId, activeTags, favoriteOnly, minRating, unresolvedOnly }
    return narrowEntries(entries, filters, unresolved)
  }, [entries, activeLibraryId, activeTags, favoriteOnly, minRating, unresolvedOnly, unresolved])

  // The spread makes copies, so the caller's entries stay unchanged. Naming comes before the sort,
  // so every later step has the library's name at hand.
  const named = useMemo(
    () => narrowed.map((entry) => ({ ...entry, libraryName: libraryName(entry.data.libraryId) })),
    [narrowed, libraryName],
  )
  const sorted = useMemo(
    () => sortEntries(named, sortKey, sortDir, folders),
    [named, sortKey, sortDir, folders],
  )

  // The idle work and the search share this one object. Made anew on each render, it would restart
  // the first and repeat the second.
  const sources = useMemo(
    () => ({ folders, blocks: blocksToSearch(blocks, archivedBlocks), withTags }),
    [folders, blocks, archivedBlocks, withTags],
  )
  // The typed text is no dependency, so a key press doesn't restart this. What the call returns
  // becomes the effect's cleanup.
  useEffect(
    () => workThroughWhenIdle(sorted, (entry) => prepareSearchText(entry, sources)),
    [sorted, sources],
  )
  const searched = useMemo(
    () => sorted.filter((entry) => matchesQuery(entry, filter, sources)),
    [sorted, filter, sources],
  )

  // Filtering keeps the order, so nothing needs sorting again.
  const sortedEntries = useMemo(
    () => searched.filter((entry) => matchesColumnFilters(entry, columnFilters, folders)),
    [searched, columnFilters, folders],
  )
  return {
    /** Before the column filters. */
    searched,
    sortedEntries,
  }
}
