import { changedPart } from './changedPart.ts'

/** Makes something of each item of a list that changes a little at a time: only what is new costs anything. */
export function createMap<Item, Result>(
  map: (item: Item) => Result,
): (items: readonly Item[]) => readonly Result[] {
  let last: readonly Item[] = []
  let results: readonly Result[] = []
  return (items) => {
    const { start, end } = changedPart(last, items)
    const growth = items.length - last.length
    const changed = items.slice(start, end).map((item) => map(item))
    results = results.slice(0, start).concat(changed, results.slice(end - growth))
    last = items
    return results
  }
}
