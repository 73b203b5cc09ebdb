import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import type { ArtifactEntry } from './entries.ts'

/** The entries with the names of their libraries. */
export const withLibraries = cachedPer((libraryName: (id: string) => string) => {
  // As long as an item and its counts are the same, so is its entry: then nothing draws it again.
  const lastEntries = new WeakMap<ArtifactEntry['data'], ArtifactEntry>()
  return cachedPer((entries: readonly ArtifactEntry[]) =>
    entries.map((entry) => {
      const last = lastEntries.get(entry.data)
      if (last && hasSameCounts(last, entry)) return last
      const named = { ...entry, libraryName: libraryName(entry.data.libraryId) }
      lastEntries.set(entry.data, named)
      return named
    }),
  )
})

function hasSameCounts(a: ArtifactEntry, b: ArtifactEntry): boolean {
  const usesOf = (entry: ArtifactEntry) => entry.kind === 'block' && entry.usedByCount
  return a.versionCount === b.versionCount && usesOf(a) === usesOf(b)
}
