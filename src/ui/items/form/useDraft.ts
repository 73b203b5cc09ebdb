import { useReducer } from 'react'
import { useReturnedText } from '../../foundation/state/droppedText.ts'
import type { HeldNewItem } from './useCreateForm.ts'

/** What somebody writes in the form of a new item. A change names only the fields that it changes. */
export function useDraft<Draft extends object>(formKey: string, start: () => Draft) {
  const returned = useReturnedText<HeldNewItem<Draft>>(formKey)
  return useReducer(
    (draft: Draft, change: Partial<Draft>): Draft => ({ ...draft, ...change }),
    null,
    () => returned?.draft ?? start(),
  )
}
