import { cutText } from '../../cutText.ts'
import { isPlainObject } from '../../isPlainObject.ts'
import { AI_INSTRUCTIONS_DEFAULT_VERSION } from './cloudDefaults.ts'
import { clampVersion } from './shippedSets.ts'

export const AI_SUGGESTION_IDS = ['suggestion.1', 'suggestion.2', 'suggestion.3'] as const

type AiSuggestionId = (typeof AI_SUGGESTION_IDS)[number]

export const AI_SUGGESTION_LABEL_MAX = 40
export const AI_SUGGESTION_INSTRUCTION_MAX = 300

/** A quick suggestion of the AI assist button, not offered while one of its texts is blank. */
export type AiSuggestion = {
  id: AiSuggestionId
  label: string
  instruction: string
  /** The version of the built-in suggestions that this one is based on. */
  defaultVersion: number
  userModified: boolean
}

type AiSuggestionTexts = Pick<AiSuggestion, 'id' | 'label' | 'instruction'>

type AiSuggestionDefault = {
  id: AiSuggestionId
  /** The version of the built-in suggestions in which this one last changed. */
  since: number
  label: string
  instruction: string
}

export const AI_SUGGESTION_DEFAULTS: readonly AiSuggestionDefault[] = [
  {
    id: 'suggestion.1',
    since: 1,
    label: 'Tighten this',
    instruction:
      'Make this shorter while keeping the same meaning. Cut filler and repetition, and keep every detail that matters.',
  },
  {
    id: 'suggestion.2',
    since: 1,
    label: 'Make this clearer',
    instruction:
      'Rewrite this in plain, direct language that is easy to follow. Keep the same structure and the same meaning.',
  },
  {
    id: 'suggestion.3',
    since: 1,
    label: 'Strengthen this',
    instruction:
      'Make this more specific. Add what is missing for this kind of block or prompt, without changing what it is for.',
  },
]

function isSuggestionId(value: unknown): value is AiSuggestionId {
  return (AI_SUGGESTION_IDS as readonly unknown[]).includes(value)
}

export function aiSuggestionDefault(id: string): AiSuggestionDefault {
  const found = AI_SUGGESTION_DEFAULTS.find((suggestion) => suggestion.id === id)
  if (!found) throw new Error(`Unknown AI suggestion: ${id}`)
  return found
}

export function suggestionFromDefault(builtIn: AiSuggestionDefault): AiSuggestion {
  return {
    id: builtIn.id,
    label: builtIn.label,
    instruction: builtIn.instruction,
    defaultVersion: AI_INSTRUCTIONS_DEFAULT_VERSION,
    userModified: false,
  }
}

export function resetAiSuggestion(suggestion: AiSuggestion): AiSuggestion {
  return suggestionFromDefault(aiSuggestionDefault(suggestion.id))
}

function cleanSuggestionLabel(text: string): string {
  return cutText(onOneLine(text), AI_SUGGESTION_LABEL_MAX)
}

function cleanSuggestionInstruction(text: string): string {
  return cutText(onOneLine(text), AI_SUGGESTION_INSTRUCTION_MAX)
}

function suggestionDiffers(suggestion: AiSuggestionTexts, builtIn: AiSuggestionDefault): boolean {
  return suggestion.label !== builtIn.label || suggestion.instruction !== builtIn.instruction
}

/** Whether a suggestion that the person changed has a newer built-in one to offer. */
export function hasNewerSuggestionDefault(suggestion: AiSuggestion): boolean {
  return (
    suggestion.userModified && suggestion.defaultVersion < aiSuggestionDefault(suggestion.id).since
  )
}

/** Every suggestion, whatever was stored: one that the person changed, or the built-in one. */
export function normalizeSuggestions(stored: unknown): AiSuggestion[] {
  const elements = Array.isArray(stored) ? stored.filter(isPlainObject) : []
  return AI_SUGGESTION_DEFAULTS.map((builtIn) => {
    const found = elements.find((element) => element.id === builtIn.id)
    if (found?.userModified !== true || !hasSuggestionTexts(found)) {
      return suggestionFromDefault(builtIn)
    }
    return {
      id: builtIn.id,
      label: cleanSuggestionLabel(found.label),
      instruction: cleanSuggestionInstruction(found.instruction),
      defaultVersion: clampVersion(found.defaultVersion),
      userModified: true,
    }
  })
}

/** A suggestion of a set about to be saved; whatever else stands in its place is left alone. */
export function markSuggestion(given: unknown): unknown {
  if (!isPlainObject(given) || !isSuggestionId(given.id) || !hasSuggestionTexts(given)) return given
  return editedSuggestion({ ...given, id: given.id })
}

/** A suggestion as the person wrote it: on one line, and marked when it isn't the built-in one. */
export function editedSuggestion<Given extends AiSuggestionTexts>(suggestion: Given) {
  const cleaned = {
    ...suggestion,
    label: cleanSuggestionLabel(suggestion.label),
    instruction: cleanSuggestionInstruction(suggestion.instruction),
  }
  return {
    ...cleaned,
    userModified: suggestionDiffers(cleaned, aiSuggestionDefault(suggestion.id)),
  }
}

function hasSuggestionTexts(
  element: Record<string, unknown>,
): element is Record<string, unknown> & { label: string; instruction: string } {
  return typeof element.label === 'string' && typeof element.instruction === 'string'
}

function onOneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}
