import assert from 'node:assert/strict'
import { test } from 'node:test'
import { arrowStep } from './arrowStep.ts'

// Two lines of tiles, and under another heading a third one.
const TILES = ['abc', 'de', 'fg'].flatMap((line, top) =>
  [...line].map((name, left) => ({ name, left, top })),
)

for (const [from, key, expected] of [
  ['b', 'ArrowDown', 'e'],
  ['c', 'ArrowDown', 'e'],
  ['d', 'ArrowDown', 'f'],
  ['g', 'ArrowUp', 'e'],
  ['c', 'ArrowRight', 'd'],
  ['d', 'ArrowLeft', 'c'],
  ['a', 'ArrowUp', undefined],
  ['g', 'ArrowDown', undefined],
  ['g', 'ArrowRight', undefined],
  ['a', 'PageDown', 'd'],
  ['f', 'PageUp', 'd'],
  ['g', 'PageDown', undefined],
] as const) {
  test(`${key} from ${from} leads to ${expected ?? 'nothing'}`, () => {
    const start = TILES.find(({ name }) => name === from)!
    assert.equal(arrowStep(TILES, start, key, 1)?.name, expected)
  })
}
