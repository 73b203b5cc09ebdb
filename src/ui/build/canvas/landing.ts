/** A card in its list, in pixels from the list's top; where a drag has moved it to doesn't count. */
export interface Extent {
  top: number
  height: number
}

/** The place in the list of something new that is dropped at this height. */
export function insertIndexAt(cards: readonly Extent[], y: number): number {
  const next = cards.findIndex(({ top, height }) => y < top + height / 2)
  return next === -1 ? cards.length : next
}

/**
 * The place that a card of the list itself takes: that of the card that it is dropped on, else
 * between those around.
 */
export function moveIndexAt(cards: readonly Extent[], from: number, y: number): number {
  const under = cards.findIndex(({ top, height }) => y >= top && y < top + height)
  return under === -1 ? insertIndexAt(cards.toSpliced(from, 1), y) : under
}
