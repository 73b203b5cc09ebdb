import { useLayoutEffect, useRef } from 'react'
import { useAppFilters } from '../../foundation/state/useAppFilters.tsx'

/** Whoever starts to filter by stars wants to see the best first. */
export function useBestFirst(
  hasRatings: boolean,
  sortBy: (key: 'rating', direction: 'desc') => void,
) {
  const { minRating } = useAppFilters()
  const lastMinRating = useRef(minRating)
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when that filter changes
  useLayoutEffect(() => {
    const isNew = lastMinRating.current === null && minRating !== null
    if (isNew && hasRatings) sortBy('rating', 'desc')
    lastMinRating.current = minRating
  }, [minRating])
}
