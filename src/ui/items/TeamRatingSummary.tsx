/*
 * Shows the average team rating of an item with the number of ratings, or "not rated yet". An item
 * of the personal library gets nothing. The outer component picks the case and mounts the inner
 * one only where there is a rating, so the names of the raters aren't asked for otherwise.
 */
import { type EntityType, PERSONAL_LIBRARY_ID, type TeamRating } from '../../shared/items.ts'
import { listWords } from '../../shared/text/listWords.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { useAnswer } from '../foundation/useAnswer.ts'

interface TeamRatingSummaryProps {
  entityType: EntityType
  item: { id: string; libraryId: string; rating: number | null; teamRating: TeamRating | null }
}

/** What the members of a team library think of an item. */
export function TeamRatingSummary({ entityType, item }: TeamRatingSummaryProps) {
  const { id, libraryId, rating, teamRating } = item
  if (libraryId === PERSONAL_LIBRARY_ID) return null
  return (
    <span className="text-caption whitespace-nowrap text-text-3">
      Team:{' '}
      {teamRating ? (
        <RatedBy entityType={entityType} id={id} ownRating={rating} {...teamRating} />
      ) : (
        'not rated yet'
      )}
    </span>
  )
}

interface RatedByProps extends TeamRating {
  entityType: EntityType
  id: string
  ownRating: number | null
}

/** The average; who gave the ratings is its hover text. */
function RatedBy({ entityType, id, ownRating, average, count }: RatedByProps) {
  // The ratings are in the list so that a changed one fetches the names again.
  const { answer: raters } = useAnswer(
    () => apiClient.raters.get(entityType, id),
    [entityType, id, ownRating, average, count],
  )
  const names = raters ? [...raters.names, ...(raters.you ? ['you'] : [])] : []
  // 4.25 becomes 42.5, then 43, then "4.3"; a plain 4 reads "4.0".
  const rounded = (Math.round(average * 10) / 10).toFixed(1)
  return (
    <span title={names.length > 0 ? `Rated by ${listWords(names)}` : undefined}>
      {rounded} ({count})
    </span>
  )
}
