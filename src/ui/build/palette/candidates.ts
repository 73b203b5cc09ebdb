import type { ListedPrompt, Prompt } from '../../../shared/items.ts'
import { plainText } from '../../../shared/markdown/plainText.ts'
import { canBePromptSetStep } from '../../../shared/text/promptSets.ts'

/** The prompts that can be steps of a set in this library: no other set is among them. */
export function promptSetCandidates(
  prompts: readonly ListedPrompt[],
  libraryId: string,
): ListedPrompt[] {
  return prompts.filter((prompt) => canBePromptSetStep(prompt, libraryId))
}

/** What a card has room for of a prompt. */
export function promptFirstLine({
  staticText = '',
  description,
}: {
  staticText?: Prompt['staticText'] | undefined
  description: string
}): string {
  const [line] = staticText.trim().split('\n', 1)
  return plainText(line).trim() || description.trim().split('\n', 1)[0].trim()
}
