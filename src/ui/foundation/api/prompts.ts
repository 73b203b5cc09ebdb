import type { Begun } from '../../../shared/schemas/began.ts'
import type {
  PromptFromCodeInput,
  PromptInput,
  PromptPatch,
  ResolvedPrompt,
} from '../../../shared/schemas/prompts.ts'
import type { SkillSaveInput } from '../../../shared/schemas/skills.ts'
import { saveBegun } from '../overtakenSaves.ts'
import { type NewBlockRun, withAiRuns } from './aiRuns.ts'
import { ask, askForBytes } from './ask.ts'
import { itemOperations } from './itemOperations.ts'

/** What the person typed for ask-each-time variables, by their names. */
type RuntimeValues = Record<string, string>

export const prompts = {
  ...itemOperations<'/prompts', PromptInput, PromptPatch>('/prompts'),

  async createFromCode(
    input: PromptFromCodeInput,
    libraryId: string,
    newBlockRuns: NewBlockRun[] = [],
    aiRunId?: string,
  ) {
    const body = await withAiRuns(input, aiRunId, newBlockRuns)
    return ask('POST /prompts/from-code', { libraryId }, body)
  },
  updateFromCode: (
    id: string,
    change: Begun<PromptFromCodeInput>,
    newBlockRuns: NewBlockRun[] = [],
    aiRunId?: string,
  ) =>
    saveBegun(
      change,
      async (change) =>
        // Without code, the person has left the blocks as others have made them.
        change.code === undefined
          ? ask('PATCH /prompts/:id', { id }, change)
          : ask(
              'PATCH /prompts/:id/from-code',
              { id },
              await withAiRuns(change, aiRunId, newBlockRuns),
            ),
      { entityType: 'prompt', id },
    ),

  /** The finished text, with the person's values or as a preview; null when it can't be had. */
  resolve: (id: string, values?: RuntimeValues): Promise<ResolvedPrompt | null> =>
    orNull(
      values
        ? ask('POST /prompts/:id/resolve', { id }, { values })
        : ask('GET /prompts/:id/resolve', { id, preview: 1 }),
    ),
  /** The same for what a prompt set makes of it. */
  resolveStep: (id: string): Promise<ResolvedPrompt | null> =>
    orNull(ask('GET /prompts/:id/resolve', { id, preview: 1, step: 1 })),
  /** The steps of a prompt set, in order. */
  steps: (id: string) => ask('GET /prompts/:id/steps', { id }),

  /** A prompt's files are written with the prompt, so that one save is one version. */
  files: {
    list: (id: string) => ask('GET /prompts/:id/files', { id }),
    get: (id: string, fileId: string) => ask('GET /prompts/:id/files/:fileId', { id, fileId }),
    getAll: (id: string) => ask('GET /prompts/:id/files?withText', { id, withText: 1 }),
  },
  restoreVersion: (id: string, versionId: string) =>
    ask('POST /prompts/:id/versions/:versionId/restore', { id, versionId }),
}

const orNull = <Answer>(answer: Promise<Answer>): Promise<Answer | null> => answer.catch(() => null)

export const skills = {
  zip: (id: string, values?: RuntimeValues) =>
    askForBytes('POST /skills/:id/zip', { id }, values ? { values } : {}),
  save: (input: SkillSaveInput, libraryId: string) => ask('POST /skills', { libraryId }, input),
}
