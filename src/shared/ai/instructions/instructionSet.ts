/**
 * The person's editable copy of every text that the application sends to a model:
 * the setting `aiInstructions`.
 *
 * A text that the person never changed is rebuilt from the built-in one at every
 * read, so a newer built-in text reaches it by itself. A changed text is kept, with
 * the version of the built-in texts that it is based on: once that text is newer,
 * the settings offer it.
 */
import { cutText } from '../../cutText.ts'
import { isPlainObject } from '../../isPlainObject.ts'
import { AI_PROVIDER_IDS } from '../providers.ts'
import { AI_INSTRUCTION_DEFAULTS } from './cloudDefaults.ts'
import { type AiInstructionScope, isInstructionId, isScope } from './ids.ts'
import {
  AI_INSTRUCTION_TEXT_LIMIT,
  type ChatLimits,
  clampLocalAnswerTokens,
  clampLocalTemperature,
  clampThreshold,
  DEFAULT_BRIEF_THRESHOLD,
  DEFAULT_CHAT_LIMITS,
  DEFAULT_LOCAL_ANSWER_TOKENS,
  DEFAULT_LOCAL_TEMPERATURE,
  DEFAULT_OWN_EXAMPLES,
  normalizeChatLimits,
  normalizeOwnExamples,
  type OwnExamplesSettings,
} from './ranges.ts'
import {
  type AiInstructionEntry,
  aiInstructionDefaultFor,
  clampVersion,
  defaultsFor,
  fromDefault,
  isShippedSetScope,
  shippedEntries,
} from './shippedSets.ts'
import {
  AI_SUGGESTION_DEFAULTS,
  type AiSuggestion,
  markSuggestion,
  normalizeSuggestions,
  suggestionFromDefault,
} from './suggestions.ts'

/** The tag of an exported instructions file. */
export const AI_INSTRUCTIONS_FILE_FORMAT = 'brindlewick/ai-instructions/v1'

export type AiInstructionSet = {
  /** A shorter text, sent without an instruction, is a brief to write from. */
  briefThreshold: number
  /** One entry for every instruction in every scope of the set. */
  entries: AiInstructionEntry[]
  suggestions: AiSuggestion[]
  ownExamples: OwnExamplesSettings
  localAnswerTokens: number
  localTemperature: number
  chatLimits: ChatLimits
}

export function defaultAiInstructionSet(): AiInstructionSet {
  return {
    briefThreshold: DEFAULT_BRIEF_THRESHOLD,
    entries: [
      ...AI_INSTRUCTION_DEFAULTS.map((builtIn) => fromDefault(builtIn, 'default')),
      ...shippedEntries(),
    ],
    suggestions: AI_SUGGESTION_DEFAULTS.map(suggestionFromDefault),
    ownExamples: { ...DEFAULT_OWN_EXAMPLES },
    localAnswerTokens: DEFAULT_LOCAL_ANSWER_TOKENS,
    localTemperature: DEFAULT_LOCAL_TEMPERATURE,
    chatLimits: { ...DEFAULT_CHAT_LIMITS },
  }
}

/** A whole, usable set from whatever was stored. */
export function normalizeAiInstructionSet(stored: unknown): AiInstructionSet {
  const set = isPlainObject(stored) ? stored : {}
  const entries = listOf(set.entries).filter(isPlainObject)
  const providerScopes = AI_PROVIDER_IDS.filter(
    (id) => isShippedSetScope(id) || entries.some((entry) => entry.scope === id),
  )
  return {
    briefThreshold: clampThreshold(set.briefThreshold),
    entries: [
      ...normalizeScope(entries, 'default'),
      ...providerScopes.flatMap((scope) => normalizeScope(entries, scope)),
    ],
    suggestions: normalizeSuggestions(set.suggestions),
    ownExamples: normalizeOwnExamples(set.ownExamples),
    localAnswerTokens: clampLocalAnswerTokens(set.localAnswerTokens),
    localTemperature: clampLocalTemperature(set.localTemperature),
    chatLimits: normalizeChatLimits(set.chatLimits),
  }
}

/**
 * The set as it is stored. Whether the person changed a text is worked out here,
 * from the text, and never taken from the caller.
 */
export function prepareAiInstructionSetForSave(given: unknown): AiInstructionSet {
  const set = isPlainObject(given) ? given : {}
  return normalizeAiInstructionSet({
    ...set,
    entries: listOf(set.entries).map(markEntry),
    suggestions: listOf(set.suggestions).map(markSuggestion),
  })
}

/** All instructions of a scope: the person's text where they changed it, or the built-in one. */
function normalizeScope(
  stored: readonly unknown[],
  scope: AiInstructionScope,
): AiInstructionEntry[] {
  const elements = stored.filter(isPlainObject).filter((element) => element.scope === scope)
  return defaultsFor(scope).map((builtIn) => {
    const entry = fromDefault(builtIn, scope)
    const found = elements.find((element) => element.id === builtIn.id)
    if (found?.userModified !== true || typeof found.text !== 'string') return entry
    return {
      ...entry,
      text: cutText(found.text, AI_INSTRUCTION_TEXT_LIMIT),
      defaultVersion: clampVersion(found.defaultVersion, scope),
      userModified: true,
    }
  })
}

/** The scopes that a set holds, every provider's first. */
export function aiInstructionScopes(set: AiInstructionSet): AiInstructionScope[] {
  const present = new Set(set.entries.map((entry) => entry.scope))
  return ['default', ...AI_PROVIDER_IDS.filter((id) => present.has(id))]
}

/** Whether a text that the person changed has a newer built-in one to offer. */
export function hasNewerDefault(entry: AiInstructionEntry): boolean {
  const builtIn = aiInstructionDefaultFor(entry.id, entry.scope)
  return entry.userModified && entry.defaultVersion < builtIn.since
}

export function resetAiInstruction(entry: AiInstructionEntry): AiInstructionEntry {
  return fromDefault(aiInstructionDefaultFor(entry.id, entry.scope), entry.scope)
}

/** The suggestions that the AI assist button offers. */
export function visibleAiSuggestions(set: AiInstructionSet): AiSuggestion[] {
  return set.suggestions.filter(
    ({ label, instruction }) => label.trim() !== '' && instruction.trim() !== '',
  )
}

function markEntry(entry: unknown): unknown {
  if (!isPlainObject(entry) || !isInstructionId(entry.id) || !isScope(entry.scope)) return entry
  if (typeof entry.text !== 'string') return entry
  const builtIn = aiInstructionDefaultFor(entry.id, entry.scope)
  return { ...entry, userModified: entry.text !== builtIn.text }
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}
