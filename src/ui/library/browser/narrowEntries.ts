import type { UnresolvedVariables } from '../../../shared/text/variableUsage.ts'
import type { AppFilters } from '../../foundation/state/appFilters.ts'
import type { ArtifactEntry } from '../entries/entries.ts'
import { matchesFavoriteAndRating } from '../entries/itemFilters.ts'

type Narrowing = Omit<AppFilters, 'activeFolderId'>

/** What the sidebar's filters leave; which folder counts is for the screen to say. */
export function narrowEntries(
  entries: readonly ArtifactEntry[],
  { activeLibraryId, activeTags, favoriteOnly, minRating, unresolvedOnly }: Narrowing,
  unresolved: UnresolvedVariables,
): ArtifactEntry[] {
  return entries.filter((entry) => {
    if (activeLibraryId !== null && entry.data.libraryId !== activeLibraryId) return false
    if (activeTags.size > 0 && !entry.tags.some((tag) => activeTags.has(tag))) return false
    if (!matchesFavoriteAndRating(entry, favoriteOnly, minRating)) return false
    return !unresolvedOnly || hasUnresolvedVariables(entry, unresolved)
  })
}

function hasUnresolvedVariables(
  { kind, id }: ArtifactEntry,
  unresolved: UnresolvedVariables,
): boolean {
  return Object.hasOwn(kind === 'block' ? unresolved.blocks : unresolved.prompts, id)
}
