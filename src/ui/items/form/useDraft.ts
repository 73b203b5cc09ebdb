import { useReducer } from 'react'
import { useReturnedText } from '../../foundation/state/droppedText.ts'

/**
 * What somebody writes in a form. A change names only the fields that it changes. `formKey` names the
 * form, where it may come back as it was closed (`droppedText.ts`).
 */
export function useDraft<Draft extends object>(formKey: string, start: () => Draft) {
  const returned = useReturnedText<{ draft: Draft }>(formKey)
  return useReducer(
    (draft: Draft, change: Partial<Draft>): Draft => ({ ...draft, ...change }),
    null,
    () => returned?.draft ?? start(),
  )
}
