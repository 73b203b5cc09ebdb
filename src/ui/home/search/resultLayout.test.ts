import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  EDGE,
  HEADING_HEIGHT,
  HIT_HEIGHT,
  hitsToDraw,
  placeGroups,
  scrollToHit,
} from './resultLayout.ts'
import type { SearchGroup } from './searchGroups.ts'

const group = (length: number) => ({ hits: Array(length).fill({}) }) as SearchGroup
const groups = placeGroups([group(100), group(3), group(50)])
const SIGHT = 10 * HIT_HEIGHT

test('only the rows around what is in sight are drawn', () => {
  const drawn = (scrolled: number) =>
    groups.map((it) => {
      const { first, end } = hitsToDraw(it, scrolled)
      return end - first
    })
  const [first, ...others] = drawn(0)
  assert.ok(first! >= 12 && first! < 20)
  assert.deepEqual(others, [0, 0])
  // Scrolled to the small group, there are rows of all three.
  assert.ok(drawn(groups[1]!.top - SIGHT / 2).every((count) => count > 0))
})

test('an active hit is scrolled to by the shortest way', () => {
  const endOfFirst = groups[1]!.top - HEADING_HEIGHT
  assert.equal(scrollToHit(groups, 3, 0, SIGHT), 0)
  assert.equal(scrollToHit(groups, 99, 0, SIGHT), endOfFirst + EDGE - SIGHT)
  assert.equal(scrollToHit(groups, 100, 9999, SIGHT), endOfFirst - EDGE)
  assert.equal(scrollToHit([], 0, 7, SIGHT), 7)
})
