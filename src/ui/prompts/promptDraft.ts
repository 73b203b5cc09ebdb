import type { Prompt } from '../../shared/items.ts'
import { promptCategory } from '../../shared/text/categories.ts'
import { sameTags } from '../items/editTags.ts'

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
  /** Only a new prompt gets its place here. */
  folderId?: string | null
}

export function newPromptDraft(folderId: string | null): PromptDraft {
  return {
    name: '',
    text: '',
    category: null,
    description: '',
    tags: [],
    maxCharCount: null,
    folderId,
  }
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

export function differsFromPrompt(draft: PromptDraft, prompt: Prompt): boolean {
  const stored = promptDraftOf(prompt)
  return (
    draft.name !== stored.name ||
    draft.text !== stored.text ||
    draft.category !== stored.category ||
    draft.description !== stored.description ||
    draft.maxCharCount !== stored.maxCharCount ||
    !sameTags(draft.tags, stored.tags)
  )
}
