/**
 * A prompt's kind follows from its format, save mode and Skill type; its category is
 * a free label. Older versions kept both in one field, the prompt type, which is still
 * stored beside the category so that older computers and files keep working.
 */

import type { Prompt, PromptFormat, PromptKind, SaveMode } from '../items.ts'
import { readsTheSame } from './readingKey.ts'

export const SKILL_PROMPT_TYPE = 'Skill'
const SKILL_COMPAT_TYPE = 'Skill'
const PROMPT_SET_COMPAT_TYPE = 'Prompt Set'
const DOCUMENT_COMPAT_TYPE = 'Document'
const PROMPT_COMPAT_TYPE = 'User Prompt'

/** Words that name a kind and so can never be categories. */
const KIND_WORDS: readonly string[] = ['Skill', 'Prompt Set', 'Document']

export const DEFAULT_PROMPT_CATEGORIES: readonly string[] = ['User Prompt', 'System Prompt']
export const DEFAULT_BLOCK_TYPES: readonly string[] = [
  'Role',
  'Task',
  'Context',
  'Format',
  'Constraints',
]

/** A type or category as the person's own list has it: "role" is no other one than "Role". */
export function asListed(label: string, list: readonly string[]): string {
  if (list.includes(label)) return label
  return list.find((listed) => readsTheSame(listed, label.trim())) ?? label
}

export type PromptKindId = 'static' | 'dynamic' | 'markdown' | 'set'
export type PromptKindLabelId = PromptKindId | 'staticSkill' | 'dynamicSkill'

export const PROMPT_KIND_LABELS: Readonly<Record<PromptKindId, string>> = {
  static: 'Static Prompt',
  dynamic: 'Dynamic Prompt',
  markdown: 'Document',
  set: 'Prompt set',
}

export const PROMPT_KIND_WORDS: Readonly<Record<PromptKindLabelId, string>> = {
  ...PROMPT_KIND_LABELS,
  staticSkill: 'Static Skill',
  dynamicSkill: 'Dynamic Skill',
}

type StoredText = string | null | undefined

export function isSkillType(promptType: StoredText): boolean {
  return isSame(promptType, SKILL_PROMPT_TYPE)
}

export function isKindWord(text: StoredText): boolean {
  return KIND_WORDS.some((word) => isSame(text, word))
}

/** Why a text can't be picked as a category, or null. */
export function newCategoryProblem(category: string): string | null {
  const word = KIND_WORDS.find((kindWord) => isSame(category, kindWord))
  if (word === undefined) return null
  const kind = word === PROMPT_SET_COMPAT_TYPE ? PROMPT_KIND_LABELS.set : word
  return `${kind} is a kind, not a category.`
}

/** Like `newCategoryProblem`, but a kind word that older data left on the prompt may stay. */
export function categoryProblem(category: string, stored?: string | null): string | null {
  return category === stored ? null : newCategoryProblem(category)
}

export function categoryList(stored: readonly string[]): string[] {
  return stored.filter((category) => !isKindWord(category))
}

/** The category that a new prompt starts with; the empty text is "No category". */
export function defaultCategory(
  format: PromptFormat | undefined,
  isSkill: boolean,
  categories: readonly string[],
): string {
  if (isSkill || (format ?? 'standard') !== 'standard') return ''
  return categoryList(categories)[0] ?? ''
}

/** The category of a prompt that was stored without one. */
export function deriveCategory(format: PromptFormat | undefined, promptType: StoredText): string {
  if (isSkillType(promptType)) return ''
  if (format === 'set' && isSame(promptType, PROMPT_SET_COMPAT_TYPE)) return ''
  if (format === 'markdown' && isSame(promptType, DOCUMENT_COMPAT_TYPE)) return ''
  return promptType ?? ''
}

/** A prompt's category; the records of older versions of a prompt may carry none. */
export function promptCategory(prompt: {
  format?: PromptFormat
  promptType?: string | null
  category?: string | null
}): string {
  return prompt.category ?? deriveCategory(prompt.format, prompt.promptType)
}

/**
 * The prompt type to store beside a category. Older computers show it as the item's
 * type: the category where there is one, a kind word where the kind matters.
 */
export function compatPromptType(
  format: PromptFormat | undefined,
  isSkill: boolean,
  category: string,
  storedType?: string | null,
): string {
  if (format === 'set') return PROMPT_SET_COMPAT_TYPE
  if (format !== 'markdown' && isSkill) return SKILL_COMPAT_TYPE
  if (format === 'markdown' && storedType && isSkillType(storedType)) return storedType
  if (category.trim() !== '' && !isKindWord(category)) return category
  return format === 'markdown' ? DOCUMENT_COMPAT_TYPE : PROMPT_COMPAT_TYPE
}

export type PromptLabels = { skill: boolean; category: string; promptType: string }

/** The label fields of a save: the current ones, and the older `promptType`. */
export type PromptLabelFields = {
  kind?: 'prompt' | 'skill'
  category?: string
  promptType?: string
}

/** The labels that a save gives a prompt; `stored` is null for a new one. */
export function resolvePromptLabels(
  format: PromptFormat | undefined,
  request: PromptLabelFields,
  stored: Pick<Prompt, 'promptType' | 'category'> | null,
  categories: readonly string[] = [],
): PromptLabels {
  const skill = (format ?? 'standard') === 'standard' && isSkillRequested(request, stored)
  const olderCategory = isKindWord(request.promptType) ? undefined : request.promptType
  const category =
    request.category ??
    olderCategory ??
    stored?.category ??
    defaultCategory(format, skill, categories)
  return {
    skill,
    category,
    promptType: compatPromptType(format, skill, category, stored?.promptType),
  }
}

export function promptKind(format: PromptFormat | undefined, saveMode: SaveMode): PromptKindId {
  if (format === 'markdown' || format === 'set') return format
  return saveMode === 'dynamic' ? 'dynamic' : 'static'
}

/** The kind with Skills told apart. */
export function promptKindLabelId(
  format: PromptFormat | undefined,
  saveMode: SaveMode,
  promptType: StoredText,
): PromptKindLabelId {
  const kind = promptKind(format, saveMode)
  if (kind === 'markdown' || kind === 'set' || !isSkillType(promptType)) return kind
  return kind === 'dynamic' ? 'dynamicSkill' : 'staticSkill'
}

export function promptKindLabel(
  prompt: Pick<Prompt, 'saveMode' | 'promptType'> & { format?: PromptFormat },
): string {
  return PROMPT_KIND_WORDS[promptKindLabelId(prompt.format, prompt.saveMode, prompt.promptType)]
}

/** What an item is, whatever its save mode. */
export function promptItemKind(
  format: PromptFormat | undefined,
  promptType: StoredText,
): PromptKind {
  if (format === 'markdown') return 'document'
  if (format === 'set') return 'set'
  return isSkillType(promptType) ? 'skill' : 'prompt'
}

function isSkillRequested(
  request: PromptLabelFields,
  stored: Pick<Prompt, 'promptType'> | null,
): boolean {
  if (request.kind !== undefined) return request.kind === 'skill'
  return isSkillType(request.promptType ?? stored?.promptType)
}

function isSame(text: StoredText, word: string): boolean {
  return (text ?? '').trim().toLowerCase() === word.toLowerCase()
}
