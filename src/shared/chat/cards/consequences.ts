/** What changes along with what a call sends, by the rules of the library. */
import { textsOf } from '../../json/textsOf.ts'
import type { ToolArguments } from '../words/arguments.ts'
import type { Fields } from './CardReader.ts'

/** `stored` is the item so far, and empty for a new one. */
export function withConsequences(sent: ToolArguments, stored: Fields): ToolArguments {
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

/** A value of a list takes its label along. */
function labelsKept(choices: unknown, stored: Fields): string[] {
  const labels = textsOf(stored.choiceLabels)
  const known = new Map(textsOf(stored.choices).map((value, place) => [value, labels[place]]))
  const kept = textsOf(choices).map((value) => known.get(value) ?? '')
  return kept.some((label) => label !== '') ? kept : []
}
