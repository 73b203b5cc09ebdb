import type { ListedPrompt } from '../../shared/items.ts'
import type { BlockChoice } from '../items/prompts/useBlockChoice.ts'
import { useRuntimeCopy } from '../items/runtime/useRuntimeCopy.tsx'
import { valuesOwner } from '../items/runtime/valuesOwner.ts'
import type { useResolvedPrompt } from './useResolvedPrompt.ts'

/** Copies a prompt as it is now, or only some of its blocks. */
export function usePromptCopy(
  prompt: ListedPrompt,
  { resolved, read }: ReturnType<typeof useResolvedPrompt>,
  choice: BlockChoice,
) {
  const owner = valuesOwner('prompt', prompt)
  const { copy, ...copying } = useRuntimeCopy(owner, read, prompt.maxCharCount)
  return {
    ...copying,
    /** Also while the text is still being read; one that can't be read leaves nothing to copy. */
    copyAll: () => resolved !== null && copy(read),
    copyChosen: () => copy(choice.read),
  }
}
