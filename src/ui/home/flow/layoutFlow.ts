import type { SankeyData, SankeyLink, SankeyNode } from './sankeyData.ts'

export const NODE_WIDTH = 8
export const SIDE_MARGIN = 12
const EDGE = 8
const GAP = 6
/** The share of a column's height that its bars keep, however many gaps lie between them. */
const BARS_SHARE = 0.6

export interface PlacedNode {
  node: SankeyNode
  x: number
  y: number
  height: number
}

export interface Band {
  link: SankeyLink
  from: { x: number; y: number }
  to: { x: number; y: number }
  width: number
}

/** Stacks the two columns. A bar is as high as its bands together, and all bands are equally wide. */
export function layoutFlow(
  { left, right, links }: SankeyData,
  { width, height }: { width: number; height: number },
): { nodes: PlacedNode[]; bands: Band[] } {
  const room = height - 2 * EDGE
  const gaps = Math.max(left.length, right.length) - 1
  const gap = Math.min(GAP, (room * (1 - BARS_SHARE)) / Math.max(gaps, 1))
  const bandWidth = (room - gap * gaps) / links.length

  function stack(nodes: readonly SankeyNode[], end: 'source' | 'target', x: number) {
    const linksOf = Map.groupBy(links, (link) => link[end])
    let y = EDGE + (gap * (gaps + 1 - nodes.length)) / 2
    return nodes.map((node) => {
      const height = linksOf.get(node)!.length * bandWidth
      const placed = { node, x, y, height }
      y += height + gap
      return placed
    })
  }
  const leftX = SIDE_MARGIN
  const rightX = width - SIDE_MARGIN - NODE_WIDTH
  const placedLeft = stack(left, 'source', leftX)
  const placedRight = stack(nearTheirLinks(right, left, links), 'target', rightX)

  // At each bar the bands leave in the order in which they arrive, so that they don't cross there.
  const places = new Map([...placedLeft, ...placedRight].map((placed) => [placed.node, placed.y]))
  const nextFree = new Map(places)
  function takeBand(node: SankeyNode): number {
    const y = nextFree.get(node)!
    nextFree.set(node, y + bandWidth)
    return y + bandWidth / 2
  }
  const endsAt = (end: 'source' | 'target', other: 'source' | 'target') => {
    const byOtherEnd = links.toSorted((a, b) => places.get(a[other])! - places.get(b[other])!)
    return new Map(byOtherEnd.map((link) => [link, takeBand(link[end])]))
  }
  const fromY = endsAt('source', 'target')
  const toY = endsAt('target', 'source')
  return {
    nodes: [...placedLeft, ...placedRight],
    bands: links.map((link) => ({
      link,
      from: { x: leftX + NODE_WIDTH, y: fromY.get(link)! },
      to: { x: rightX, y: toY.get(link)! },
      width: bandWidth,
    })),
  }
}

/** Each node at the height of what it is linked with, on average: then fewer bands cross. */
function nearTheirLinks(
  nodes: readonly SankeyNode[],
  others: readonly SankeyNode[],
  links: readonly SankeyLink[],
): SankeyNode[] {
  const places = new Map(others.map((node, index) => [node, index]))
  const heights = new Map<SankeyNode, number>()
  for (const [node, itsLinks] of Map.groupBy(links, ({ target }) => target)) {
    const sum = itsLinks.reduce((sum, { source }) => sum + places.get(source)!, 0)
    heights.set(node, sum / itsLinks.length)
  }
  return nodes.toSorted((a, b) => heights.get(a)! - heights.get(b)!)
}
