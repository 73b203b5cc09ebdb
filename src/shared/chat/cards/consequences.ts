/** What changes along with what a call sends, by the rules of the library. */
import type { Prompt } from '../../items.ts'
import { textsOf } from '../../json/textsOf.ts'
import { type PromptLabelFields, resolvePromptLabels } from '../../text/categories.ts'
import type { ToolArguments } from '../words/arguments.ts'
import type { Fields } from './CardReader.ts'

/** `stored` is the item so far: null where it can't be read, and empty for a new one. */
export function withConsequences(args: ToolArguments, stored: Fields | null): ToolArguments {
  if (!stored) return args
  const sent = args.promptType === undefined ? args : withLabels(args, stored)
  const isChanged = (field: string) =>
    sent[field] !== undefined && stored[field] !== undefined && sent[field] !== stored[field]
  return {
    // A prompt has a text or blocks: what comes takes the place of the other. Code tells it itself.
    ...(isChanged('saveMode') &&
      !sent.code && { [sent.saveMode === 'static' ? 'blockRefs' : 'staticText']: null }),
    // The limit of a prompt isn't that of a Skill.
    ...(isChanged('kind') && { maxCharCount: null }),
    ...(sent.choices !== undefined && { choiceLabels: labelsKept(sent.choices, stored) }),
    ...sent,
  }
}

/** The older name of the category also says whether it is a Skill. */
function withLabels({ promptType, ...args }: ToolArguments, stored: Fields): ToolArguments {
  const prompt = stored.promptType === undefined ? null : (stored as unknown as Prompt)
  const request = { ...args, promptType } as PromptLabelFields
  const { skill, category } = resolvePromptLabels(prompt?.format, request, prompt)
  const isStandard = (prompt?.format ?? args.format ?? 'standard') === 'standard'
  const kind = skill ? 'skill' : prompt && 'prompt'
  return { ...args, category, ...(isStandard && kind && { kind }) }
}

/** A value of a list takes its label along. */
function labelsKept(choices: unknown, stored: Fields): string[] {
  const labels = textsOf(stored.choiceLabels)
  const known = new Map(textsOf(stored.choices).map((value, place) => [value, labels[place]]))
  const kept = textsOf(choices).map((value) => known.get(value) ?? '')
  return kept.some((label) => label !== '') ? kept : []
}
