import type { SkillFields } from '../../../shared/items.ts'
import type { SkillFileInput } from '../../../shared/schemas/skills.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { type SkillDraft, skillSaveParts } from './draft.ts'
import { filesToInput, type SkillFileDraft } from './files.ts'

/** What a save sends of a Skill besides its text; reads first the texts that the list needs. */
export async function skillForSave(
  draft: SkillDraft,
  /** As it is in the library; null for a new one. */
  saved: { id: string; skill?: SkillFields } | null,
): Promise<{ skill?: SkillFields; files?: SkillFileInput[] }> {
  const { skill, sendFiles } = skillSaveParts(draft, saved?.skill)
  return {
    ...(skill && { skill }),
    ...(sendFiles && {
      files: filesToInput(draft.files, await readTexts(draft.files, saved?.id ?? null)),
    }),
  }
}

async function readTexts(files: readonly SkillFileDraft[], skillId: string | null) {
  const isUnread = files.some(({ kind, id, text }) => kind === 'text' && id && text === null)
  const stored = isUnread && skillId ? await apiClient.prompts.files.getAll(skillId) : []
  return new Map(stored.filter(({ kind }) => kind === 'text').map(({ id, text }) => [id, text]))
}
