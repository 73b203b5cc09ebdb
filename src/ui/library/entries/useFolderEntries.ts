import type { ListedBlock, ListedPrompt } from '../../../shared/items.ts'
import type { VersionCounts } from '../../foundation/api/listSync.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { type ArtifactEntry, toCountedEntries } from './entries.ts'
import { usedByCountsFor } from './usedBy.ts'

type Kind = ArtifactEntry['kind'] | 'all'

/**
 * What lies in a folder, or with null in any: blocks and prompts, or only those of one kind.
 * It stays the very same array while nothing changes, also for whoever comes back to it.
 */
export function useFolderEntries(folderId: string | null, kind: Kind = 'all'): ArtifactEntry[] {
  const { blocks, prompts, versionCounts } = useAppData()
  return entriesOf(blocks)(prompts)(versionCounts)(folderId, kind)
}

const entriesOf = cachedPer((blocks: readonly ListedBlock[]) =>
  cachedPer((prompts: readonly ListedPrompt[]) =>
    cachedPer((versionCounts: VersionCounts) => {
      const known = new Map<string, ArtifactEntry[]>()
      return (folderId: string | null, kind: Kind) => {
        const isHere = (item: { folderId: string | null }) =>
          folderId === null || item.folderId === folderId
        const place = `${kind} ${folderId}`
        const entries =
          known.get(place) ??
          toCountedEntries(
            kind === 'prompt' ? [] : blocks.filter(isHere),
            kind === 'block' ? [] : prompts.filter(isHere),
            versionCounts,
            usedByCountsFor(prompts),
          )
        known.set(place, entries)
        return entries
      }
    }),
  ),
)
