import { prefersLessMotion } from '../../../foundation/drawing/lessMotion.ts'
import { degreeByKey, type GraphData } from '../graphNodes.ts'
import { isLargeGraph, type LayoutAnswer, type LayoutRequest } from './layoutMessages.ts'

/** A graph with a place for each of its nodes. Nodes are counted as in `data`. */
export interface Picture {
  data: GraphData
  indexOf: ReadonlyMap<string, number>
  degrees: Uint32Array
  radii: Float32Array
  /** Two nodes for each link. */
  links: Uint32Array
  /** One number for each dimension of each node. */
  positions: Float32Array
}

interface LayoutOptions {
  dimensions: 2 | 3
  radiusOf: (degree: number) => number
  /** How many steps of a new layout nobody sees. */
  hiddenSteps: (nodes: number) => number
  /** To draw one may take longer than a step. */
  stepsPerPicture: number
  onPicture: (picture: Picture) => void
}

const GENTLE_HEAT = 0.3
const RESTED_MAX = 4

/** Where the nodes of a layout were. It outlives the layout: whoever comes back finds them there. */
interface Memory {
  places: Map<string, Float32Array>
  /** The last pictures that came to rest: whoever ends a search sees the graph as it was. */
  rested: readonly Picture[]
}

const MEMORIES: Record<2 | 3, Memory> = {
  2: { places: new Map(), rested: [] },
  3: { places: new Map(), rested: [] },
}

/** Then the person watches the graph grow, unless they want little to move. */
export function stepsBeforeGrowth(nodes: number): number {
  if (prefersLessMotion()) return Number.POSITIVE_INFINITY
  return isLargeGraph(nodes) ? 10 : 80
}

/**
 * Finds a place for each node of a graph, in a worker. The last picture stays until the next one
 * is ready, and nodes that were there before start from where they were.
 */
export class GraphLayout {
  readonly #options: LayoutOptions
  readonly #worker = new Worker(new URL('./layout.worker.ts', import.meta.url), { type: 'module' })
  readonly #memory: Memory
  #round = 0
  /** What the worker is laying out. */
  #next: Picture | null = null
  #shown: Picture | null = null

  constructor(options: LayoutOptions) {
    this.#options = options
    this.#memory = MEMORIES[options.dimensions]
    this.#worker.addEventListener('message', ({ data }: MessageEvent<LayoutAnswer>) => {
      if (data.round !== this.#round) return
      this.#show(data.positions)
      if (!data.isSettled) return
      const { rested } = this.#memory
      this.#memory.rested = [this.#shown!, ...rested].slice(0, RESTED_MAX)
    })
  }

  setData(data: GraphData) {
    const next = this.#withoutPlaces(data)
    if (this.#next && isSameNetwork(this.#next, next)) {
      // Only names have changed, if anything.
      this.#next = { ...this.#next, data }
      if (this.#shown?.links === this.#next.links) this.#show(this.#shown.positions)
      return
    }
    this.#rememberPlaces()
    const heat = this.#findPlaces(next)
    this.#next = next
    this.#round++
    // All of them have a place, so nobody waits for the worker.
    if (heat < 1) this.#show(next.positions)
    if (data.nodes.length === 0) return
    const { radii, links, positions } = next
    const { dimensions, stepsPerPicture } = this.#options
    const hiddenSteps = heat < 1 ? 0 : this.#options.hiddenSteps(data.nodes.length)
    const network = { dimensions, radii, links, positions }
    this.#send({ round: this.#round, ...network, heat, hiddenSteps, stepsPerPicture })
  }

  /** Takes a node of the last picture there, and the others follow; null lets it go. */
  hold(key: string, at: readonly number[] | null) {
    const node = this.#next?.indexOf.get(key)
    if (node !== undefined) this.#send({ round: this.#round, node, at })
  }

  close() {
    this.#rememberPlaces()
    this.#worker.terminate()
  }

  #send(request: LayoutRequest) {
    this.#worker.postMessage(request)
  }

  #show(positions: Float32Array) {
    this.#shown = { ...this.#next!, positions }
    this.#options.onPicture(this.#shown)
  }

  /** Puts the nodes where they were last, and gives how far the layout has to go from there. */
  #findPlaces(next: Picture): number {
    const rested = this.#memory.rested.find((picture) => isSameNetwork(picture, next))
    if (rested) {
      next.positions.set(rested.positions)
      return 0
    }
    let heat = GENTLE_HEAT
    for (const [index, { key }] of next.data.nodes.entries()) {
      const place = this.#memory.places.get(key)
      if (place) next.positions.set(place, index * this.#options.dimensions)
      else heat = 1
    }
    return heat
  }

  #rememberPlaces() {
    if (!this.#shown) return
    const { dimensions } = this.#options
    const { data, positions } = this.#shown
    for (const [index, { key }] of data.nodes.entries()) {
      this.#memory.places.set(key, positions.slice(index * dimensions, (index + 1) * dimensions))
    }
  }

  #withoutPlaces(data: GraphData): Picture {
    const { dimensions, radiusOf } = this.#options
    const indexOf = new Map(data.nodes.map(({ key }, index) => [key, index]))
    const byKey = degreeByKey(data)
    const degrees = Uint32Array.from(data.nodes, ({ key }) => byKey.get(key) ?? 0)
    return {
      data,
      indexOf,
      degrees,
      radii: Float32Array.from(degrees, radiusOf),
      links: Uint32Array.from(
        data.links.flatMap(({ source, target }) => [indexOf.get(source)!, indexOf.get(target)!]),
      ),
      positions: new Float32Array(data.nodes.length * dimensions).fill(Number.NaN),
    }
  }
}

function isSameNetwork(a: Picture, b: Picture): boolean {
  return (
    a.data.nodes.length === b.data.nodes.length &&
    a.links.length === b.links.length &&
    a.data.nodes.every(({ key }, index) => key === b.data.nodes[index]?.key) &&
    a.links.every((node, index) => node === b.links[index])
  )
}
