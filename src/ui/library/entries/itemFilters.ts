/*
 * Decides whether an item passes the filters for favorites, rating, age and kind. Each function
 * judges a single item and keeps no state.
 */
import type { KindFilter } from '../../../shared/home/widgets.ts'
import type { ArtifactEntry } from './entries.ts'

const DAY_MS = 86_400_000

interface Marked {
  favorite: boolean
  rating: number | null
}

export function matchesFavoriteAndRating(
  item: Marked,
  favoriteOnly: boolean,
  minRating: number | null,
): boolean {
  if (favoriteOnly && !item.favorite) return false
  // Null as the minimum lets everything through, while an item without a rating fails any minimum.
  return minRating === null || (item.rating !== null && item.rating >= minRating)
}

export function isWithinRecentDays(
  item: { updatedAt: string },
  days: number,
  now: number = Date.now(),
): boolean {
  // A date that can't be parsed gives NaN, which compares as false: such an item is not recent.
  return Date.parse(item.updatedAt) >= now - days * DAY_MS
}

/** Prompt sets go with the dynamic prompts. */
export function matchesKindFilter(entry: ArtifactEntry, filter: KindFilter): boolean {
  if (entry.kind === 'block') return filter.block
  switch (entry.promptKind) {
    case 'dynamic':
    case 'set':
      return filter.dynamicPrompt
    case 'markdown':
      // A filter that says nothing about documents shows them.
      return filter.markdown ?? true
    case 'static':
      return filter.staticPrompt
  }
}
