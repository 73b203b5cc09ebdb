import { useMemo } from 'react'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { type ArtifactEntry, toEntries } from './entries.ts'
import { usedByCountsFor } from './usedBy.ts'

/**
 * What lies in a folder, or with null in any: blocks and prompts, or only those of one kind.
 * It stays the very same array while nothing changes.
 */
export function useFolderEntries(
  folderId: string | null,
  kind: ArtifactEntry['kind'] | 'all' = 'all',
): ArtifactEntry[] {
  const { blocks, prompts, versionCounts } = useAppData()
  return useMemo(() => {
    const isHere = (item: { folderId: string | null }) =>
      folderId === null || item.folderId === folderId
    return toEntries(
      kind === 'prompt' ? [] : blocks.filter(isHere),
      kind === 'block' ? [] : prompts.filter(isHere),
      { versionCounts, usedByCounts: usedByCountsFor(prompts) },
    )
  }, [blocks, prompts, versionCounts, folderId, kind])
}
