/**
 * Models hand back whole what the tools gave them, with a word changed. What an item of its kind can't
 * have is no fault while it says what is stored; another value is refused, in words that lead on.
 */
import { z } from 'zod'
import type { Prompt, PromptFormat } from '../../items.ts'
import { itemIdSchema } from '../../schemas/items.ts'
import type { PromptPatch, PromptSetStepInfo } from '../../schemas/prompts.ts'
import type { SkillFileInput } from '../../schemas/skills.ts'
import { FILE_LIMITS_MESSAGE, SKILL_FILE_MAX_BYTES, SKILL_FILES_MAX } from '../../skills/limits.ts'
import { isKindWord, isSkillType } from '../../text/categories.ts'
import { PROMPT_SET_MAX_STEPS } from '../../text/promptSets.ts'
import { FORMAT_STAYS } from './otherFields.ts'
import { promptSetStepOutput } from './promptOutput.ts'
import { type ApiRequest, isEmpty, itemPath, LibraryToolError } from './tool.ts'

type Fields = Readonly<Record<string, unknown>>

/** `promptType` is the older name of the category, which also made a Skill of a prompt. */
export function withNewerNames<Labels extends { promptType?: unknown }>(labels: Labels): Labels {
  const { promptType, ...others } = labels
  if (typeof promptType !== 'string') return labels
  const newer = isSkillType(promptType)
    ? { kind: 'skill' }
    : !isKindWord(promptType) && { category: promptType }
  return { ...newer, ...withoutMissing(others) } as Labels
}

function withoutMissing(fields: object): object {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined))
}

/** What is sent empty says nothing of a prompt that can't have it. */
export function withoutForeign<Patch extends PromptPatch>(patch: Patch, format: PromptFormat) {
  const foreign = FOREIGN[format]
  const kept = Object.entries(patch).filter(
    ([field, value]) => !foreign.includes(field) || !isEmpty(value),
  )
  return Object.fromEntries(kept) as Patch
}

const FOREIGN: Readonly<Record<PromptFormat, readonly string[]>> = {
  standard: ['promptIds', 'promptSteps'],
  markdown: ['promptIds', 'promptSteps', 'files'],
  set: ['staticText', 'blockRefs', 'skill', 'files'],
}

/** What a prompt of this kind would drop without a word. */
export function assertKept(patch: PromptPatch, stored: Prompt) {
  const { saveMode = stored.saveMode, staticText, blockRefs = [], maxCharCount } = patch
  if (stored.format === 'markdown' && maxCharCount) {
    refuse('A Markdown document has no character limit.')
  }
  if (stored.format === 'markdown' && blockRefs.length > 0) {
    refuse('A Markdown document has no blocks. Change its text.')
  }
  if (stored.format !== 'standard') {
    if (patch.kind) refuse(FORMAT_STAYS)
    return
  }
  if (saveMode === 'dynamic' && staticText && staticText !== stored.staticText) {
    refuse(
      'This prompt is built from blocks. Change its blocks, or send saveMode "static" as well.',
    )
  }
  const isNewList = JSON.stringify(blockRefs) !== JSON.stringify(stored.blockRefs)
  if (saveMode === 'static' && blockRefs.length > 0 && isNewList) {
    refuse('This prompt is a text. Change its text, or send saveMode "dynamic" as well.')
  }
  if (saveMode === stored.saveMode) return
  if (saveMode === 'static' && !(staticText || stored.staticText)) {
    refuse('Send staticText as well: the prompt would be empty without its blocks.')
  }
  if (saveMode === 'dynamic' && blockRefs.length === 0 && !stored.blockRefs?.length) {
    refuse('Send blockRefs as well: the prompt would be empty without its text.')
  }
}

export const toolFilesSchema = z
  .array(
    z
      .strictObject({
        id: itemIdSchema.optional(),
        path: z.string(),
        text: z.string().max(SKILL_FILE_MAX_BYTES, FILE_LIMITS_MESSAGE).optional(),
        documentId: itemIdSchema.optional(),
      })
      .refine(({ text, documentId }) => text !== undefined || documentId !== undefined, {
        error: 'A file needs its text, or the documentId of a Markdown document to link.',
      }),
  )
  .max(SKILL_FILES_MAX, FILE_LIMITS_MESSAGE)

/** get_skill gives a linked document with its text: it stays a link. */
export async function filesToSave(
  files: z.infer<typeof toolFilesSchema> | undefined,
  request: ApiRequest,
): Promise<SkillFileInput[] | undefined> {
  if (!files) return undefined
  return Promise.all(
    files.map(async ({ text = '', documentId, ...file }) => {
      if (documentId === undefined) return { ...file, text }
      if (text !== '') {
        const { staticText, name } = (await request(itemPath('prompt', documentId))) as Prompt
        if (staticText !== text) {
          refuse(
            `${file.path} is a link to the document "${name}". Change the document with update_prompt, or leave documentId out to give the Skill a text of its own.`,
          )
        }
      }
      return { ...file, documentId }
    }),
  )
}

export const toolStepsSchema = z
  .array(
    z.looseObject({
      promptId: itemIdSchema,
      includeStep: z.boolean().optional(),
      includeName: z.boolean().optional(),
    }),
  )
  .max(PROMPT_SET_MAX_STEPS, `A prompt set holds up to ${PROMPT_SET_MAX_STEPS} steps.`)

/** What get_prompt_set tells of a step, and no set changes. */
const TOLD_OF_STEPS = [
  ...['step', 'name', 'description', 'kind'],
  ...['missing', 'archived', 'unavailable'],
]

/** `stored`: the steps so far, of a set that is there already. */
export function stepsToSave(
  steps: z.infer<typeof toolStepsSchema>,
  stored: readonly PromptSetStepInfo[] = [],
) {
  const numbers = steps.map(({ step }) => step).filter((step) => typeof step === 'number')
  if (numbers.some((number, at) => at > 0 && number <= numbers[at - 1]!)) {
    refuse('The steps run in the order of the list. Put them in that order, and leave `step` out.')
  }
  const known = new Map<string, Fields>(
    stored.map((step) => [step.promptId, promptSetStepOutput(step)]),
  )
  return steps.map(({ promptId, includeStep, includeName, ...rest }) => {
    const other = Object.keys(rest).find((field) => !TOLD_OF_STEPS.includes(field))
    if (other) refuse(`A step has no field \`${other}\`, so nothing was saved.`)
    const now = known.get(promptId)
    for (const field of ['name', 'description', 'kind']) {
      if (now && rest[field] !== undefined && rest[field] !== now[field]) {
        refuse(`The ${field} of a step is that of its prompt. Change the prompt itself.`)
      }
    }
    return { promptId, includeStep, includeName }
  })
}

function refuse(message: string): never {
  throw new LibraryToolError(400, message)
}
