import { useEffect, useState } from 'react'
import type { SearchResult } from '../../../shared/schemas/search.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { RESULT_LIMIT } from './localHits.ts'

const DEBOUNCE_MS = 200

export interface SearchAnswer {
  query: string
  /** The one that led to this question. */
  after: SearchAnswer | null
  results: SearchResult[]
  /** There are more than the back end has sent. */
  truncated: boolean
  failed: boolean
}

/**
 * What the back end finds for this very text; null while that isn't known. `beyondLists`: only what the
 * interface can't find by itself. `after`: another answer, without which this one doesn't count.
 */
export function useLibrarySearch(
  query: string,
  isWanted: boolean,
  beyondLists: boolean,
  after: SearchAnswer | null = null,
): SearchAnswer | null {
  const [held, setHeld] = useState<SearchAnswer | null>(null)

  useEffect(() => {
    if (!isWanted || query === '') return
    // The back end passes over a search that nobody waits for any more.
    const outdated = new AbortController()
    const { signal } = outdated
    const timer = setTimeout(async () => {
      const answer = await askBackEnd(query, beyondLists, signal)
      if (!signal.aborted) setHeld({ ...answer, after })
    }, DEBOUNCE_MS)
    return () => {
      outdated.abort()
      clearTimeout(timer)
    }
  }, [query, isWanted, beyondLists, after])

  return held?.query === query && held.after === after ? held : null
}

async function askBackEnd(
  query: string,
  beyondLists: boolean,
  signal: AbortSignal,
): Promise<Omit<SearchAnswer, 'after'>> {
  const wanted = { query, includeArchived: true, beyondLists, limit: RESULT_LIMIT }
  try {
    // One after the other: a second thread of the back end would take longer to start than both do.
    const blocks = await apiClient.search.query({ ...wanted, entityType: ['block'] }, signal)
    const prompts = await apiClient.search.query({ ...wanted, entityType: ['prompt'] }, signal)
    return {
      query,
      results: [...blocks.results, ...prompts.results],
      truncated: [blocks, prompts].some(({ results, total }) => total > results.length),
      failed: false,
    }
  } catch {
    return { query, results: [], truncated: false, failed: true }
  }
}
