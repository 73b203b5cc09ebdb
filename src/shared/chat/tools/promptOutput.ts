// What a model gets of a prompt: never a text in which a default was used without the person's
// word, and always what to do next.

import type { Prompt } from '../../items.ts'
import { textsOf } from '../../json/textsOf.ts'
import type { PromptSetStepInfo, ResolvedPrompt } from '../../schemas/prompts.ts'
import { PROMPT_KIND_WORDS } from '../../text/categories.ts'
import { listWords } from '../../text/listWords.ts'
import { markdownFilename } from '../../text/markdownFilename.ts'
import { argumentsOf } from '../words/arguments.ts'

export const PROMPT_SET_RESOLVE_NOTE =
  'This is a prompt set: `text` is every step in order. To run it step by step, call get_prompt_set.'

type RuntimeVariable = ResolvedPrompt['runtime'][number]

export function resolvePromptOutput({
  template: _template,
  runtime,
  missing,
  maxCharCount: _limit,
  charLimit,
  ...rest
}: Omit<ResolvedPrompt, 'steps'> & { template?: unknown }) {
  if (missing.length > 0) {
    const needsInput = runtime.filter(({ name }) => missing.includes(name))
    return { needsInput, message: needsInputMessage(needsInput) }
  }
  if (!charLimit) return rest
  const { characters, over, limit } = charLimit
  const warning = `The text is ${grouped(characters)} characters, ${grouped(over)} over this prompt's ${grouped(limit)}-character limit. It is returned in full.`
  return { ...rest, charLimit, warning }
}

export function needsInputMessage(variables: readonly RuntimeVariable[]): string {
  const named = (group: readonly RuntimeVariable[]) =>
    group.map(({ name }) => `"${name}"`).join(', ')
  const open = variables.filter(({ hasDefault }) => !hasDefault)
  const withDefault = variables.filter(({ hasDefault }) => hasDefault)
  const picked = variables.filter(({ choices }) => choices)
  const strict = picked.filter(({ choicesOnly }) => choicesOnly)
  const loose = picked.filter(({ choicesOnly }) => !choicesOnly)
  const sentences = ['This prompt asks for some values each time it is used.']
  if (open.length > 0) sentences.push(`Ask the user for: ${named(open)}.`)
  if (withDefault.length > 0) {
    const have = withDefault.length === 1 ? 'has a default' : 'have defaults'
    sentences.push(
      `${named(withDefault)} ${have} (see \`default\`): confirm with the user or replace.`,
    )
  }
  if (strict.length > 0) {
    sentences.push(
      `${named(strict)} must be one of the values in \`choices\`: offer those to the user.`,
    )
  }
  if (loose.length > 0) {
    const have = loose.length === 1 ? 'has' : 'have'
    sentences.push(
      `${named(loose)} ${have} suggested values in \`choices\`: offer them, though the user may give another value.`,
    )
  }
  if (variables.some(({ choiceLabels }) => choiceLabels)) {
    sentences.push(
      '`choiceLabels` names each value in `choices`, in the same order: show the labels to help the user pick, and send the value, never the label.',
    )
  }
  const defaults = withDefault.length > 0 ? ', or `useDefaults: true` to accept the defaults' : ''
  sentences.push(
    `Then call resolve_prompt again with the same id and \`values\` (variable name to text)${defaults}.`,
  )
  return sentences.join(' ')
}

/** For the answer to a save: whoever uses the item would get the braces, or nothing in their place. */
export function noteOnUnfilled(answer: unknown): string | null {
  const saved = argumentsOf(answer)
  // A moved prompt comes with its blocks.
  const { unresolvedVariables, name, value, runtime } = argumentsOf(saved.prompt ?? saved)
  const isEmptyVariable = value === '' && runtime === false
  const names = textsOf(isEmptyVariable ? [name] : unresolvedVariables)
  if (names.length === 0) return null
  const them = listWords(names.map((name) => `{{${name}}}`))
  return `Nothing fills ${them} yet. It takes a variable of that name with a value, or with \`runtime\` true, which asks the person each time: use create_variable or update_variable. Variables of a team's library are made by the person.`
}

const MARKS = { removed: 'missing', archived: 'archived', unavailable: 'unavailable' } as const

export function promptSetStepOutput(step: PromptSetStepInfo) {
  const { promptId, name, includeStep, includeName, description, kind, status } = step
  return {
    step: step.step,
    promptId,
    name,
    includeStep,
    includeName,
    ...(description && { description }),
    ...(kind && { kind: PROMPT_KIND_WORDS[kind] }),
    ...(status && { [MARKS[status]]: true }),
  }
}

/** A document is written to a file: its name comes along. */
export function withMarkdownFilename(prompt: Prompt): Prompt & { filename?: string } {
  if (prompt.format !== 'markdown') return prompt
  return { ...prompt, filename: markdownFilename(prompt.name) }
}

function grouped(count: number): string {
  return count.toLocaleString('en-US')
}
