/** A Skill's own part of a form: its front matter and its files. */
import type { Prompt, SkillFields } from '../../../shared/items.ts'
import type { SkillFileSummary } from '../../../shared/schemas/skills.ts'
import { SKILL_DESCRIPTION_LIMIT } from '../../../shared/skills/limits.ts'
import { filesDiffer, type SkillFileDraft, withNewsOfFiles, withNewsOfSaved } from './files.ts'
import {
  emptyFrontMatter,
  type FrontMatterState,
  fieldsToState,
  sameSkillFields,
  stateToFields,
} from './frontMatter.ts'

export interface SkillDraft {
  frontMatter: FrontMatterState
  files: readonly SkillFileDraft[]
  /** Null: not known, so the files are neither sent nor changed. */
  filesSaved: readonly SkillFileSummary[] | null
}

export const newSkillDraft: SkillDraft = {
  frontMatter: emptyFrontMatter,
  files: [],
  filesSaved: [],
}

/** Its files are still to be read. */
export function skillDraftOf({ skill }: Pick<Prompt, 'skill'>): SkillDraft {
  return { frontMatter: fieldsToState(skill), files: [], filesSaved: null }
}

/** What was edited of them stays. */
export function withSavedFiles(
  draft: SkillDraft,
  filesSaved: readonly SkillFileSummary[],
): SkillDraft {
  const files = draft.filesSaved ? draft.files : []
  const before = draft.filesSaved ?? []
  return {
    ...draft,
    filesSaved: withNewsOfSaved(files, before, filesSaved),
    files: withNewsOfFiles(files, before, filesSaved),
  }
}

/** `stored`: the fields that the Skill has in the library; none for a new one. */
export function skillValuesDirty(draft: SkillDraft, stored: SkillFields | undefined): boolean {
  const { skill, sendFiles } = skillSaveParts(draft, stored)
  return skill !== undefined || sendFiles
}

/** What a save has to send: fields and files that have changed. */
export function skillSaveParts(
  { frontMatter, files, filesSaved }: SkillDraft,
  stored: SkillFields | undefined,
): { skill?: SkillFields; sendFiles: boolean } {
  const fields = stateToFields(frontMatter)
  return {
    ...(!sameSkillFields(fields, stored) && { skill: fields }),
    sendFiles: filesSaved !== null && filesDiffer(filesSaved, files),
  }
}

/** A Skill that has only a name in its front matter is saved under that one. */
export function skillSaveTitle(title: string, { name }: FrontMatterState): string {
  return title.trim() || name.trim()
}

export const SKILL_TITLE_MESSAGE = 'Give this Skill a title to save it.'

/** The most characters of a Skill's description: its own limit counts where it is lower. */
export function skillDescriptionLimit(maxCharCount: number | null): number {
  return Math.min(maxCharCount || SKILL_DESCRIPTION_LIMIT, SKILL_DESCRIPTION_LIMIT)
}
