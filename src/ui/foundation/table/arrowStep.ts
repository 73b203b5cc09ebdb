interface Box {
  left: number
  top: number
}

/**
 * The box that an arrow key leads to, of boxes that stand line by line as tiles do: null when
 * there is none, or when the key is another one. Up and down keep to the same place in the line;
 * with Page Up and Page Down, as far as one `page` reaches.
 */
export function arrowStep<Item extends Box>(
  boxes: readonly Item[],
  from: Item,
  key: string,
  page: number,
): Item | null {
  const index = boxes.indexOf(from)
  const isInReach = ({ left, top }: Item) => left === from.left && Math.abs(top - from.top) <= page
  switch (key) {
    case 'ArrowLeft':
      return boxes[index - 1] ?? null
    case 'ArrowRight':
      return boxes[index + 1] ?? null
    case 'ArrowUp':
      return nearestInLine(boxes.slice(0, index).reverse(), from)
    case 'ArrowDown':
      return nearestInLine(boxes.slice(index + 1), from)
    case 'PageUp':
      return boxes.slice(0, index).find(isInReach) ?? null
    case 'PageDown':
      return boxes.slice(index + 1).findLast(isInReach) ?? null
    default:
      return null
  }
}

/** Of the first other line that follows. */
function nearestInLine<Item extends Box>(following: readonly Item[], from: Item): Item | null {
  const top = following.find((box) => box.top !== from.top)?.top
  const distance = ({ left }: Box) => Math.abs(left - from.left)
  return following
    .filter((box) => box.top === top)
    .reduce<Item | null>(
      (best, box) => (best && distance(best) <= distance(box) ? best : box),
      null,
    )
}
