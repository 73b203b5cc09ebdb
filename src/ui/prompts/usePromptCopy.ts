import type { ListedPrompt } from '../../shared/items.ts'
import { itemTarget } from '../foundation/state/screens.ts'
import { useCopied } from '../foundation/useCopied.ts'
import { useRequest } from '../foundation/useRequest.ts'
import type { BlockChoice } from '../items/prompts/useBlockChoice.ts'
import { useRuntimeCopy } from '../items/runtime/useRuntimeCopy.tsx'
import type { useResolvedPrompt } from './useResolvedPrompt.ts'

/** Copies a prompt as it is now, or only some of its blocks. */
export function usePromptCopy(
  { id, maxCharCount }: ListedPrompt,
  { resolved, read }: ReturnType<typeof useResolvedPrompt>,
  choice: BlockChoice,
) {
  const { copyResolved, runtimeDialog } = useRuntimeCopy(itemTarget('prompt', id), () => copy(read))
  const { copied, showCopied } = useCopied()
  const { run, running, problem } = useRequest()

  // A second one, read late, would take the place of the values that are being filled in.
  const copy = (readText: typeof read | typeof choice.read): unknown =>
    running ||
    run(async () => {
      const text = await readText()
      if (text && (await copyResolved(text, () => copy(readText), maxCharCount))) showCopied()
    })
  return {
    /** Also while the text is still being read; one that can't be read leaves nothing to copy. */
    copyAll: () => resolved !== null && copy(read),
    copyChosen: () => copy(choice.read),
    copied,
    problem,
    runtimeDialog,
  }
}
