import type { KeyboardEvent } from 'react'

const DIRECTIONS: Readonly<Record<string, readonly [number, number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}

/** The nearest node in the direction of an arrow key; null when there is none. */
export function nodeTowards(positions: Float32Array, from: number, key: string): number | null {
  const direction = DIRECTIONS[key]
  if (!direction) return null
  let best: number | null = null
  let shortest = Number.POSITIVE_INFINITY
  for (let node = 0; node < positions.length / 2; node++) {
    const dx = positions[2 * node]! - positions[2 * from]!
    const dy = positions[2 * node + 1]! - positions[2 * from + 1]!
    const ahead = dx * direction[0] + dy * direction[1]
    const aside = Math.abs(dx * direction[1]) + Math.abs(dy * direction[0])
    // Within a right angle around the direction, so that the four keys reach everything.
    if (ahead <= 0 || aside > ahead) continue
    const distance = ahead + aside
    if (distance < shortest) {
      best = node
      shortest = distance
    }
  }
  return best
}

/** What a key does on a node, in both views. */
export function answerNodeKey(
  event: KeyboardEvent,
  does: { open: () => void; focus: () => void; move: (key: string) => void },
) {
  if (event.ctrlKey || event.metaKey || event.altKey) return
  if (event.key === 'Enter') does.open()
  else if (event.key === ' ') does.focus()
  else if (event.key in DIRECTIONS) does.move(event.key)
  else return
  event.preventDefault()
}
