import { useMemo, useState } from 'react'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useAppFilters } from '../../foundation/state/useAppFilters.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useTable } from '../../foundation/table/useTable.ts'
import type { SortDefaults } from '../../foundation/table/useTableSort.ts'
import { useStoredChoice } from '../../foundation/useStoredChoice.ts'
import { type ArtifactEntry, toEntries } from '../entries/entries.ts'
import { useEntrySearch } from '../entries/useEntrySearch.ts'
import type { FirstLists } from '../entries/useFirstItems.ts'
import { withLibraries } from '../entries/withLibraries.ts'
import {
  ARTIFACT_COLUMNS,
  artifactColumns,
  type ColumnKey,
  HIDEABLE_ARTIFACT_COLUMNS,
} from './columns.ts'
import { narrowEntries } from './narrowEntries.ts'
import { useBestFirst } from './useBestFirst.ts'
import { useHiddenColumns } from './useHiddenColumns.ts'

const LIST_VIEWS = ['tile', 'list'] as const
type ListView = (typeof LIST_VIEWS)[number]

interface ArtifactListOptions {
  /** The name under which its choices are stored: "blocks", "prompts" or "explorer". */
  storageKey: string
  /**
   * What the screen lists before sidebar and toolbar narrow it; the folder filter is the
   * screen's own. It must stay the very same array while nothing changes.
   */
  entries: readonly ArtifactEntry[]
  /** Shown in their place while the library is still being read. */
  first?: FirstLists | null
  sortKeys: readonly ColumnKey[]
  /** The columns that make no sense on this screen. */
  neverShown: readonly ColumnKey[]
  defaults: SortDefaults<ColumnKey> & { view: ListView }
  /** Other choices of the screen that lead back to page 1 when they change. */
  resetDeps?: readonly unknown[]
}

export type ArtifactListState = ReturnType<typeof useArtifactListState>

/** What a list of blocks and prompts shows, and how, as a table or as tiles. */
export function useArtifactListState({
  storageKey,
  entries,
  first,
  neverShown,
  defaults,
  resetDeps = [],
  ...options
}: ArtifactListOptions) {
  const { folders } = useAppData()
  const appFilters = useAppFilters()
  const { activeFolderId, activeLibraryId, activeTags, favoriteOnly, minRating, unresolvedOnly } =
    appFilters
  const { hiddenColumns, forcedHiddenColumns, toggleColumn } = useHiddenColumns()
  const isOffered = (key: ColumnKey) => !forcedHiddenColumns.has(key) && !neverShown.includes(key)
  const [view, updateView] = useStoredChoice(`${storageKey}-view-mode`, LIST_VIEWS, defaults.view)

  const firstEntries = useMemo(() => first && toEntries(first.blocks, first.prompts), [first])
  const rows = useNarrowedEntries(firstEntries ?? entries)
  const [isSearching, setIsSearching] = useState(false)
  const matches = useEntrySearch(rows, isSearching)
  const table = useTable({
    storageKey,
    rows,
    columns: artifactColumns(folders),
    sortKeys: options.sortKeys.filter(isOffered),
    defaults,
    matches: first ? showsAll : matches,
    resetDeps: [
      activeFolderId,
      activeLibraryId,
      activeTags,
      favoriteOnly,
      minRating,
      unresolvedOnly,
      ...resetDeps,
    ],
  })
  if (isSearching !== (table.query !== '')) setIsSearching(!isSearching)

  useBestFirst(!hiddenColumns.has('rating'), table.sortBy)

  const isNarrowed =
    table.hasColumnFilters ||
    activeLibraryId !== null ||
    activeTags.size > 0 ||
    favoriteOnly ||
    minRating !== null ||
    unresolvedOnly
  return {
    ...table,
    /**
     * How long the list will be of which only the beginning is known so far. It can be seen, and what
     * to search for can be typed; all that needs the rest waits for it.
     */
    awaitedCount: first?.total,
    view,
    updateView,
    /** Whether a filter other than search and folder is on, here or in the sidebar. */
    isNarrowed,
    hasActiveFilters: isNarrowed || table.query.trim() !== '' || activeFolderId !== null,
    clearFilters() {
      table.setQuery('')
      table.clearColumnFilters()
      appFilters.clearAppFilters()
    },
    shownColumns: ARTIFACT_COLUMNS.filter((key) => isOffered(key) && !hiddenColumns.has(key)),
    hideableColumns: HIDEABLE_ARTIFACT_COLUMNS.filter(isOffered),
    toggleColumn,
  }
}

const showsAll = () => true

/** What the sidebar's filters leave; with the names of their libraries where there are several. */
function useNarrowedEntries(entries: readonly ArtifactEntry[]): readonly ArtifactEntry[] {
  const { unresolved } = useAppData()
  const { activeLibraryId, activeTags, favoriteOnly, minRating, unresolvedOnly } = useAppFilters()
  const { libraryName, hasTeamLibraries } = useLibraries()
  const narrowed = useMemo(() => {
    const filters = { activeLibraryId, activeTags, favoriteOnly, minRating, unresolvedOnly }
    return narrowEntries(entries, filters, unresolved)
  }, [entries, activeLibraryId, activeTags, favoriteOnly, minRating, unresolvedOnly, unresolved])

  return hasTeamLibraries ? withLibraries(libraryName)(narrowed) : narrowed
}
