/*
 * Holds the chosen scope and instruction, and works out on each render what the given set can show
 * for them. The stored choice may point to something that is gone, so callers should use the
 * returned scope and entry.
 */
import { useState } from 'react'
import {
  type AiInstructionId,
  type AiInstructionScope,
  isInstructionId,
} from '../../../../../shared/ai/instructions/ids.ts'
import {
  type AiInstructionSet,
  aiInstructionScopes,
} from '../../../../../shared/ai/instructions/instructionSet.ts'
import { aiInstructionDefaultFor } from '../../../../../shared/ai/instructions/shippedSets.ts'
import { useSettingsFocus } from '../../../../foundation/settings/settingsFocus.ts'

export type InstructionPlace = ReturnType<typeof useInstructionPlace>

/** Which instruction of which provider is shown. A link to one shows it as every provider gets it. */
export function useInstructionPlace(set: AiInstructionSet) {
  const [chosenScope, setScope] = useState<AiInstructionScope>('default')
  const [chosenId, setId] = useState<AiInstructionId>('base')
  const focus = useSettingsFocus()
  // The focus already followed. Without it, each render would open the linked instruction again
  // and undo what was chosen since.
  const [seen, setSeen] = useState<typeof focus>(null)

  function open(scope: AiInstructionScope, id: AiInstructionId) {
    setScope(scope)
    setId(id)
  }
  // Setting state while rendering makes React render again at once, before the old instruction is
  // painted.
  if (focus !== seen) {
    setSeen(focus)
    if (isInstructionId(focus?.aiInstruction)) open('default', focus.aiInstruction)
  }

  // A provider's own copy may be gone.
  const scope = aiInstructionScopes(set).includes(chosenScope) ? chosenScope : 'default'
  // Entries whose default is localOnly are listed for the 'local' scope alone.
  const entries = set.entries.filter(
    (entry) =>
      entry.scope === scope &&
      (scope === 'local' || !aiInstructionDefaultFor(entry.id, scope).localOnly),
  )
  // When the chosen id isn't listed in this scope, entry is the first one, so entries must not be
  // empty.
  return {
    scope,
    setScope,
    open,
    entries,
    entry: entries.find(({ id }) => id === chosenId) ?? entries[0]!,
    setEntry: setId,
  }
}
