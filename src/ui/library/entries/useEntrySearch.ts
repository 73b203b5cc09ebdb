import { useCallback, useEffect, useMemo } from 'react'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { workThroughWhenIdle } from '../../foundation/longLists/workThroughWhenIdle.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import { useKeptList } from '../../foundation/useKeptList.ts'
import type { ArtifactEntry } from './entries.ts'
import { matchesQuery, prepareSearchText } from './entrySearch.ts'

/**
 * Looks through the texts of the entries, which it puts together beforehand. What stands in blocks
 * that are embedded in prompts is asked for once somebody is searching.
 */
export function useEntrySearch(entries: readonly ArtifactEntry[], isSearching: boolean) {
  const { blocks, archivedBlocks, prompts, folders } = useAppData()
  const looksInPrompts = isSearching && entries.some(({ kind }) => kind === 'prompt')
  const embedded = useKeptList(apiClient.blocks.getEmbedded, looksInPrompts, prompts)
  const withTags = useFeature('tags')
  const sources = useMemo(
    () => ({ folders, blocks: [...blocks, ...archivedBlocks, ...(embedded ?? [])], withTags }),
    [folders, blocks, archivedBlocks, embedded, withTags],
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
