import { useCallback, useEffect, useMemo } from 'react'
import { workThroughWhenIdle } from '../../foundation/longLists/workThroughWhenIdle.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import type { ArtifactEntry } from './entries.ts'
import { blocksToSearch, matchesQuery, prepareSearchText } from './entrySearch.ts'

/** Looks through the texts of the entries, which it puts together beforehand. */
export function useEntrySearch(entries: readonly ArtifactEntry[]) {
  const { blocks, archivedBlocks, folders } = useAppData()
  const withTags = useFeature('tags')
  const sources = useMemo(
    () => ({ folders, blocks: blocksToSearch(blocks, archivedBlocks), withTags }),
    [folders, blocks, archivedBlocks, withTags],
  )
  useEffect(
    () => workThroughWhenIdle(entries, (entry) => prepareSearchText(entry, sources)),
    [entries, sources],
  )
  return useCallback(
    (entry: ArtifactEntry, query: string) => matchesQuery(entry, query, sources),
    [sources],
  )
}
