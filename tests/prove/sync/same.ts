import assert from 'node:assert/strict'

type LibraryState = Record<string, unknown>

/** What one computer holds of each library that it has. */
export type PcState = { member: string; libraries: ReadonlyMap<string, LibraryState> }

/** Whether all computers hold the same of each library that they share. */
export function assertSame(pcs: readonly PcState[]) {
  for (const library of new Set(pcs.flatMap((pc) => [...pc.libraries.keys()]))) {
    const [first, ...others] = pcs.filter((pc) => pc.libraries.has(library))
    for (const other of others) {
      // A heart is for its person alone.
      const isSeen = ([key]: [string, unknown]) =>
        !key.startsWith('favorite') || first.member === other.member
      const [a, b] = [first, other].map(
        ({ libraries }) => new Map(Object.entries(libraries.get(library)!).filter(isSeen)),
      )
      assert.deepEqual(b, a, `${library} of ${pcs.indexOf(other)} and of ${pcs.indexOf(first)}`)
    }
  }
}
