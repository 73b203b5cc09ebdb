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

/** What is thought of an item; the person's own heart and stars count at once. */
export function ItemMarks({ entry, children }: ItemMarksProps) {
  const { heart, stars } = useOwnMarks(entry)
  return (
    useFeature('favoritesRatings') && (
      <div className="flex flex-wrap items-center gap-2">
        {heart}
        <span className="h-4 w-px bg-line-2" />
        {stars}
        <TeamRatingSummary entityType={entry.kind} item={entry.data} />
        {children}
      </div>
    )
  )
}

/** Heart and stars beside the name, in the header of a screen that edits the item. */
export function HeaderMarks({ entry }: { entry: ArtifactEntry }) {
  const { heart, stars } = useOwnMarks(entry)
  return (
    useFeature('favoritesRatings') && (
      <div className="flex shrink-0 items-center gap-2.5">
        <span className="h-4 w-px bg-line-2" />
        {heart}
        {stars}
      </div>
    )
  )
}

function useOwnMarks(entry: ArtifactEntry) {
  const { toggleFavorite, setRating } = useMarkEntry()
  return {
    heart: (
      <FavoriteHeart size="md" favorite={entry.favorite} onToggle={() => toggleFavorite(entry)} />
    ),
    stars: (
      <StarRating size="md" value={entry.rating} onChange={(rating) => setRating(entry, rating)} />
    ),
  }
}
