/** Blocks and prompts as evaluations read them: as they read in use, with their variables as written and filled in. */

import { aiAssistTextLimit } from '../../shared/ai/limits.ts'
import { evaluatedText } from '../../shared/ai/requests/assistRequest.ts'
import type { AiEvaluationTarget } from '../../shared/ai/targets.ts'
import { AppError } from '../../shared/errors.ts'
import type { EntityType, Prompt } from '../../shared/items.ts'
import { writtenText } from '../../shared/markdown/writtenText.ts'
import type { EvaluationItem } from '../../shared/schemas/ai.ts'
import { buildSkillMd } from '../../shared/skills/writeSkill.ts'
import { composeRenderedText } from '../../shared/text/blocks.ts'
import { stripComments } from '../../shared/text/comments.ts'
import { joinPromptSetSections } from '../../shared/text/promptSets.ts'
import { resolveVariables } from '../../shared/text/variables.ts'
import { isLibraryVisible } from '../storage/libraries.ts'
import { readBlockFormat } from '../storage/settings.ts'
import { getBlock } from './blocks/blocks.ts'
import { libraryOfItem } from './libraryOfItem.ts'
import {
  type ComposedBlocks,
  composeDynamicBlocks,
  promptSetSections,
  promptSetSteps,
  skillBuildInput,
} from './prompts/composition.ts'
import { getPrompt } from './prompts/prompts.ts'
import { resolvePromptText, variablesIn } from './prompts/resolve.ts'
import { assertReadable } from './unreadable.ts'

/**
 * An item before its variables are filled in. The readers below return this and itemToEvaluate
 * adds filledText, so a set can read its steps with the same function and fill nothing.
 */
type WrittenItem = Omit<EvaluationItem, 'filledText'>

/** Refused when there is nothing or too much to read: only the privacy check reads the values of variables. */
export function itemToEvaluate(
  type: EntityType,
  id: string,
  target: AiEvaluationTarget = 'grade',
): EvaluationItem {
  // The library is found from the id. An item without one, one in a library that isn't visible and
  // one that its reader can't find all end in the same 404.
  const libraryId = libraryOfItem(type, id)
  const read = type === 'block' ? blockForEvaluation : promptForEvaluation
  const item = libraryId !== null && isLibraryVisible(libraryId) ? read(id, libraryId) : null
  if (!item || libraryId === null) {
    throw new AppError(404, type === 'block' ? 'Block not found' : 'Prompt not found')
  }

  const noun = nounOf(item.kind)
  if (item.text.trim() === '') {
    throw new AppError(400, `This ${noun} has no text to evaluate yet.`)
  }
  // A block's variables are filled straight into its written text. A prompt is resolved anew from
  // its id; where that gives null, the written text stands in.
  const filledText =
    type === 'block'
      ? resolveVariables(item.text, variablesIn(item.text, libraryId)).text
      : (resolvePromptText(id, libraryId)?.text ?? item.text)
  const limit = aiAssistTextLimit(target, item.kind)
  // Measured on what evaluatedText gives for this target, not on item.text alone. A text of
  // exactly the limit passes.
  if (evaluatedText(target, { ...item, filledText }).length > limit) {
    const characters = limit.toLocaleString('en')
    throw new AppError(
      400,
      `This ${noun} is too long to evaluate: AI assist works on text up to ${characters} characters.`,
    )
  }
  return { ...item, filledText }
}

/** Null when the library has no such block. */
export function blockForEvaluation(id: string, libraryId: string): WrittenItem | null {
  const block = getBlock(id, libraryId)
  if (!block) return null
  assertReadable(block)
  const { name, type, content } = block
  // Comments go first, so that a block with nothing else in it can be refused by itemToEvaluate as
  // having no text.
  return {
    kind: 'block',
    name,
    blockType: type,
    text: writtenText(stripComments(content)),
    blocks: [],
  }
}

/** Null when the library has no such prompt. `asStep`: as a set has it. */
export function promptForEvaluation(
  id: string,
  libraryId: string,
  asStep = false,
): WrittenItem | null {
  const prompt = getPrompt(id, libraryId)
  if (!prompt) return null
  assertReadable(prompt)
  return { name: prompt.name, blockType: '', ...contentOf(prompt, asStep) }
}

type Content = Pick<WrittenItem, 'kind' | 'text' | 'blocks'>

/**
 * Format is looked at before kind and saveMode: a Markdown document gives its stored text
 * untouched, comments included, and a set is joined from its steps. Only the other prompts are
 * split into static and dynamic, and only dynamic ones list blocks.
 */
function contentOf(prompt: Prompt, asStep: boolean): Content {
  const { format, libraryId, staticText = '' } = prompt
  if (format === 'markdown') return { kind: 'markdownDoc', text: staticText, blocks: [] }
  if (format === 'set') return { kind: 'staticPrompt', text: setText(prompt), blocks: [] }
  const isSkill = prompt.kind === 'skill'
  if (prompt.saveMode === 'static') {
    const instructions = stripComments(staticText)
    // On its own, a static skill gives its whole file; as a step of a set, just its instructions.
    // Neither goes through writtenText, as an ordinary static prompt does.
    const whole = isSkill && !asStep ? skillText(prompt, null) : instructions
    return { kind: 'staticPrompt', text: isSkill ? whole : writtenText(whole), blocks: [] }
  }
  // Composed once, so that the joined text and the list of blocks come from the same blocks.
  const composed = composeDynamicBlocks(prompt, libraryId)
  const { blocks } = composed
  return {
    kind: 'dynamicPrompt',
    text:
      isSkill && !asStep
        ? skillText(prompt, composed)
        : writtenText(composeRenderedText(blocks, { ...readBlockFormat(), blockBreakMarks: true })),
    blocks: blocks.map(({ type, name, content }) => ({
      type,
      name,
      text: writtenText(stripComments(content)),
    })),
  }
}

/**
 * Each step goes back through promptForEvaluation and contentOf. Passing true makes a skill among
 * them give its instructions instead of its whole file.
 */
function setText(set: Prompt): string {
  const { libraryId } = set
  const sections = promptSetSections(promptSetSteps(set, libraryId), (promptId) =>
    promptForEvaluation(promptId, libraryId, true),
  )
  return joinPromptSetSections(sections, false).text
}

/** Without a filler, every variable stays as written. */
function skillText(prompt: Prompt, composed: ComposedBlocks | null): string {
  return buildSkillMd(skillBuildInput(prompt, composed)).text
}

/**
 * Words for the error messages. A set has the kind staticPrompt, so it is called a prompt too.
 */
function nounOf(kind: EvaluationItem['kind']): string {
  if (kind === 'block') return 'block'
  return kind === 'markdownDoc' ? 'document' : 'prompt'
}
