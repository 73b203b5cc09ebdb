import type { ReactNode } from 'react'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import type { ArtifactEntry } from '../../library/entries/entries.ts'
import { useMarkEntry } from '../../library/entries/useMarkEntry.ts'
import { FavoriteHeart } from '../../library/FavoriteHeart.tsx'
import { StarRating } from '../../library/StarRating.tsx'
import { TeamRatingSummary } from '../TeamRatingSummary.tsx'

interface ItemMarksProps {
  entry: ArtifactEntry
  /** What else is known about its rating. */
  children?: ReactNode
}

/** What the person thinks of an item, and others do; each change counts at once. */
export function ItemMarks({ entry, children }: ItemMarksProps) {
  const { toggleFavorite, setRating } = useMarkEntry()
  if (!useFeature('favoritesRatings')) return null
  return (
    <div className="flex flex-wrap items-center gap-2">
      <FavoriteHeart size="md" favorite={entry.favorite} onToggle={() => toggleFavorite(entry)} />
      <span className="h-4 w-px bg-line-2" />
      <StarRating size="md" value={entry.rating} onChange={(rating) => setRating(entry, rating)} />
      <TeamRatingSummary entityType={entry.kind} item={entry.data} />
      {children}
    </div>
  )
}
