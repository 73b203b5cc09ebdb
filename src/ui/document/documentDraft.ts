/** A document or a static Skill as it stands in its form. */
import type { AcceptedAiRun } from '../../shared/ai/runs.ts'
import type { Prompt, SkillFields } from '../../shared/items.ts'
import { promptCategory } from '../../shared/text/categories.ts'
import { type Edits, isUntouched } from '../items/form/edits.ts'
import {
  newSkillDraft,
  SKILL_TITLE_MESSAGE,
  type SkillDraft,
  skillDraftOf,
  skillSaveTitle,
  skillValuesDirty,
} from '../items/skills/draft.ts'
import { stateToFields } from '../items/skills/frontMatter.ts'

export interface DocumentDraft {
  /** A Skill's title. */
  name: string
  /** Kept letter by letter. */
  text: string
  description: string
  /** Empty: none. */
  category: string
  tags: readonly string[]
  /** Of a Skill's description. */
  maxCharCount: number | null
  /** Null: it is a document. */
  skill: SkillDraft | null
  /** The last rewrite that was taken over. */
  aiRun: AcceptedAiRun | null
}

export function newDraft(kind: 'document' | 'skill'): DocumentDraft {
  return {
    name: '',
    text: '',
    description: '',
    category: '',
    tags: [],
    maxCharCount: null,
    skill: kind === 'skill' ? newSkillDraft : null,
    aiRun: null,
  }
}

export function draftOf(prompt: Prompt): DocumentDraft {
  return {
    name: prompt.name,
    text: prompt.staticText ?? '',
    description: prompt.description,
    category: promptCategory(prompt),
    tags: prompt.tags,
    maxCharCount: prompt.maxCharCount,
    skill: prompt.format === 'markdown' ? null : skillDraftOf(prompt),
    aiRun: null,
  }
}

/** Whether the person would lose anything. Spaces around a name count too. */
export function contentChanged({ draft, began }: Edits<DocumentDraft>): boolean {
  if (!isUntouched({ draft: textsOf(draft), began: textsOf(began) })) return true
  return draft.skill !== null && skillValuesDirty(draft.skill, beganSkill(began))
}

function textsOf({ name, text, description, category, tags, maxCharCount }: DocumentDraft) {
  return { name, text, description, category, tags, maxCharCount }
}

/** The fields of the Skill that the person began from. */
export function beganSkill({ skill }: DocumentDraft): SkillFields | undefined {
  return skill ? stateToFields(skill.frontMatter) : undefined
}

/** Whether a new one holds anything that the person would miss. */
export function isStarted({ text, tags, name, description, maxCharCount, skill }: DocumentDraft) {
  if (text !== '' || tags.length > 0 || name.trim() !== '') return true
  return (
    skill !== null &&
    (description.trim() !== '' || maxCharCount !== null || skillValuesDirty(skill, undefined))
  )
}

/** A Skill may be saved without instructions, a document not without a text. */
export function canSave({ skill, text }: DocumentDraft): boolean {
  return skill !== null || /\S/.test(text)
}

/** The name that it is saved under; empty while there is none. */
export function titleToSave({ name, skill }: DocumentDraft): string {
  return skill ? skillSaveTitle(name, skill.frontMatter) : name.trim()
}

export function titleMessage({ skill }: DocumentDraft): string {
  return skill ? SKILL_TITLE_MESSAGE : 'Give this document a name to save it.'
}
