import { aiRunFitsSave } from '../../shared/ai/runs.ts'
import type { Prompt } from '../../shared/items.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { tagsToSave } from '../items/editTags.ts'
import { skillForSave } from '../items/skills/skillForSave.ts'
import { type DocumentDraft, titleToSave } from './documentDraft.ts'

/** `saved`: as the library has it; null for a new item. */
export async function saveDocument(
  draft: DocumentDraft,
  saved: Prompt | null,
  hasTags: boolean,
): Promise<Prompt> {
  const { text, description, category, tags, folderId, maxCharCount, skill, aiRun } = draft
  const fields = {
    name: titleToSave(draft),
    description: description.trim(),
    category,
    tags: tagsToSave(hasTags, saved?.tags ?? [], tags),
    staticText: text,
    ...(skill && { maxCharCount, ...(await skillForSave(skill, saved)) }),
  }
  const isOwnRun = aiRun && aiRunFitsSave(aiRun, 'prompt', saved?.id ?? null)
  const aiRunId = isOwnRun ? aiRun.runId : undefined

  if (saved) return apiClient.prompts.update(saved.id, changedFields(fields, saved), aiRunId)
  const kind = skill
    ? ({ format: 'standard', kind: 'skill' } as const)
    : ({ format: 'markdown' } as const)
  return apiClient.prompts.create({ ...fields, ...kind, saveMode: 'static', folderId }, aiRunId)
}

/** What an AI app or another computer has written in the others meanwhile stays. */
function changedFields<Fields extends object>(fields: Fields, saved: Prompt): Partial<Fields> {
  const stored: Record<string, unknown> = saved
  const isChanged = ([field, value]: [string, unknown]) =>
    JSON.stringify(value) !== JSON.stringify(stored[field])
  return Object.fromEntries(Object.entries(fields).filter(isChanged)) as Partial<Fields>
}
