interface CompositeRating {
  average: number
  /** How many are rated. */
  count: number
}

/** What the blocks of a prompt are rated on average; null when none is. */
export function compositeRating(
  blocks: readonly { rating: number | null }[],
): CompositeRating | null {
  const ratings = blocks.flatMap(({ rating }) => rating ?? [])
  if (ratings.length === 0) return null
  const sum = ratings.reduce((total, rating) => total + rating, 0)
  return { average: sum / ratings.length, count: ratings.length }
}
