import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import { createMap } from '../../foundation/longLists/createMap.ts'
import type { ArtifactEntry } from './entries.ts'

/** The entries with the names of their libraries. */
export const withLibraries = cachedPer((libraryName: (id: string) => string) => {
  const named = cachedPer((entry: ArtifactEntry) => ({
    ...entry,
    libraryName: libraryName(entry.data.libraryId),
  }))
  return cachedPer(createMap(named))
})
