import { useEffect, useState } from 'react'
import type { SearchResult } from '../../../shared/schemas/search.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import { RESULT_LIMIT } from './localHits.ts'

const DEBOUNCE_MS = 200

interface SearchAnswer {
  query: string
  results: SearchResult[]
  /** There are more than the back end has sent. */
  truncated: boolean
  failed: boolean
}

/** What the back end finds for this very text; null while that isn't known. */
export function useLibrarySearch(query: string, isWanted: boolean): SearchAnswer | null {
  const hasVariables = useFeature('variables')
  const [held, setHeld] = useState<SearchAnswer | null>(null)

  useEffect(() => {
    if (!isWanted || query === '') return
    // The back end passes over a search that nobody waits for any more.
    const outdated = new AbortController()
    const { signal } = outdated
    const timer = setTimeout(async () => {
      const answer = await askBackEnd(query, hasVariables, signal)
      if (!signal.aborted) setHeld(answer)
    }, DEBOUNCE_MS)
    return () => {
      outdated.abort()
      clearTimeout(timer)
    }
  }, [query, isWanted, hasVariables])

  return held?.query === query ? held : null
}

async function askBackEnd(
  query: string,
  withVariables: boolean,
  signal: AbortSignal,
): Promise<SearchAnswer> {
  const kinds = withVariables
    ? (['block', 'prompt', 'variable'] as const)
    : (['block', 'prompt'] as const)
  try {
    const answers = await Promise.all(
      kinds.map((kind) =>
        apiClient.search.query(
          { query, entityType: [kind], includeArchived: true, limit: RESULT_LIMIT },
          signal,
        ),
      ),
    )
    return {
      query,
      results: answers.flatMap(({ results }) => results),
      truncated: answers.some(({ results, total }) => total > results.length),
      failed: false,
    }
  } catch {
    return { query, results: [], truncated: false, failed: true }
  }
}
