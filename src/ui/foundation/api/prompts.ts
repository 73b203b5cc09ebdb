import type { ListedPrompt, Prompt, PromptVersion } from '../../../shared/items.ts'
import { pathSegment } from '../../../shared/schemas/ids.ts'
import type {
  PromptFromCodeInput,
  PromptInput,
  PromptPatch,
  PromptRestoreResult,
  PromptSetStepInfo,
  ResolvedPrompt,
} from '../../../shared/schemas/prompts.ts'
import type {
  SkillFileSummary,
  SkillFileWithText,
  SkillSaveInput,
  SkillSaveResult,
} from '../../../shared/schemas/skills.ts'
import { type NewBlockRun, withAiRun, withNewBlockRuns } from './aiRuns.ts'
import { createLibraryQuery } from './createLibrary.ts'
import { itemOperations } from './itemOperations.ts'
import { request, requestBytes, sendJson } from './request.ts'

/** What the person typed for ask-each-time variables, by their names. */
type RuntimeValues = Record<string, string>

const pathOf = (id: string) => `/prompts/${pathSegment(id)}`

export const prompts = {
  ...itemOperations<{
    item: Prompt
    listed: ListedPrompt
    version: PromptVersion
    input: PromptInput
    patch: PromptPatch
  }>('/prompts'),

  createFromCode: (
    input: PromptFromCodeInput,
    newBlockRuns: NewBlockRun[] = [],
    aiRunId?: string,
  ) =>
    sendJson<Prompt>(
      'POST',
      `/prompts/from-code${createLibraryQuery(input.folderId)}`,
      withAiRun(withNewBlockRuns(input, newBlockRuns), aiRunId),
    ),
  updateFromCode: async (
    id: string,
    input: PromptFromCodeInput,
    newBlockRuns: NewBlockRun[] = [],
    aiRunId?: string,
  ) =>
    sendJson<Prompt>(
      'PATCH',
      `${pathOf(id)}/from-code`,
      withAiRun(withNewBlockRuns(input, newBlockRuns), aiRunId),
    ),

  /** The finished text, with the person's values or as a preview; null when it can't be had. */
  async resolve(id: string, values?: RuntimeValues): Promise<ResolvedPrompt | null> {
    try {
      return values
        ? await sendJson<ResolvedPrompt>('POST', `${pathOf(id)}/resolve`, { values })
        : await request<ResolvedPrompt>(`${pathOf(id)}/resolve?preview=1`)
    } catch {
      return null
    }
  },
  /** The steps of a prompt set, in order. */
  steps: async (id: string) => request<PromptSetStepInfo[]>(`${pathOf(id)}/steps`),

  /** A prompt's files are written with the prompt, so that one save is one version. */
  files: {
    list: async (id: string) => request<SkillFileSummary[]>(`${pathOf(id)}/files`),
    get: async (id: string, fileId: string) =>
      request<SkillFileWithText>(`${pathOf(id)}/files/${pathSegment(fileId)}`),
    getAll: async (id: string) => request<SkillFileWithText[]>(`${pathOf(id)}/files?withText=1`),
  },
  restoreVersion: async (id: string, versionId: string) =>
    sendJson<PromptRestoreResult>(
      'POST',
      `${pathOf(id)}/versions/${pathSegment(versionId)}/restore`,
    ),
}

export const skills = {
  zip: async (id: string, values?: RuntimeValues) =>
    requestBytes(`/skills/${pathSegment(id)}/zip`, {
      method: 'POST',
      body: JSON.stringify(values ? { values } : {}),
    }),
  save: (input: SkillSaveInput) =>
    sendJson<SkillSaveResult>('POST', `/skills${createLibraryQuery(input.folderId)}`, input),
}
