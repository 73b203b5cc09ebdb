import { useReducer } from 'react'

/** What somebody writes in a form. A change names only the fields that it changes. */
export function useDraft<Draft extends object>(start: () => Draft) {
  return useReducer(
    (draft: Draft, change: Partial<Draft>): Draft => ({ ...draft, ...change }),
    null,
    start,
  )
}
