/*
 * Checks what is sent to make or change a prompt, Skill, document or prompt set, and types what is
 * returned when one is resolved or restored. One list of fields serves both new prompts and
 * patches. A new prompt also has to pass the rules between fields, which depend on its format; a
 * patch has no format, so it is checked field by field. Prompts given as code have their own list,
 * without format or steps.
 */
import { z } from 'zod'
import type { Prompt, PromptFormat, PromptSetStep } from '../items.ts'
import type { CharLimitStatus } from '../text/blocks.ts'
import type { PromptKindLabelId } from '../text/categories.ts'
import type { PromptSetStepStatus } from '../text/promptSets.ts'
import { PROMPT_SET_MAX_STEPS } from '../text/promptSets.ts'
import type { ResolvedText } from '../text/variables.ts'
import {
  itemIdSchema,
  optionalNullableString,
  PromptFormatSchema,
  PromptOrSkillSchema,
  ratingSchema,
  SaveModeSchema,
} from './items.ts'
import type { ResolvedSkill } from './skills.ts'
import { SkillFieldsSchema, SkillFilesSchema } from './skills.ts'

const MARKDOWN_SKILL_MESSAGE = "A Markdown document can't have Skill fields."
export const MARKDOWN_FILES_MESSAGE = "A Markdown document can't have files."
export const KIND_ONLY_ON_PROMPT_MESSAGE =
  'kind is only for a prompt (format "standard"): a document or a prompt set is what its format says.'
export const PROMPT_IDS_ONLY_ON_SET_MESSAGE = 'promptIds is only for a prompt set (format "set").'
export const PROMPT_STEPS_ONE_WAY_MESSAGE =
  'Send the steps as promptSteps or as promptIds, not both.'
export const PROMPT_SET_SHAPE_MESSAGE =
  'A prompt set is saved as dynamic, with its steps in promptIds and no text, blocks, Skill fields or files of its own.'
/**
 * Names the number itself while the limit comes from `PROMPT_SET_MAX_STEPS`, so the two have to
 * change together.
 */
const TOO_MANY_STEPS = 'A prompt set holds up to 50 steps.'

const PromptSetStepsSchema = z.array(itemIdSchema).max(PROMPT_SET_MAX_STEPS, TOO_MANY_STEPS)

/**
 * The longer way to give the steps, with choices for each. A choice left out stays undefined here,
 * and the same prompt may occur more than once.
 */
const PromptSetStepChoicesSchema = z
  .array(
    z.strictObject({
      promptId: itemIdSchema,
      includeStep: z.boolean().optional(),
      includeName: z.boolean().optional(),
    }),
  )
  .max(PROMPT_SET_MAX_STEPS, TOO_MANY_STEPS)

export const BlockReferenceSchema = z.strictObject({
  blockId: z.string().min(1),
  includeName: z.boolean(),
  includeType: z.boolean(),
})

/**
 * Only rules about single fields belong here, because the patch is derived from this list. A rule
 * between fields goes into `PromptInputSchema`.
 */
const PromptFieldsSchema = z.strictObject({
  name: z.string().min(1),
  description: z.string(),
  promptType: z.string().min(1).optional(), // the older name of the category
  category: z.string().optional(),
  kind: PromptOrSkillSchema.optional(),
  tags: z.array(z.string()),
  saveMode: SaveModeSchema,
  format: PromptFormatSchema.optional(),
  staticText: z.string().optional(),
  blockRefs: z.array(BlockReferenceSchema).optional(),
  promptIds: PromptSetStepsSchema.optional(),
  promptSteps: PromptSetStepChoicesSchema.optional(),
  skill: SkillFieldsSchema.nullable().optional(),
  files: SkillFilesSchema.optional(),
  folderId: optionalNullableString,
  maxCharCount: z.int().positive().nullable().optional(),
  rating: ratingSchema,
  favorite: z.boolean().optional(),
})

/**
 * One body can collect several issues, and they are reported in the order of these checks. Moving
 * one changes which message comes first.
 */
export const PromptInputSchema = PromptFieldsSchema.superRefine((prompt, context) => {
  // A missing format counts as standard, so a Skill can be sent with `kind` alone. The default
  // serves these checks only and isn't written into the result.
  const { format = 'standard', kind, skill, files, promptIds, promptSteps } = prompt
  const refuse = (field: keyof typeof prompt, message: string) =>
    context.addIssue({ code: 'custom', path: [field], message })

  if (kind && format !== 'standard') refuse('kind', KIND_ONLY_ON_PROMPT_MESSAGE)
  // A null `skill` passes, as it says that there is none.
  if (format === 'markdown' && skill) refuse('skill', MARKDOWN_SKILL_MESSAGE)
  // An empty list is refused too, since an array is truthy even without members.
  if (format === 'markdown' && files) refuse('files', MARKDOWN_FILES_MESSAGE)
  // Here again an empty list counts as sent. The issue is placed on `promptIds` even if the body
  // had only `promptSteps`.
  if (format !== 'set' && (promptIds || promptSteps)) {
    refuse('promptIds', PROMPT_IDS_ONLY_ON_SET_MESSAGE)
  }
  // Applies to every format: a standard prompt with both lists gets this issue in addition to the
  // one above.
  if (promptIds && promptSteps) refuse('promptSteps', PROMPT_STEPS_ONE_WAY_MESSAGE)
  if (format === 'set' && !isSetShaped(prompt)) refuse('format', PROMPT_SET_SHAPE_MESSAGE)
})
export type PromptInput = z.infer<typeof PromptInputSchema>

/**
 * Says whether a set is dynamic and has no content of its own. The steps aren't looked at, so a
 * set without any passes.
 */
function isSetShaped(prompt: z.infer<typeof PromptFieldsSchema>): boolean {
  const { saveMode, staticText, blockRefs = [], skill, files } = prompt
  // Emptiness is judged differently by field. An empty `staticText` counts as content, because
  // only undefined is let through, and so does an empty file list. An empty `blockRefs` or a null
  // `skill` doesn't.
  const hasOwnContent = staticText !== undefined || blockRefs.length > 0 || skill || files
  return saveMode === 'dynamic' && !hasOwnContent
}

/**
 * A patch doesn't say what the prompt is, so the library refuses what does not fit it.
 * A missing file list leaves the files alone; an empty one removes them.
 */
export const PromptPatchSchema = PromptFieldsSchema.omit({ format: true }).partial()
export type PromptPatch = z.infer<typeof PromptPatchSchema>

/** A prompt given as blocks code. */
export const PromptFromCodeInputSchema = z.strictObject({
  name: z.string().min(1),
  description: z.string(),
  promptType: z.string().min(1).optional(),
  category: z.string().optional(),
  kind: PromptOrSkillSchema.optional(),
  tags: z.array(z.string()),
  saveMode: SaveModeSchema,
  code: z.string().min(1),
  skill: SkillFieldsSchema.nullable().optional(),
  files: SkillFilesSchema.optional(),
  folderId: optionalNullableString,
  maxCharCount: z.int().positive().nullable().optional(),
})
export type PromptFromCodeInput = z.infer<typeof PromptFromCodeInputSchema>

/**
 * `Required` makes the optional members of a step definite, so a reader needn't apply defaults
 * again.
 */
export type PromptSetStepInfo = Required<PromptSetStep> & {
  /** Its position, from 1. */
  step: number
  name: string | null
  description?: string
  kind?: PromptKindLabelId
  status?: PromptSetStepStatus
}

/** A prompt as it is copied, with all that the person should know or fill in first. */
export type ResolvedPrompt = ResolvedText & {
  /** Ids of archived blocks, one for each reference. */
  archived?: string[]
  removed?: { id: string; name: string | null }[]
  /** `libraryId` is null for a block that only another computer has. */
  unavailable?: { id: string; libraryId: string | null }[]
  steps?: PromptSetStepInfo[]
  skill?: ResolvedSkill
  maxCharCount: number | null
  format: PromptFormat
  charLimit?: CharLimitStatus
}

export type PromptRestoreResult = {
  prompt: Prompt
  skippedEmbeddedBlocks: { id: string; name: string }[]
  skippedFiles: { id: string; path: string }[]
}
