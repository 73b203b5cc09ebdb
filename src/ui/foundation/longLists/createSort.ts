interface Order<Row, Key> {
  /** What a row is compared by. */
  keyOf: (row: Row) => Key
  compare: (a: Key, b: Key) => number
  /** For what is equal by that. It is quick, so that a first sort by it leaves little to do. */
  compareQuickly: (a: Key, b: Key) => number
}

/**
 * A stable sort for a list that changes a little at a time. Only the part from the first to the last
 * change is sorted anew; the rest keeps its order, which takes one look at it.
 */
export function createSort<Row, Key>({
  keyOf,
  compare,
  compareQuickly,
}: Order<Row, Key>): (rows: readonly Row[]) => Row[] {
  let last: readonly Row[] = []
  let sorted: { row: Row; key: Key; index: number }[] = []

  return (rows) => {
    const { start, end } = changedPart(last, rows)
    const growth = rows.length - last.length
    const kept = sorted.filter(({ index }) => index < start || index >= end - growth)
    if (growth !== 0) for (const each of kept) if (each.index >= start) each.index += growth
    const changed = rows
      .slice(start, end)
      .map((row, offset) => ({ row, key: keyOf(row), index: start + offset }))
      .sort((a, b) => compareQuickly(a.key, b.key))
    sorted = [...kept, ...changed].sort(
      (a, b) => compare(a.key, b.key) || compareQuickly(a.key, b.key) || a.index - b.index,
    )
    last = rows
    return sorted.map(({ row }) => row)
  }
}

/** In the new list, from `start` up to, not including, `end`. */
function changedPart(last: readonly unknown[], next: readonly unknown[]) {
  const shorter = Math.min(last.length, next.length)
  let start = 0
  while (start < shorter && next[start] === last[start]) start += 1
  let same = 0
  while (same < shorter - start && next.at(-1 - same) === last.at(-1 - same)) same += 1
  return { start, end: next.length - same }
}
