import { useLayoutEffect, useState } from 'react'
import { doAtOnce, doInSlices } from '../../foundation/longLists/slices.ts'
import type { SearchLists } from './localHits.ts'
import { buildSearchGroups, type SearchGroup } from './searchGroups.ts'
import { type SearchAnswer, useLibrarySearch } from './useLibrarySearch.ts'

interface Found {
  query: string
  groups: readonly SearchGroup[]
  /** The back end's, which is among them. */
  answer: SearchAnswer | null
}

const NOTHING: Found = { query: '', groups: [], answer: null }

/**
 * What a text finds. While a long library is being looked through, what the last text has found
 * stays, and the next key ends it. Once the search is closed, a changed list is no reason to do it
 * again.
 */
export function useSearchGroups(
  query: string,
  lists: SearchLists,
  isShown: boolean,
  isLoading: boolean,
) {
  const isAsking = isShown && !isLoading
  const beyond = useLibrarySearch(query, isAsking, true)
  const [found, setFound] = useState(NOTHING)
  // The lists hear a little later of what an AI app, or another computer, has just saved.
  const isDoubtful = beyond !== null && found.answer === beyond && found.groups.length === 0
  const whole = useLibrarySearch(query, isAsking && isDoubtful, false, beyond)
  const answer = whole ?? beyond

  useLayoutEffect(() => {
    if (query === '') setFound(NOTHING)
    if (!isShown) return
    const search = buildSearchGroups(query, answer?.results ?? [], lists)
    return doInSlices(search, (groups) => setFound({ query, groups, answer }))
  }, [query, lists, isShown, answer])

  const isCurrent = found.query === query
  return {
    groups: found.groups,
    /** Null while there may be more. */
    answer: isCurrent && !isDoubtful ? found.answer : null,
    /** For a key that chooses among the hits of this very text. */
    finishNow: () =>
      isCurrent ? found.groups : doAtOnce(buildSearchGroups(query, answer?.results ?? [], lists)),
  }
}
