/**
 * The text of a prompt set: every step's text, one after another, each under an
 * optional heading.
 */

import type { Prompt } from '../items.ts'
import { BLOCK_BREAK_MARK } from './blocks.ts'
import { isSkillType } from './categories.ts'
import { readingKey } from './readingKey.ts'
import {
  FilledTextTooLongError,
  MAX_FILLED_LENGTH,
  type MarkdownText,
  type ResolvedText,
  type RuntimeVariable,
} from './variables.ts'
import { mergeNames } from './variableUsage.ts'

export const PROMPT_SET_MAX_STEPS = 50

/** Tells an AI app how to run a set. */
export const PROMPT_SET_HOW_TO_RUN =
  'Run the steps in order. For each step, call resolve_prompt with its promptId (with `values` when it asks for any), do what the text says, and carry each answer into the next step. Skip a step marked removed or unavailable.'

/** Archived steps are still used; the other two leave a placeholder. */
export type PromptSetStepStatus = 'archived' | 'removed' | 'unavailable'

export const PROMPT_SET_STATUS_WORDS: Readonly<Record<PromptSetStepStatus, string>> = {
  archived: 'Archived',
  removed: 'Removed',
  unavailable: 'Unavailable',
}

type PromptSetStepIncludes = { includeStep: boolean; includeName: boolean }

/** What a step's heading shows; each is on unless the step stores it as off. */
export function promptSetStepIncludes(
  step: Partial<PromptSetStepIncludes> | null | undefined,
): PromptSetStepIncludes {
  return { includeStep: step?.includeStep !== false, includeName: step?.includeName !== false }
}

/** The heading line of a step, numbered from 1; empty when it shows none. */
export function promptSetStepHeading(
  number: number,
  name: string | null,
  { includeStep, includeName }: PromptSetStepIncludes,
): string {
  const shown: string[] = []
  if (includeStep) shown.push(`Step ${number}`)
  if (includeName && name) shown.push(name)
  return shown.length > 0 ? `## ${shown.join(': ')}` : ''
}

export type PromptSetSection = { heading: string } & Pick<
  ResolvedText,
  'text' | 'template' | 'preview'
>

export function joinPromptSetSections(
  sections: readonly PromptSetSection[],
  wantsTemplate: boolean,
): MarkdownText & { preview: MarkdownText } {
  const previews = sections.map((section) => ({ ...section, ...section.preview }))
  return {
    ...joinSections(sections, wantsTemplate, '\n\n'),
    preview: joinSections(previews, wantsTemplate, `\n\n${BLOCK_BREAK_MARK}`),
  }
}

function joinSections(
  sections: readonly PromptSetSection[],
  wantsTemplate: boolean,
  border: string,
): MarkdownText {
  const length = sections.reduce((sum, { text }) => sum + text.length, 0)
  if (length > MAX_FILLED_LENGTH) throw new FilledTextTooLongError()

  const leads = sections.map(({ heading }) => (heading === '' ? '' : `${heading}\n\n`))
  const text = sections.map((section, index) => leads[index] + section.text).join(border)
  if (!wantsTemplate) return { text }
  const template = sections.flatMap((section, index) => [
    (index > 0 ? border : '') + leads[index],
    ...(section.template ?? [section.text]),
  ])
  return { text, template }
}

/** Stands in for the text of a step whose prompt can't be used. */
export function promptSetPlaceholder(
  status: 'removed' | 'unavailable',
  name: string | null,
): string {
  if (status === 'unavailable') return '[Prompt unavailable]'
  return name ? `[Prompt removed: ${name}]` : '[Prompt removed]'
}

type StepCandidate = Pick<Prompt, 'name' | 'format' | 'promptType' | 'archivedAt' | 'libraryId'>

/** Why a prompt can't become a step of a set in this library, or null. */
export function promptSetStepProblem(
  prompt: StepCandidate,
  libraryId: string | null,
): string | null {
  const name = `"${prompt.name}"`
  if (prompt.format === 'set') return `${name} is a prompt set. A set can't hold another set.`
  if (prompt.format === 'markdown') {
    return `${name} is a document. A prompt set holds prompts only.`
  }
  if (isSkillType(prompt.promptType)) {
    return `${name} is a Skill. A prompt set holds prompts only.`
  }
  if (prompt.archivedAt !== null) return `${name} is archived. Restore it first.`
  if (libraryId !== null && prompt.libraryId !== libraryId) {
    return `${name} is in another library. A prompt set can only use prompts from its own library.`
  }
  return null
}

export function canBePromptSetStep(prompt: StepCandidate, libraryId: string | null): boolean {
  return promptSetStepProblem(prompt, libraryId) === null
}

/** The sets that use each prompt, by prompt id, in the order of the list. */
export function promptSetsUsing(
  prompts: readonly Pick<Prompt, 'id' | 'name' | 'format' | 'promptIds'>[],
): Map<string, { id: string; name: string }[]> {
  const setsOf = new Map<string, { id: string; name: string }[]>()
  for (const { id, name, format, promptIds } of prompts) {
    if (format !== 'set') continue
    for (const promptId of new Set(promptIds)) {
      const sets = setsOf.get(promptId)
      if (sets) sets.push({ id, name })
      else setsOf.set(promptId, [{ id, name }])
    }
  }
  return setsOf
}

type PreviewText = Pick<ResolvedText, 'text' | 'template' | 'preview' | 'runtime' | 'unresolved'>

/** A step of a set that is being built; `result` is null until its text has been read. */
type PromptSetPreviewStep = PromptSetStepIncludes & {
  name: string | null
  status: PromptSetStepStatus | null
  result: PreviewText | null
}

export function previewPromptSet(steps: readonly PromptSetPreviewStep[]): PreviewText {
  const sections = steps.map((step, index): PromptSetSection => {
    const heading = promptSetStepHeading(index + 1, step.name, step)
    if (step.status === 'removed' || step.status === 'unavailable') {
      return { heading, text: promptSetPlaceholder(step.status, step.name) }
    }
    const { text = '', template, preview } = step.result ?? {}
    return { heading, text, template, preview }
  })
  const results = steps.flatMap((step) => step.result ?? [])
  const runtime = mergeRuntimeVariables(...results.map((result) => result.runtime))
  return {
    ...joinPromptSetSections(sections, runtime.length > 0),
    runtime,
    unresolved: mergeNames(...results.map((result) => result.unresolved)),
  }
}

/** Each ask-each-time variable of the steps once: one answer serves every step. */
export function mergeRuntimeVariables(
  ...lists: readonly (readonly RuntimeVariable[])[]
): RuntimeVariable[] {
  const merged = new Map<string, RuntimeVariable>()
  for (const variable of lists.flat()) {
    const key = readingKey(variable.name)
    if (!merged.has(key)) merged.set(key, variable)
  }
  return [...merged.values()]
}
