/*
 * Feeds damaged or oversized stored values to the Quick Launch normalizers and checks that
 * complete layouts within the limits come out.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  defaultQuickLaunchLayout,
  normalizeQuickLaunchLayout,
  normalizeQuickLaunchLayouts,
} from './quickLaunch.ts'

test('a stored layout keeps its known tiles and gets the missing ones', () => {
  const { columns, rows, tiles } = normalizeQuickLaunchLayout({
    columns: 7,
    rows: 0,
    tiles: [
      { id: 'chat', show: true, colour: 'red' },
      { id: 'chat', show: false },
      { id: 'clock', show: true },
      { id: 'skill', show: 1 },
    ],
  })
  assert.deepEqual([columns, rows], [4, 1])
  // The first chat entry wins over its repeat, the unknown clock goes, and 1 doesn't count as
  // true. Missing tiles follow with their default switches, block first.
  assert.deepEqual(tiles.slice(0, 3), [
    { id: 'chat', show: true },
    { id: 'skill', show: false },
    { id: 'block', show: true },
  ])
  assert.equal(tiles.length, 9)
})

for (const stored of [null, 3, [{ id: 'chat' }], { columns: '3', rows: 2.5, tiles: 'none' }]) {
  test(`nothing usable in ${JSON.stringify(stored)}: the default layout`, () => {
    assert.deepEqual(normalizeQuickLaunchLayout(stored), defaultQuickLaunchLayout())
  })
}

test('the layouts that are read can be saved again', () => {
  const stored = Object.fromEntries(Array.from({ length: 201 }, (_, n) => [`widget ${n}`, null]))
  // The empty key and the one of 101 characters are dropped before the cut, so they take none of
  // the 200 places.
  const layouts = normalizeQuickLaunchLayouts({ '': {}, ['x'.repeat(101)]: {}, ...stored })
  assert.equal(Object.keys(layouts).length, 200)
  assert.deepEqual(layouts['widget 0'], defaultQuickLaunchLayout())
  assert.deepEqual(normalizeQuickLaunchLayouts([]), {})
})
