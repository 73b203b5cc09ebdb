import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Box, freePlace } from './freePlace.ts'

const hint = { width: 200, height: 100 }
const room = { width: 1000, height: 800 }
const name = (left: number, top: number): Box => ({ left, top, width: 120, height: 20 })
const column = [264, 336, 372].map((top) => ({ ...name(300, top), width: 180 }))

for (const [what, about, others, expected] of [
  [
    'under its name, where the next one is far enough',
    name(300, 300),
    [name(300, 450)],
    [300, 326],
  ],
  ['over it, at the end of the window', name(300, 760), [], [300, 654]],
  ['beside the longest, in a table', name(300, 300), column, [486, 300]],
  ['below the title of an open item', name(300, 300), [...column, name(700, 60)], [486, 300]],
  ['moved in from the edge', name(850, 300), [], [792, 326]],
  ['nowhere, among tiles on all sides', name(300, 300), [...column, name(860, 300)], null],
] as const) {
  test(`a hint stands ${what}`, () => {
    const place = freePlace(hint, about, others, room)
    assert.deepEqual(place && [place.left, place.top], expected)
  })
}
