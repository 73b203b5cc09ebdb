/*
 * Runs the layout to its end without a worker and checks where the nodes come to lie, once in two
 * and once in three dimensions. `startChain` builds the graph, `settle` steps it until it rests,
 * and the tests then compare distances between nodes in the flat list of positions.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startSimulation } from './simulation.ts'

const NODES = 12

/** A chain, and one node that is linked with nothing. */
function startChain(dimensions: 2 | 3, positions?: Float32Array) {
  // For the links, the index halved and rounded up gives 0, 1, 1, 2, 2, 3 and so on: the pairs
  // 0–1, 1–2, up to 9–10. Node 11 stays alone.
  return startSimulation({
    round: 1,
    dimensions,
    radii: new Float32Array(NODES).fill(5),
    links: Uint32Array.from({ length: 2 * (NODES - 2) }, (_, index) => Math.ceil(index / 2)),
    positions: positions ?? new Float32Array(NODES * dimensions).fill(Number.NaN),
    heat: positions ? 0.3 : 1,
    hiddenSteps: 0,
    stepsPerPicture: 1,
  })
}

type Simulation = ReturnType<typeof startChain>

function settle(simulation: Simulation): Float32Array {
  // The limit turns a layout that never cools into a failed test instead of an endless loop.
  for (let step = 0; !simulation.isSettled(); step++) {
    assert.ok(step < 1000, 'it never comes to rest')
    simulation.step()
  }
  return simulation.positions()
}

for (const dimensions of [2, 3] as const) {
  const distance = (a: Float32Array, from: number, b: Float32Array, to: number) =>
    Math.hypot(
      ...Array.from(
        { length: dimensions },
        (_, axis) => a[from * dimensions + axis]! - b[to * dimensions + axis]!,
      ),
    )

  test(`a layout in ${dimensions}D keeps linked nodes together and all of them apart`, () => {
    const places = settle(startChain(dimensions))
    assert.ok(distance(places, 0, places, 1) < distance(places, 0, places, 5))
    for (let a = 0; a < NODES; a++) {
      for (let b = 0; b < a; b++) assert.ok(distance(places, a, places, b) > 10, `${a} on ${b}`)
    }
    // Places that are handed in lower the heat to 0.3, so a layout that has settled should hardly
    // change.
    const again = settle(startChain(dimensions, places))
    // `every` goes over the single numbers, of which there are more than nodes; an index from
    // NODES on passes unchecked.
    assert.ok(places.every((_, node) => node >= NODES || distance(places, node, again, node) < 30))
  })

  test(`a held node in ${dimensions}D stays there, and the others follow it`, () => {
    const simulation = startChain(dimensions)
    const before = settle(simulation)
    const at = [500, 0, 0].slice(0, dimensions)
    simulation.hold(0, at)
    // The heat is still low here; it is the target above 0 that makes the layout unsettled again.
    assert.ok(!simulation.isSettled())
    for (let step = 0; step < 50; step++) simulation.step()
    const held = simulation.positions()
    // 500 and 0 fit a 32-bit float exactly, so no tolerance is needed.
    assert.deepEqual([...held.subarray(0, dimensions)], at)
    assert.ok(distance(held, 1, held, 0) < distance(before, 1, held, 0))
    simulation.hold(0, null)
    assert.ok(distance(settle(simulation), 0, held, 0) > 100)
  })
}
