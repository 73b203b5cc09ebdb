/** What goes between `GraphLayout` and its worker. A node is its place in the list. */
export type LayoutRequest = LayoutStart | LayoutHold

export interface LayoutStart {
  /** Answers of an older round are dropped. */
  round: number
  dimensions: 2 | 3
  radii: Float32Array
  /** Two nodes each. */
  links: Uint32Array
  /** One number for each dimension; NaN where a node has no place yet. */
  positions: Float32Array
  /** 1 for a new graph; less moves only a little, and 0 nothing. */
  heat: number
  /** Done before the first answer. */
  hiddenSteps: number
  stepsPerPicture: number
}

/** A node is dragged there; null lets it go. */
interface LayoutHold {
  round: number
  node: number
  at: readonly number[] | null
}

export interface LayoutAnswer {
  round: number
  positions: Float32Array
  isSettled: boolean
}

/** Its layout takes a while. */
export function isLargeGraph(nodes: number): boolean {
  return nodes > 600
}
