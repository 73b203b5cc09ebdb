import { changedPart } from './changedPart.ts'

interface Order<Row, Key> {
  /** What a row is compared by. */
  keyOf: (row: Row) => Key
  compare: (a: Key, b: Key) => number
  /** For what is equal by that. It is quick, so that a first sort by it leaves little to do. */
  compareQuickly: (a: Key, b: Key) => number
}

/**
 * A stable sort for a list that changes a little at a time: what lies between the first and the last
 * change is sorted anew, and put among the rest.
 */
export function createSort<Row, Key>({
  keyOf,
  compare,
  compareQuickly,
}: Order<Row, Key>): (rows: readonly Row[]) => Row[] {
  type Placed = { row: Row; key: Key; index: number }
  const compareAll = (a: Placed, b: Placed) =>
    compare(a.key, b.key) || compareQuickly(a.key, b.key) || a.index - b.index
  let last: readonly Row[] = []
  let sorted: Placed[] = []

  return (rows) => {
    const { start, end } = changedPart(last, rows)
    const growth = rows.length - last.length
    const kept = sorted.filter(({ index }) => index < start || index >= end - growth)
    if (growth !== 0) for (const each of kept) if (each.index >= start) each.index += growth
    const changed = rows
      .slice(start, end)
      .map((row, offset) => ({ row, key: keyOf(row), index: start + offset }))
      .sort((a, b) => compareQuickly(a.key, b.key))
      .sort(compareAll)
    sorted = merge(kept, changed, compareAll)
    last = rows
    return sorted.map(({ row }) => row)
  }
}

/** Joins two sorted lists, of which the second is mostly short. */
function merge<Item>(
  many: readonly Item[],
  few: readonly Item[],
  compare: (a: Item, b: Item) => number,
): Item[] {
  const merged: Item[] = []
  let next = 0
  for (const item of few) {
    let start = next
    let end = many.length
    while (start < end) {
      const middle = (start + end) >> 1
      if (compare(many[middle]!, item) < 0) start = middle + 1
      else end = middle
    }
    while (next < start) merged.push(many[next++]!)
    merged.push(item)
  }
  return merged.concat(many.slice(next))
}
