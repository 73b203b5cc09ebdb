/** What a save makes of a prompt: the rules of its format, its labels and its character limit. */

import { randomUUID } from 'node:crypto'
import { AppError } from '../../../shared/errors.ts'
import type { PromptFormat } from '../../../shared/items.ts'
import {
  PROMPT_SET_SHAPE_MESSAGE,
  type PromptInput,
  type PromptPatch,
} from '../../../shared/schemas/prompts.ts'
import { SkillFieldsSchema } from '../../../shared/schemas/skills.ts'
import {
  SKILL_DESCRIPTION_LIMIT,
  SKILL_DESCRIPTION_STORED_MAX,
} from '../../../shared/skills/limits.ts'
import { SkillRuleError } from '../../../shared/skills/readSkill.ts'
import {
  categoryProblem,
  isSkillType,
  type PromptLabelFields,
  type PromptLabels,
  resolvePromptLabels,
} from '../../../shared/text/categories.ts'
import { getConfig } from '../../storage/config.ts'
import { normalizeMaxCharCount, normalizeRating, skillJson } from '../../storage/records.ts'
import { blockRefsJson, type StoredPrompt } from './promptRows.ts'
import { PromptSetError, promptStepsJson, stepsOfInput } from './setSteps.ts'
import { textOfKind } from './textOfKind.ts'

export class MarkdownDocumentError extends AppError {
  constructor(message: string) {
    super(400, message)
  }
}

/** A text, or a list of blocks, that the prompt has no place for as it is saved now. */
class ContentError extends AppError {
  constructor(message: string) {
    super(400, message)
  }
}

class CategoryError extends AppError {
  constructor(message: string) {
    super(400, message)
  }
}

/** The row of a new prompt. */
export function newPrompt(input: PromptInput, libraryId: string): StoredPrompt {
  const { format = 'standard', saveMode, blockRefs } = input
  assertFitsFormat(format, input)
  if (format === 'standard' && saveMode === 'dynamic' && input.staticText && !blockRefs) {
    throw new ContentError(
      'A prompt that is saved as dynamic is made of blocks (blockRefs). To save this text, send saveMode "static".',
    )
  }
  const labels = settleLabels(format, input, null)
  const now = new Date().toISOString()
  const emptyText = format === 'markdown' ? '' : null
  const prompt: StoredPrompt = {
    id: randomUUID(),
    libraryId,
    format,
    name: input.name,
    description: input.description,
    promptType: labels.promptType,
    category: labels.category,
    tags: input.tags,
    saveMode,
    staticText: saveMode === 'static' ? (input.staticText ?? emptyText) : null,
    blocksJson: saveMode === 'dynamic' ? blockRefsJson(format === 'set' ? [] : blockRefs) : null,
    stepsJson: format === 'set' ? promptStepsJson(stepsOfInput(input) ?? []) : null,
    skillJson: skillJson(input.skill),
    folderId: input.folderId ?? null,
    maxCharCount: settleCharLimit(format, input.maxCharCount, labels, null),
    rating: normalizeRating(input.rating),
    favorite: input.favorite ?? false,
    createdAt: now,
    updatedAt: now,
  }
  assertSkillFits(prompt, null)
  return prompt
}

/** The row of a prompt after a change; a prompt keeps its format. */
export function changedPrompt(stored: StoredPrompt, patch: PromptPatch): StoredPrompt {
  const { format } = stored
  assertFitsFormat(format, patch)
  assertFitsSaveMode(stored, patch)
  const labels = settleLabels(format, patch, stored)
  const steps = format === 'set' ? stepsOfInput(patch) : null
  const prompt: StoredPrompt = {
    ...stored,
    ...changedContent(stored, patch),
    name: patch.name ?? stored.name,
    description: patch.description ?? stored.description,
    promptType: labels.promptType,
    category: labels.category,
    tags: patch.tags ?? stored.tags,
    stepsJson: steps ? promptStepsJson(steps) : stored.stepsJson,
    folderId: patch.folderId === undefined ? stored.folderId : patch.folderId,
    maxCharCount: settleCharLimit(format, patch.maxCharCount, labels, stored),
    rating: patch.rating === undefined ? stored.rating : normalizeRating(patch.rating),
    favorite: patch.favorite ?? stored.favorite,
  }
  const wasSkill = isSkillType(stored.promptType)
  const { staticText } = prompt
  const isKept = staticText === stored.staticText && typeof staticText === 'string'
  if (labels.skill !== wasSkill && isKept) {
    prompt.staticText = textOfKind(staticText, labels.skill, stored.id)
  }
  assertSkillFits(prompt, stored)
  return prompt
}

/**
 * Whichever way Skill fields come in, exports and other computers must take them back. What is
 * stored already stays, so that its Skill can be saved.
 */
function assertSkillFits(next: StoredPrompt, stored: StoredPrompt | null) {
  if (next.skillJson === null) return
  if (next.skillJson !== stored?.skillJson) {
    const { error } = SkillFieldsSchema.safeParse(JSON.parse(next.skillJson))
    if (error) throw new SkillRuleError(error.issues[0].message)
  }
  const { length } = next.description
  if (length > SKILL_DESCRIPTION_STORED_MAX && next.description !== stored?.description) {
    throw new SkillRuleError(
      `The description is ${length} characters. Skills can use up to ${SKILL_DESCRIPTION_LIMIT}.`,
    )
  }
}

type Content = Pick<StoredPrompt, 'saveMode' | 'staticText' | 'blocksJson' | 'skillJson'>

/** What doesn't name a save mode has to fit the one that the prompt has: it would be dropped otherwise. */
function assertFitsSaveMode(
  { saveMode, staticText, blocksJson }: StoredPrompt,
  patch: PromptPatch,
) {
  if (patch.saveMode) return
  if (saveMode === 'dynamic' && patch.staticText && patch.staticText !== staticText) {
    throw new ContentError(
      'This prompt is made of blocks, and a text would not be kept. Change its blocks, or send saveMode "static" too, to put this text in their place.',
    )
  }
  if (
    saveMode === 'static' &&
    patch.blockRefs?.length &&
    blockRefsJson(patch.blockRefs) !== blocksJson
  ) {
    throw new ContentError(
      'This prompt is a text, and a list of blocks would not be kept. Change its text, or send saveMode "dynamic" too, to put these blocks in its place.',
    )
  }
}

function changedContent(stored: StoredPrompt, patch: PromptPatch): Content {
  const { saveMode = stored.saveMode, staticText, blockRefs, skill } = patch
  // A new save mode alone keeps what the other one has stored: the person may switch back.
  const content: Content = {
    saveMode,
    staticText: stored.staticText,
    blocksJson: stored.blocksJson,
    skillJson: stored.format === 'standard' ? stored.skillJson : null,
  }
  if (staticText !== undefined) content.staticText = saveMode === 'static' ? staticText : null
  if (blockRefs && stored.format !== 'set') {
    content.blocksJson = saveMode === 'dynamic' ? blockRefsJson(blockRefs) : null
  }
  if (skill !== undefined && stored.format === 'standard') content.skillJson = skillJson(skill)
  return content
}

function assertFitsFormat(format: PromptFormat, input: PromptPatch) {
  if (format === 'markdown') {
    if (input.saveMode === 'dynamic') {
      throw new MarkdownDocumentError('A Markdown document is always saved as static text.')
    }
    if (input.skill) {
      throw new MarkdownDocumentError("A Markdown document can't have Skill fields.")
    }
  }
  if (format !== 'set') {
    if (!input.promptIds && !input.promptSteps) return
    throw new PromptSetError('promptIds is only for a prompt set.')
  }
  const { saveMode, staticText, blockRefs = [], skill, files } = input
  if (saveMode === 'static' || staticText !== undefined || blockRefs.length > 0 || skill || files) {
    throw new PromptSetError(PROMPT_SET_SHAPE_MESSAGE)
  }
}

/** `stored` is null for a new prompt. */
function settleLabels(
  format: PromptFormat,
  input: PromptLabelFields,
  stored: StoredPrompt | null,
): PromptLabels {
  const categories = stored ? [] : getConfig().promptTypes
  const labels = resolvePromptLabels(format, input, stored, categories)
  const problem = categoryProblem(labels.category, stored?.category)
  if (problem !== null) throw new CategoryError(problem)
  return labels
}

/** A Skill's limit is for its description: no limit stays when a prompt becomes a Skill, or stops being one. */
function settleCharLimit(
  format: PromptFormat,
  given: number | null | undefined,
  { skill }: PromptLabels,
  stored: StoredPrompt | null,
): number | null {
  if (format !== 'standard') return null
  const storedLimit = stored?.maxCharCount ?? null
  const keepsKind = stored !== null && isSkillType(stored.promptType) === skill
  const limit =
    given === undefined ? (keepsKind ? storedLimit : null) : normalizeMaxCharCount(given)
  if (skill && limit !== storedLimit && limit !== null && limit > SKILL_DESCRIPTION_LIMIT) {
    throw new SkillRuleError('The description limit can be up to 1024 characters.')
  }
  return limit
}
