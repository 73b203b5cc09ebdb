/*
 * Applies the sidebar's filters for library, tags, favorites, rating and unresolved variables to a
 * list of entries. An entry has to pass each filter that is on, but among the active tags one
 * match is enough.
 */
import { readingKey } from '../../../shared/text/readingKey.ts'
import type { UnresolvedVariables } from '../../../shared/text/variableUsage.ts'
import type { AppFilters } from '../../foundation/state/appFilters.ts'
import type { ArtifactEntry } from '../entries/entries.ts'
import { matchesFavoriteAndRating } from '../entries/itemFilters.ts'

type Narrowing = Omit<AppFilters, 'activeFolderId'>

/** What the sidebar's filters leave: without one, the very same list. Which folder counts is for the screen to say. */
export function narrowEntries(
  entries: readonly ArtifactEntry[],
  { activeLibraryId, activeTags, favoriteOnly, minRating, unresolvedOnly }: Narrowing,
  unresolved: UnresolvedVariables,
): readonly ArtifactEntry[] {
  const hasMarks = favoriteOnly || minRating !== null
  // Handing back the same array lets callers that compare by identity see that nothing has
  // changed.
  if (activeLibraryId === null && activeTags.size === 0 && !hasMarks && !unresolvedOnly) {
    return entries
  }
  // Active tags and entry tags are both turned into reading keys, so they are compared by key and
  // not by exact spelling.
  const tagKeys = new Set([...activeTags].map(readingKey))
  const hasActiveTag = (tag: string) => tagKeys.has(readingKey(tag))
  return entries.filter((entry) => {
    if (activeLibraryId !== null && entry.data.libraryId !== activeLibraryId) return false
    if (tagKeys.size > 0 && !entry.tags.some(hasActiveTag)) return false
    if (!matchesFavoriteAndRating(entry, favoriteOnly, minRating)) return false
    return !unresolvedOnly || hasUnresolvedVariables(entry, unresolved)
  })
}

function hasUnresolvedVariables(
  { kind, id }: ArtifactEntry,
  unresolved: UnresolvedVariables,
): boolean {
  // Blocks and prompts are looked up by id in separate records. Only own keys count, so an id
  // can't match something inherited such as "constructor".
  return Object.hasOwn(kind === 'block' ? unresolved.blocks : unresolved.prompts, id)
}
