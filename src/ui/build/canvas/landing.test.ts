import assert from 'node:assert/strict'
import { test } from 'node:test'
import { insertIndexAt, moveIndexAt } from './landing.ts'

// Three cards, the middle one higher, 10 pixels apart.
const cards = [
  { top: 0, height: 40 },
  { top: 50, height: 100 },
  { top: 160, height: 40 },
]

for (const [where, y, expected] of [
  ['above all', -5, 0],
  ['on the upper half of the second', 90, 1],
  ['on its lower half', 110, 2],
  ['below all', 500, 3],
] as const) {
  test(`a new card dropped ${where} becomes number ${expected + 1}`, () => {
    assert.equal(insertIndexAt(cards, y), expected)
  })
}

test('on an empty canvas, it becomes the first', () => assert.equal(insertIndexAt([], 50), 0))

for (const [what, from, y, expected] of [
  ['the first on the last', 0, 165, 2],
  ['the last on the first', 2, 35, 0],
  ['one on itself', 1, 60, 1],
  ['the first into the room below', 0, 500, 2],
  ['the last into the gap above the second', 2, 45, 1],
  ['the first into the gap below the second', 0, 155, 1],
] as const) {
  test(`dragging ${what} makes it number ${expected + 1}`, () => {
    assert.equal(moveIndexAt(cards, from, y), expected)
  })
}
