import type { Prompt } from '../../shared/items.ts'
import type { PromptPatch } from '../../shared/schemas/prompts.ts'
import { promptCategory } from '../../shared/text/categories.ts'

/** A static prompt as it stands in a form. */
export interface PromptDraft {
  name: string
  text: string
  /** Empty: no category. Null: none has been picked for a new prompt yet. */
  category: string | null
  description: string
  tags: readonly string[]
  /** Null: no limit. */
  maxCharCount: number | null
}

export const newPromptDraft: PromptDraft = {
  name: '',
  text: '',
  category: null,
  description: '',
  tags: [],
  maxCharCount: null,
}

export function promptDraftOf(prompt: Prompt): PromptDraft {
  const { name, staticText = '', description, tags, maxCharCount } = prompt
  const category = promptCategory(prompt)
  return { name, text: staticText, category, description, tags, maxCharCount }
}

/** Whether a new prompt holds anything that the person would miss. */
export function isStarted({ name, text, description, tags }: PromptDraft): boolean {
  return `${name}${text}${description}`.trim() !== '' || tags.length > 0
}

/** What a save sends. A stored one may have been made of blocks meanwhile: its text takes their place. */
export function promptFields(draft: PromptDraft) {
  const { name, text, category, description, tags, maxCharCount } = draft
  return {
    name: name.trim(),
    kind: 'prompt',
    saveMode: 'static',
    staticText: text,
    category: category ?? '',
    description: description.trim(),
    tags: [...tags],
    maxCharCount,
  } satisfies PromptPatch
}
