/*
 * Wraps a d3 force simulation so that its caller decides when a step is done. The flat arrays of a
 * `LayoutStart` become bodies and springs, which d3 then changes in place with each `step`. The
 * caller steps until `isSettled`, reads `positions` whenever it wants a picture, and may `hold` a
 * node meanwhile, which warms the layout up again.
 */
import {
  forceCollide,
  forceLink,
  forceManyBody,
  forceSimulation,
  forceX,
  forceY,
  forceZ,
  type SimulationLinkDatum,
} from 'd3-force-3d'
import type { LayoutStart } from './layoutMessages.ts'

interface Body {
  x: number
  y: number
  z: number
  radius: number
  fx?: number | null
  fy?: number | null
  fz?: number | null
}

const STEPS_MAX = 300
const STEPS_MIN = 150
/** Up to so many nodes get all steps; more get fewer, so that no graph waits for a smaller one. */
const NODES_WITH_ALL_STEPS = 300
const CENTER_PULL = 0.05
const HELD_HEAT = 0.3

export type Simulation = ReturnType<typeof startSimulation>

/** Nodes push each other away, while their links hold them together. */
export function startSimulation({ dimensions, radii, links, positions, heat }: LayoutStart) {
  const bodies = Array.from(radii, (radius, index): Body => {
    // In 2D the slice has two numbers and z falls back to 0. NaN isn't replaced by these defaults:
    // it reaches d3, which gives such a node a first place itself.
    const [x = 0, y = 0, z = 0] = positions.subarray(index * dimensions, (index + 1) * dimensions)
    return { x, y, z, radius }
  })
  const springs = Array.from({ length: links.length / 2 }, (_, index) => ({
    source: bodies[links[2 * index]!]!,
    target: bodies[links[2 * index + 1]!]!,
  }))
  // d3 would otherwise start a timer of its own and tick besides `step`.
  const simulation = forceSimulation(bodies, dimensions)
    .stop()
    .alpha(heat)
    .force('x', forceX(0).strength(CENTER_PULL))
    .force('y', forceY(0).strength(CENTER_PULL))
  // 400 nodes get a share of 0.75 and so 225 steps; from 600 on it is the minimum of 150. Without
  // nodes the division gives Infinity, and the share is 1.
  const share = Math.min(1, NODES_WITH_ALL_STEPS / radii.length)
  const steps = Math.max(STEPS_MIN, STEPS_MAX * share)
  // Each tick takes the same part off the heat, so that it falls from 1 to `alphaMin` in about
  // `steps` ticks. A start with less heat gets there sooner.
  simulation.alphaDecay(1 - simulation.alphaMin() ** (1 / steps))

  const link = forceLink<Body, SimulationLinkDatum<Body>>(springs)
  const charge = forceManyBody()
  if (dimensions === 2) {
    link.distance(({ source, target }) => 24 + (source as Body).radius + (target as Body).radius)
    charge.strength(-70).distanceMax(500)
    simulation.force(
      'collide',
      forceCollide<Body>(({ radius }) => radius + 2),
    )
  } else {
    charge.distanceMax(300)
    simulation.force('z', forceZ(0).strength(CENTER_PULL))
  }
  simulation.force('link', link).force('charge', charge)

  return {
    step: () => void simulation.tick(),
    // While a node is held, the target is above 0 and the layout doesn't count as settled, however
    // cool it is.
    isSettled: () => simulation.alpha() < simulation.alphaMin() && simulation.alphaTarget() === 0,
    /** Takes a node somewhere, and the others follow; null lets it go, and they come to rest. */
    hold(node: number, at: readonly number[] | null) {
      // Null becomes an empty list and so three nulls, which free the body in d3. In 2D `fz` stays
      // null.
      const [fx = null, fy = null, fz = null] = at ?? []
      Object.assign(bodies[node]!, { fx, fy, fz })
      simulation.alphaTarget(at ? HELD_HEAT : 0)
    },
    // A new array each time: the worker transfers its buffer with the answer, after which that
    // array can't be used there.
    positions(): Float32Array {
      const places = new Float32Array(bodies.length * dimensions)
      for (const [index, { x, y, z }] of bodies.entries()) {
        places[index * dimensions] = x
        places[index * dimensions + 1] = y
        if (dimensions === 3) places[index * dimensions + 2] = z
      }
      return places
    },
  }
}
