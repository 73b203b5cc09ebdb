interface Circle {
  x: number
  y: number
  r: number
}

export interface Labelled extends Circle {
  text: string
}

interface PlacedLabel {
  text: string
  /** The middle of the text. */
  x: number
  y: number
}

interface Box {
  left: number
  top: number
  right: number
  bottom: number
}

const LETTER_WIDTH = 5.9
const HEIGHT = 14
const GAP = 4
/** A letter under another letter is harder to read than one over a dot. */
const LABEL_WEIGHT = 3

/**
 * Each label stands below its node, else above, right or left of it, wherever it covers least; the
 * first ones choose first. One that could only lie on others is left out: nobody could read either.
 */
export function placeLabels(
  labelled: readonly Labelled[],
  circles: readonly Circle[],
): PlacedLabel[] {
  const obstacles = circles.map(boxOf)
  const taken: Box[] = []
  const placed: PlacedLabel[] = []
  for (const { text, x, y, r } of labelled) {
    const width = text.length * LETTER_WIDTH
    const aside = r + GAP + width / 2
    const beyond = r + GAP + HEIGHT / 2
    const around = {
      left: x - 2 * aside,
      right: x + 2 * aside,
      top: y - 2 * beyond,
      bottom: y + 2 * beyond,
    }
    const near = obstacles.filter((box) => coverage(box, around) > 0)
    let best: { box: Box; cost: number; onLabels: number; x: number; y: number } | null = null
    for (const [dx, dy] of [
      [0, beyond],
      [0, -beyond],
      [aside, 0],
      [-aside, 0],
    ] as const) {
      const middle = { x: x + dx, y: y + dy }
      const box = {
        left: middle.x - width / 2,
        right: middle.x + width / 2,
        top: middle.y - HEIGHT / 2,
        bottom: middle.y + HEIGHT / 2,
      }
      const onLabels = coveredBy(box, taken)
      const cost = LABEL_WEIGHT * onLabels + coveredBy(box, near)
      if (!best || cost < best.cost) best = { box, cost, onLabels, ...middle }
      if (cost === 0) break
    }
    if (!best || best.onLabels > (width * HEIGHT) / 3) continue
    taken.push(best.box)
    placed.push({ text, x: best.x, y: best.y })
  }
  return placed
}

function boxOf({ x, y, r }: Circle): Box {
  return { left: x - r, right: x + r, top: y - r, bottom: y + r }
}

function coveredBy(box: Box, others: readonly Box[]): number {
  let area = 0
  for (const other of others) area += coverage(box, other)
  return area
}

function coverage(a: Box, b: Box): number {
  const width = Math.min(a.right, b.right) - Math.max(a.left, b.left)
  const height = Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top)
  return width > 0 && height > 0 ? width * height : 0
}
