/*
 * Checks the arithmetic of the flat view and the choice of places for labels, with plain numbers
 * and no DOM. The expected values depend on the padding, zoom limits and label sizes of the tested
 * modules, so they change with those.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fitView, placeAt, zoomAround } from './flatView.ts'
import { placeLabels } from './placeLabels.ts'

// In 600 by 400 with 28 of padding, the wide graph gets (600 - 56) / 1088 = 0.5. The huge one
// would need about 0.003 and is held at 0.1.
for (const [what, bounds, expected] of [
  ['nothing', null, { k: 1, x: 300, y: 200 }],
  ['one small node isn’t blown up', box(0, 0, 5, 5), { k: 1.5, x: 296.25, y: 196.25 }],
  ['a wide graph', box(-544, 0, 544, 10), { k: 0.5, x: 300, y: 197.5 }],
  ['a huge one keeps the smallest zoom', box(0, 0, 1e5, 1e5), { k: 0.1, x: -4700, y: -4800 }],
] as const) {
  test(`the whole graph shows: ${what}`, () => {
    assert.deepEqual(fitView(bounds, 600, 400), expected)
  })
}

function box(minX: number, minY: number, maxX: number, maxY: number) {
  return { minX, minY, maxX, maxY }
}

test('zooming leaves what is under the pointer there, and ends at 10% and 400%', () => {
  const view = { k: 3.5, x: 40, y: -20 }
  const pointer = { x: 100, y: 100 }
  const closer = zoomAround(view, 1.25, pointer)
  // 3.5 * 1.25 would be 4.375, so the upper limit applies.
  assert.equal(closer.k, 4)
  const { x, y } = placeAt(view, pointer)
  assert.ok(Math.hypot(x - placeAt(closer, pointer).x, y - placeAt(closer, pointer).y) < 1e-9)
  assert.equal(zoomAround({ k: 0.11, x: 0, y: 0 }, 0.8, pointer).k, 0.1)
})

test('a label stands below its node, else where it covers least, or not at all', () => {
  const node = { text: 'label', x: 0, y: 0, r: 10 }
  // The middle of a label below lies at radius 10 + gap 4 + half the height 7 = 21, so this circle
  // sits right on it.
  const below = { x: 0, y: 21, r: 8 }
  const above = { x: 0, y: -21, r: 8 }
  const sideOf = (circles: readonly { x: number; y: number; r: number }[]) => {
    const [label] = placeLabels([node], circles)
    return [Math.sign(label!.x), Math.sign(label!.y)]
  }
  assert.deepEqual(sideOf([]), [0, 1])
  assert.deepEqual(sideOf([below]), [0, -1])
  assert.deepEqual(sideOf([below, above]), [1, 0])
  // Five in one place: there is room for four.
  assert.equal(placeLabels(Array(5).fill(node), []).length, 4)
})
