import type { Folder } from '../../../shared/items.ts'
import type { UnresolvedVariables } from '../../../shared/text/variableUsage.ts'
import type { AppFilters } from '../../foundation/state/appFilters.ts'
import type { ArtifactEntry } from '../entries/entries.ts'
import { matchesFavoriteAndRating } from '../entries/itemFilters.ts'
import {
  type ColumnFilters,
  type ColumnKey,
  distinctColumnValues,
  matchesColumnFilters,
} from './columns.ts'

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

/**
 * The values that a column's filter offers: those that the other columns' filters leave. Its
 * own filter doesn't count, or nobody could take back what it excludes.
 */
export function offeredColumnValues(
  entries: readonly ArtifactEntry[],
  key: ColumnKey,
  filters: ColumnFilters,
  folders: readonly Folder[],
): string[] {
  const others = new Map(filters)
  others.delete(key)
  const offered = entries.filter((entry) => matchesColumnFilters(entry, others, folders))
  return distinctColumnValues(offered, key, folders)
}
