import { useMemo, useState } from 'react'
import { type EntityType, PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { type AppFilters, NO_FILTERS } from '../../foundation/state/appFilters.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useAppFilters } from '../../foundation/state/useAppFilters.tsx'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import { readStoredText, writeStored } from '../../foundation/storedChoices.ts'
import { useTable } from '../../foundation/table/useTable.ts'
import { artifactColumns } from '../../library/browser/columns.ts'
import { narrowEntries } from '../../library/browser/narrowEntries.ts'
import { useBestFirst } from '../../library/browser/useBestFirst.ts'
import type { ArtifactEntry } from '../../library/entries/entries.ts'
import { useEntrySearch } from '../../library/entries/useEntrySearch.ts'
import { useFolderEntries } from '../../library/entries/useFolderEntries.ts'
import { promptSetCandidates } from './candidates.ts'
import { parseTypeSelection, storedTypeSelection, type TypeSelection } from './typeSelection.ts'

const SORT_KEYS = ['name', 'rating', 'createdAt', 'updatedAt'] as const
export type PaletteSortKey = (typeof SORT_KEYS)[number]

const TYPE_FILTER_KEY = 'canvas-palette-type-filter'

/**
 * The sidebar's choice that "Show all" has passed over, also for whoever comes back to the screen. The sidebar
 * keeps it, since its folder is where the new prompt goes; whatever is picked there next counts again.
 */
let lastPassedOver: AppFilters | null = null

/** What can be put on the canvas: blocks, or for a set the prompts of its library. */
export function usePalette(kind: EntityType, libraryId: string) {
  const { prompts, folders } = useAppData()
  const { filters } = useAppFilters()
  const [passedOver, passOver] = useState(lastPassedOver)
  // A team's prompt can only use the blocks of its library.
  const teamId = kind === 'block' && libraryId !== PERSONAL_LIBRARY_ID ? libraryId : null
  const sidebar = filters === passedOver ? { ...NO_FILTERS, activeLibraryId: teamId } : filters
  const { activeFolderId, activeLibraryId, activeTags, favoriteOnly, minRating } = sidebar
  const hasRatings = useFeature('favoritesRatings')
  const [types, setTypes] = useState(() => parseTypeSelection(readStoredText(TYPE_FILTER_KEY)))

  const here = useFolderEntries(activeFolderId, kind)
  const rows = useMemo(() => {
    const steps = new Set<object>(kind === 'prompt' ? promptSetCandidates(prompts, libraryId) : [])
    const isOffered = ({ type, data }: ArtifactEntry) =>
      kind === 'prompt' ? steps.has(data) : !types || types.has(type)
    const narrowing = {
      // The prompts are those of the set's library, whichever one the lists show.
      activeLibraryId: kind === 'block' ? activeLibraryId : null,
      ...{ activeTags, favoriteOnly, minRating, unresolvedOnly: false },
    }
    return narrowEntries(here.filter(isOffered), narrowing, { blocks: {}, prompts: {} })
  }, [here, kind, types, prompts, libraryId, activeLibraryId, activeTags, favoriteOnly, minRating])

  const [isSearching, setIsSearching] = useState(false)
  const table = useTable({
    storageKey: 'canvas-palette',
    rows,
    columns: artifactColumns(folders),
    sortKeys: SORT_KEYS.filter((key) => hasRatings || key !== 'rating'),
    defaults: { sortKey: 'name', sortDir: 'asc' },
    matches: useEntrySearch(rows, isSearching),
    resetDeps: [activeFolderId, activeLibraryId, activeTags, favoriteOnly, minRating, types],
  })
  if (isSearching !== (table.query !== '')) setIsSearching(!isSearching)
  useBestFirst(hasRatings, table.sortBy)

  return {
    ...table,
    /** What holds back cards that could be used. */
    sidebar: activeLibraryId === teamId ? { ...sidebar, activeLibraryId: null } : sidebar,
    showAll() {
      lastPassedOver = filters
      passOver(filters)
    },
    types,
    chooseTypes(next: TypeSelection) {
      setTypes(next)
      writeStored(TYPE_FILTER_KEY, storedTypeSelection(next))
    },
  }
}
