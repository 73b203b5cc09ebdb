import { useMemo } from 'react'
import type { ListedPrompt } from '../../../shared/items.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { compareText } from '../../foundation/textOrder.ts'

/** The documents that a Skill of this library can have among its files. */
export function useLinkableDocuments(libraryId: string): readonly ListedPrompt[] {
  const { prompts } = useAppData()
  return useMemo(
    () =>
      prompts
        .filter((prompt) => prompt.format === 'markdown' && prompt.libraryId === libraryId)
        .sort((a, b) => compareText(a.name, b.name)),
    [prompts, libraryId],
  )
}
