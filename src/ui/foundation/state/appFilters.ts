import { type Folder, type Library, PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { type FeatureSwitches, isFeatureOn } from '../../../shared/settings/features.ts'
import { readsTheSame } from '../../../shared/text/readingKey.ts'
import { hasTag } from '../../../shared/text/tags.ts'

/** What the sidebar limits the lists of every screen to. */
export interface AppFilters {
  activeFolderId: string | null
  activeLibraryId: string | null
  activeTags: ReadonlySet<string>
  favoriteOnly: boolean
  /** 1 to 5. */
  minRating: number | null
  /** Only items with variables that nothing defines. */
  unresolvedOnly: boolean
}

export const NO_FILTERS: Readonly<AppFilters> = {
  activeFolderId: null,
  activeLibraryId: null,
  activeTags: new Set(),
  favoriteOnly: false,
  minRating: null,
  unresolvedOnly: false,
}

/** A library, and a folder in it; null: none. */
export interface Place {
  libraryId: string
  folderId: string | null
}

/** Where something goes that is begun now. */
export function openPlace(
  { activeFolderId, activeLibraryId }: AppFilters,
  folders: readonly Folder[],
): Place {
  const folder = folders.find(({ id }) => id === activeFolderId)
  return folder
    ? { libraryId: folder.libraryId, folderId: folder.id }
    : { libraryId: activeLibraryId ?? PERSONAL_LIBRARY_ID, folderId: null }
}

/**
 * A folder of another library takes the library filter along, and one that has gone is no filter: nothing
 * would be left to see.
 */
export function withFolder(
  filters: AppFilters,
  folderId: string | null,
  folders: readonly Folder[],
): AppFilters {
  const folder = folders.find(({ id }) => id === folderId)
  const followed = filters.activeLibraryId && folder ? folder.libraryId : filters.activeLibraryId
  return { ...filters, activeFolderId: folder?.id ?? null, activeLibraryId: followed }
}

/**
 * Whoever looks into a folder that is deleted, here or on another computer, comes to the nearest one
 * above it that stays. The very same filters when theirs is still there.
 */
export function leaveGoneFolder(
  filters: AppFilters,
  lastFolders: readonly Folder[],
  folders: readonly Folder[],
): AppFilters {
  const parents = new Map(lastFolders.map(({ id, parentId }) => [id, parentId]))
  let folderId = filters.activeFolderId
  // One that was never listed may be newer than the list.
  if (folderId === null || !parents.has(folderId)) return filters
  const isGone = (folderId: string) => !folders.some(({ id }) => id === folderId)
  if (!isGone(folderId)) return filters
  while (folderId !== null && isGone(folderId)) {
    const above: string | null = parents.get(folderId) ?? null
    parents.delete(folderId) // each is passed once, so that a loop ends
    folderId = above
  }
  return { ...filters, activeFolderId: folderId }
}

/**
 * A tag that nothing carries any more is left as well, however it went. One that was never listed may be newer
 * than the list, or only archived items have it.
 */
export function leaveGoneTags(
  active: ReadonlySet<string>,
  formerTags: readonly string[],
  tags: readonly string[],
): ReadonlySet<string> {
  const gone = [...active].filter((tag) => hasTag(formerTags, tag) && !hasTag(tags, tag))
  return gone.length > 0 ? active.difference(new Set(gone)) : active
}

/** A click makes a tag the only one, or clears it; with Ctrl or Command it adds or removes it. */
export function clickTag(
  active: ReadonlySet<string>,
  tag: string,
  compound: boolean,
): ReadonlySet<string> {
  const others = withoutTag(active, tag)
  const isActive = others.size < active.size
  if (compound) return isActive ? others : new Set([...active, tag])
  return new Set(isActive && others.size === 0 ? [] : [tag])
}

export function withoutTag(active: ReadonlySet<string>, tag: string): ReadonlySet<string> {
  return new Set([...active].filter((other) => !readsTheSame(other, tag)))
}

/** Drops what the person can no longer see or clear; the very same filters when that is nothing. */
export function dropHiddenFilters(
  filters: AppFilters,
  features: FeatureSwitches,
  libraries: readonly Library[],
): AppFilters {
  const { activeLibraryId, activeTags, favoriteOnly, minRating, unresolvedOnly } = filters
  const dropped: Partial<AppFilters> = {}
  if (activeTags.size > 0 && !isFeatureOn(features, 'tags')) dropped.activeTags = new Set()
  if ((favoriteOnly || minRating) && !isFeatureOn(features, 'favoritesRatings')) {
    dropped.favoriteOnly = false
    dropped.minRating = null
  }
  if (unresolvedOnly && !isFeatureOn(features, 'variables')) dropped.unresolvedOnly = false
  // An empty list hasn't been read yet.
  const isLibraryGone =
    activeLibraryId && libraries.length > 0 && !libraries.some(({ id }) => id === activeLibraryId)
  if (isLibraryGone) dropped.activeLibraryId = null
  return Object.keys(dropped).length > 0 ? { ...filters, ...dropped } : filters
}
