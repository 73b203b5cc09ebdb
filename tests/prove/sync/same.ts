import assert from 'node:assert/strict'

type LibraryState = Record<string, unknown>

/** What one computer holds of each library that it has. */
export type PcState = { member: string; libraries: ReadonlyMap<string, LibraryState> }

/** Whether all computers hold the same of each library that they share. */
export function assertSame(pcs: readonly PcState[]) {
  const torn: string[] = process.env.TORN ? tornItems(pcs) : []
  for (const library of new Set(pcs.flatMap((pc) => [...pc.libraries.keys()]))) {
    const [first, ...others] = pcs.filter((pc) => pc.libraries.has(library))
    for (const other of others) {
      const isSeen = ([key, value]: [string, unknown]) => {
        // A heart is for its person alone.
        if (key.startsWith('favorite') && first.member !== other.member) return false
        const text = key + JSON.stringify(value)
        return !torn.some((id) => text.includes(id))
      }
      const [a, b] = [first, other].map(
        ({ libraries }) => new Map(Object.entries(libraries.get(library)!).filter(isSeen)),
      )
      assert.deepEqual(b, a, `${library} of ${pcs.indexOf(other)} and of ${pcs.indexOf(first)}`)
    }
  }
}

/**
 * Items that somebody moved to another library while somebody else edited them in the first. They
 * are in both now, but on one computer an item can be in one only: the person is told.
 */
function tornItems(pcs: readonly PcState[]): string[] {
  const libraryOf = new Map<string, string>()
  const torn = new Set<string>()
  for (const [library, state] of pcs.flatMap((pc) => [...pc.libraries])) {
    for (const key of Object.keys(state)) {
      const [kind, id] = key.split(' ')
      if (kind !== 'block' && kind !== 'prompt') continue
      if (libraryOf.getOrInsert(id, library) !== library) torn.add(id)
    }
  }
  return [...torn]
}
