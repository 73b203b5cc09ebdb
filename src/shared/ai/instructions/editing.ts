/**
 * What the person can do with the set, apart from typing. Each operation gives a new set,
 * which is then saved whole.
 */
import type { AiProviderId } from '../providers.ts'
import type { AiInstructionScope } from './ids.ts'
import {
  AI_INSTRUCTIONS_FILE_FORMAT,
  type AiInstructionSet,
  defaultAiInstructionSet,
  normalizeAiInstructionSet,
  resetAiInstruction,
} from './instructionSet.ts'
import {
  type AiInstructionEntry,
  aiInstructionDefaultFor,
  isShippedSetScope,
} from './shippedSets.ts'
import { type AiSuggestion, editedSuggestion } from './suggestions.ts'

export function withAiInstruction(
  set: AiInstructionSet,
  entry: AiInstructionEntry,
): AiInstructionSet {
  const { text } = aiInstructionDefaultFor(entry.id, entry.scope)
  const edited = { ...entry, userModified: entry.text !== text }
  const isSame = ({ id, scope }: AiInstructionEntry) => id === entry.id && scope === entry.scope
  return { ...set, entries: set.entries.map((each) => (isSame(each) ? edited : each)) }
}

export function withAiSuggestion(
  set: AiInstructionSet,
  suggestion: AiSuggestion,
): AiInstructionSet {
  const edited = editedSuggestion(suggestion)
  return {
    ...set,
    suggestions: set.suggestions.map((each) => (each.id === edited.id ? edited : each)),
  }
}

/** Gives a provider texts of its own, which begin as those that it has been getting. */
export function addProviderOverride(
  set: AiInstructionSet,
  provider: AiProviderId,
): AiInstructionSet {
  if (set.entries.some(({ scope }) => scope === provider)) return set
  const copies = set.entries
    .filter(({ scope }) => scope === 'default')
    .map((entry) => ({ ...entry, scope: provider }))
  return normalizeAiInstructionSet({ ...set, entries: [...set.entries, ...copies] })
}

/** A provider without texts of its own gets the ones for every provider. */
export function removeProviderOverride(
  set: AiInstructionSet,
  provider: AiProviderId,
): AiInstructionSet {
  if (isShippedSetScope(provider)) return set
  return { ...set, entries: set.entries.filter(({ scope }) => scope !== provider) }
}

/** Takes back what the person changed in a scope, with the numbers that are set beside it. */
export function resetAiInstructionScope(
  set: AiInstructionSet,
  scope: AiInstructionScope,
): AiInstructionSet {
  const entries = set.entries.map((entry) =>
    entry.scope === scope ? resetAiInstruction(entry) : entry,
  )
  const {
    briefThreshold,
    suggestions,
    ownExamples,
    localAnswerTokens,
    localTemperature,
    chatLimits,
  } = defaultAiInstructionSet()
  const { localReplyTokens, localSummaryTokens, cloudReplyTokens, cloudContextTokens } = chatLimits
  if (scope === 'default') {
    return {
      ...set,
      entries,
      briefThreshold,
      suggestions,
      ownExamples,
      chatLimits: { ...set.chatLimits, cloudReplyTokens, cloudContextTokens },
    }
  }
  if (scope === 'local') {
    return {
      ...set,
      entries,
      localAnswerTokens,
      localTemperature,
      chatLimits: { ...set.chatLimits, localReplyTokens, localSummaryTokens },
    }
  }
  return { ...set, entries }
}

/** The text of a file with the whole set; `AiInstructionsFileSchema` reads it again. */
export function serializeAiInstructionsFile(set: AiInstructionSet): string {
  const file = { format: AI_INSTRUCTIONS_FILE_FORMAT, ...normalizeAiInstructionSet(set) }
  return `${JSON.stringify(file, null, 2)}\n`
}
