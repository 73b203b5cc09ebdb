import { type AcceptedAiRun, aiRunFitsSave } from '../../shared/ai/runs.ts'
import type { Prompt } from '../../shared/items.ts'
import type { Begun } from '../../shared/schemas/began.ts'
import type { PromptPatch } from '../../shared/schemas/prompts.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import type { Place } from '../foundation/state/appFilters.ts'
import type { Edits } from '../items/form/edits.ts'
import { skillForSave } from '../items/skills/skillForSave.ts'
import { beganSkill, type DocumentDraft, titleToSave } from './documentDraft.ts'

export async function createDocument(
  draft: DocumentDraft,
  { libraryId, folderId }: Place,
): Promise<Prompt> {
  const { skill, aiRun } = draft
  const kind = skill
    ? ({ format: 'standard', kind: 'skill' } as const)
    : ({ format: 'markdown' } as const)
  const { fields = {} } = skill ? await skillForSave(skill, null) : {}
  const input = { ...documentFields(draft), ...fields, ...kind, folderId }
  return apiClient.prompts.create(input, libraryId, runToName(aiRun, null))
}

export async function updateDocument(
  id: string,
  { draft, began }: Edits<DocumentDraft>,
  /** As `documentFields` gives it. */
  save: Begun<PromptPatch>,
): Promise<Prompt> {
  const skill = beganSkill(began)
  const changed = draft.skill && (await skillForSave(draft.skill, { id, skill }))
  const change = {
    ...save,
    ...changed?.fields,
    began: { ...save.began, skill, ...changed?.began },
  }
  return apiClient.prompts.update(id, change, runToName(draft.aiRun, id))
}

/** What a save sends of both kinds, but for what only Skills have. */
export function documentFields(draft: DocumentDraft) {
  const { text, description, category, tags, maxCharCount, skill } = draft
  return {
    name: titleToSave(draft),
    description: description.trim(),
    category,
    tags: [...tags],
    saveMode: 'static',
    staticText: text,
    ...(skill && { kind: 'skill', maxCharCount }),
  } satisfies PromptPatch
}

/** The accepted rewrite that a version tells of. */
function runToName(run: AcceptedAiRun | null, itemId: string | null): string | undefined {
  return run && aiRunFitsSave(run, 'prompt', itemId) ? run.runId : undefined
}
