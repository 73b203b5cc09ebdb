import type { SkillFields } from '../../../shared/items.ts'
import type { SkillFileInput } from '../../../shared/schemas/skills.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { type SkillDraft, skillSaveParts } from './draft.ts'
import { beganFiles, filesToInput } from './files.ts'

interface SkillForSave {
  fields: { skill?: SkillFields; files?: SkillFileInput[] }
  /** What the files were when the person began; all else stands in the item. */
  began: { files?: ReturnType<typeof beganFiles> }
}

/** What a save sends of a Skill besides its text; reads first the texts that the list needs. */
export async function skillForSave(
  draft: SkillDraft,
  /** As the person began from it; null for a new one. */
  saved: { id: string; skill?: SkillFields } | null,
): Promise<SkillForSave> {
  const { skill, sendFiles } = skillSaveParts(draft, saved?.skill)
  const fields = skill ? { skill } : {}
  if (!sendFiles) return { fields, began: {} }
  const stored = saved ? await apiClient.prompts.files.getAll(saved.id) : []
  const texts = new Map(
    stored.flatMap(({ id, kind, text }) => (kind === 'text' ? [[id, text]] : [])),
  )
  return {
    fields: { ...fields, files: filesToInput(draft.files, texts) },
    began: { files: beganFiles(draft.filesSaved ?? [], draft.files, stored) },
  }
}
