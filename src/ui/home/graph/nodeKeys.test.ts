/*
 * Checks `nodeTowards` from a node in the origin, with y growing downwards as on a screen.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { nodeTowards } from './nodeKeys.ts'

test('an arrow key leads to the nearest node on that side', () => {
  // Five nodes, two numbers each. To the right, node 1 at 50 + 10 = 60 beats node 4 at 200; node 2
  // lies more below than beside and is reached with the down key.
  const positions = Float32Array.of(0, 0, 50, 10, 20, 30, -9, 0, 200, 0)
  const lead = (key: string) => nodeTowards(positions, 0, key)
  assert.deepEqual(['ArrowRight', 'ArrowDown', 'ArrowLeft', 'ArrowUp', 'a'].map(lead), [
    1,
    2,
    3,
    null,
    null,
  ])
})
