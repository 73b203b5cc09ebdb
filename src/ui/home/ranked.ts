import type { WidgetConfig } from '../../shared/home/widgets.ts'
import { cachedPer } from '../foundation/longLists/cachedPer.ts'
import { compareText } from '../foundation/textOrder.ts'

interface Named {
  name: string
}

/** The items with the most, or the fewest, of something; equal ones always read from A to Z. */
export function ranked<Item extends Named>(
  items: readonly Item[],
  countOf: (item: Item) => number,
  { sortDir, limit }: Pick<WidgetConfig, 'sortDir' | 'limit'>,
): { item: Item; count: number }[] {
  const sign = sortDir === 'desc' ? -1 : 1
  return placesByName(items)
    .map((place) => ({ item: items[place]!, count: countOf(items[place]!) }))
    .sort((a, b) => sign * (a.count - b.count))
    .slice(0, limit)
}

/** Comparing thousands of names takes longest: once for each list is enough. */
const placesByName = cachedPer((items: readonly Named[]): readonly number[] => {
  const names = items.map(({ name }, place) => ({ name: name.toLowerCase(), place }))
  // The first sort is quick, and leaves little to do for the language's order.
  names.sort((a, b) => (a.name < b.name ? -1 : a.name > b.name ? 1 : 0))
  names.sort((a, b) => compareText(a.name, b.name))
  return names.map(({ place }) => place)
})
