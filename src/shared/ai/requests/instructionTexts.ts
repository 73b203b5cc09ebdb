import type { AiInstructionId, AiInstructionScope } from '../instructions/ids.ts'
import type { AiInstructionSet } from '../instructions/instructionSet.ts'
import { aiInstructionDefaultFor } from '../instructions/shippedSets.ts'
import type { AiProviderId } from '../providers.ts'

/** Whose texts a provider gets: its own as soon as the set has any for it. */
export function instructionScopeFor(
  set: AiInstructionSet,
  provider: AiProviderId,
): AiInstructionScope {
  return set.entries.some((entry) => entry.scope === provider) ? provider : 'default'
}

/** One instruction as it is stored, with the white space at its ends. */
export function entryText(
  set: AiInstructionSet,
  scope: AiInstructionScope,
  id: AiInstructionId,
): string {
  const entry = set.entries.find((entry) => entry.id === id && entry.scope === scope)
  return (entry ?? aiInstructionDefaultFor(id, scope)).text
}
