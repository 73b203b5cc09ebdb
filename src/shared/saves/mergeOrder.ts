/**
 * The order of a list that two have changed: what the writer added and moved is done to the list as
 * it is stored. No name stands in a list twice; `isKept`: whether it is in the outcome.
 */
export function mergeOrder(
  began: readonly string[],
  stored: readonly string[],
  wanted: readonly string[],
  isKept: (name: string) => boolean,
): string[] {
  const places = new Map(began.map((name, place) => [name, place]))
  const inPlace = longestRising(wanted, places)
  const isMoved = new Set(wanted.filter((name) => places.has(name) && !inPlace.has(name)))
  const order = stored.filter((name) => isKept(name) && !isMoved.has(name))
  const placed = new Set(order)
  let next: string | null = null
  for (const name of wanted.toReversed()) {
    if (!isKept(name)) continue
    if (!placed.has(name)) order.splice(next === null ? order.length : order.indexOf(next), 0, name)
    placed.add(name)
    next = name
  }
  return order
}

/** The most names that still follow each other as they did: all others were moved. */
function longestRising(names: readonly string[], places: ReadonlyMap<string, number>): Set<string> {
  type Run = { name: string; place: number; length: number; before: Run | null }
  const runs: Run[] = []
  for (const name of names) {
    const place = places.get(name)
    if (place === undefined) continue
    const before = longest(runs.filter((run) => run.place < place))
    runs.push({ name, place, length: (before?.length ?? 0) + 1, before })
  }
  const found = new Set<string>()
  for (let run = longest(runs); run; run = run.before) found.add(run.name)
  return found

  function longest(among: readonly Run[]): Run | null {
    return among.reduce<Run | null>(
      (best, run) => (best && best.length >= run.length ? best : run),
      null,
    )
  }
}
