import type { Prompt } from '../../../shared/items.ts'
import { type PromptKindLabelId, promptKindLabelId } from '../../../shared/text/categories.ts'

/** The words of the chip that names a prompt's kind. */
export const PROMPT_KIND_BADGE_LABELS: Readonly<Record<PromptKindLabelId, string>> = {
  static: 'Static',
  dynamic: 'Dynamic',
  markdown: 'Document',
  set: 'Prompt set',
  staticSkill: 'Static Skill',
  dynamicSkill: 'Dynamic Skill',
}

export function kindIdOf(prompt: Prompt): PromptKindLabelId {
  return promptKindLabelId(prompt.format, prompt.saveMode, prompt.promptType)
}

export function isSkill(prompt: Prompt): boolean {
  const kind = kindIdOf(prompt)
  return kind === 'staticSkill' || kind === 'dynamicSkill'
}

/** Documents have an editor of their own, which can be switched off. */
export function canEditPrompt(prompt: Prompt, hasMarkdownEditor: boolean): boolean {
  return hasMarkdownEditor || kindIdOf(prompt) !== 'markdown'
}

/** Whether documents are offered as a kind: also without their editor while there are some. */
export function markdownKindShown(hasMarkdownEditor: boolean, prompts: readonly Prompt[]): boolean {
  return hasMarkdownEditor || prompts.some((prompt) => kindIdOf(prompt) === 'markdown')
}
