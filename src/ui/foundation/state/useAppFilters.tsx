/*
 * Keeps one set of filters for everything below the provider and hands it out with the functions
 * that change it. Each render first checks the held filters against the settings, libraries and
 * folders, and readers get the checked result rather than the raw state. Apart from clearing,
 * changes build on the latest held value, so several in one event add up.
 */
import { createContext, type ReactNode, useState } from 'react'
import {
  type AppFilters,
  clickTag,
  dropHiddenFilters,
  leaveGoneFolder,
  NO_FILTERS,
  withFolder,
  withoutTag,
} from './appFilters.ts'
import { useFolders } from './useAppData.tsx'
import { useLibraries } from './useLibraries.tsx'
import { useRequired } from './useRequired.ts'
import { useSettings } from './useSettings.tsx'

interface FiltersHolder extends AppFilters {
  /** All of them, to be set again later. */
  filters: AppFilters
  selectFolder(folderId: string | null): void
  selectLibrary(libraryId: string | null): void
  /** `compound`: Ctrl or Command was held. */
  handleTagClick(tag: string, compound: boolean): void
  handleRemoveTag(tag: string): void
  toggleFavoriteOnly(): void
  setMinRating(rating: number | null): void
  toggleUnresolvedOnly(): void
  clearAppFilters(): void
  /** Sets some filters at once and leaves the others. */
  changeFilters(change: Partial<AppFilters>): void
}

const FiltersContext = createContext<FiltersHolder | null>(null)

export function useAppFilters(): FiltersHolder {
  return useRequired(FiltersContext, 'useAppFilters', 'AppFiltersProvider')
}

export function AppFiltersProvider({ children }: { children: ReactNode }) {
  const folders = useFolders()
  const { libraries } = useLibraries()
  const { settings, loading } = useSettings()
  const [filters, setFilters] = useState<AppFilters>(NO_FILTERS)
  // The list of the previous check, so that a new one is noticed by identity.
  const [lastFolders, setLastFolders] = useState(folders)

  // Until the settings are there, nothing is dropped on their account.
  let kept = loading ? filters : dropHiddenFilters(filters, settings.features, libraries)
  if (folders !== lastFolders) {
    kept = leaveGoneFolder(kept, lastFolders, folders)
    setLastFolders(folders)
  }
  // Set while rendering, so React starts over before the children draw. The helpers must return
  // the same object when nothing changes, or this would never settle.
  if (kept !== filters) setFilters(kept)

  function changeFilters(change: Partial<AppFilters>) {
    // A shallow merge: `{ minRating: 4 }` leaves `favoriteOnly` as it was, but a given
    // `activeTags` replaces the whole set.
    setFilters((held) => ({ ...held, ...change }))
  }
  const changeTags = (change: (active: ReadonlySet<string>) => ReadonlySet<string>) =>
    setFilters((held) => ({ ...held, activeTags: change(held.activeTags) }))

  const holder: FiltersHolder = {
    ...kept,
    filters: kept,
    changeFilters,
    selectFolder: (folderId) => setFilters((held) => withFolder(held, folderId, folders)),
    selectLibrary: (activeLibraryId) => changeFilters({ activeLibraryId }),
    handleTagClick: (tag, compound) => changeTags((active) => clickTag(active, tag, compound)),
    handleRemoveTag: (tag) => changeTags((active) => withoutTag(active, tag)),
    toggleFavoriteOnly: () => setFilters((held) => ({ ...held, favoriteOnly: !held.favoriteOnly })),
    setMinRating: (minRating) => changeFilters({ minRating }),
    toggleUnresolvedOnly: () =>
      setFilters((held) => ({ ...held, unresolvedOnly: !held.unresolvedOnly })),
    clearAppFilters: () => setFilters(NO_FILTERS),
  }
  return <FiltersContext value={holder}>{children}</FiltersContext>
}
