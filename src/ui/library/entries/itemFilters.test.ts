/*
 * Checks the edges of the filters: items without a rating, and the very first moment that still
 * counts as recent.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isWithinRecentDays, matchesFavoriteAndRating } from './itemFilters.ts'

test('a minimum rating leaves out what isn’t rated', () => {
  const matches = (rating: number | null, minRating: number | null) =>
    matchesFavoriteAndRating({ favorite: false, rating }, false, minRating)
  assert.deepEqual(
    [matches(3, 3), matches(2, 3), matches(null, 1), matches(null, null)],
    [true, false, false, true],
  )
})

// Thirty days before noon on 31 March is noon on 1 March, and one millisecond earlier is out.
test('the edge of the recent days still counts', () => {
  const now = Date.parse('2026-03-31T12:00:00.000Z')
  const isRecent = (updatedAt: string) => isWithinRecentDays({ updatedAt }, 30, now)
  assert.ok(isRecent('2026-03-01T12:00:00.000Z'))
  assert.ok(!isRecent('2026-03-01T11:59:59.999Z'))
})
