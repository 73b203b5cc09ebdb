import { useState } from 'react'
import type { AiInstructionSet } from '../../../../../shared/ai/instructions/instructionSet.ts'
import { problemSentence } from '../../../../foundation/api/problemSentence.ts'
import type { RowMessage } from '../../../../foundation/settings/RowStatus.tsx'
import { useSettings } from '../../../../foundation/state/useSettings.tsx'

/** Stores the set with one thing changed, and says so; false when that failed. */
export type SaveInstructions = (
  change: (set: AiInstructionSet) => AiInstructionSet,
  done?: string,
) => Promise<boolean>

/** The person's instructions as they are stored, and the one way to change them. */
export function useInstructions() {
  const { settings, updateSettings } = useSettings()
  const [message, setMessage] = useState<RowMessage | null>(null)

  const save: SaveInstructions = async (change, done) => {
    setMessage(null)
    try {
      await updateSettings((latest) => ({ aiInstructions: change(latest.aiInstructions) }))
      if (done) setMessage({ kind: 'ok', text: done })
      return true
    } catch (error) {
      const text = problemSentence(error, 'Could not save the instructions.')
      setMessage({ kind: 'error', text })
      return false
    }
  }
  return { set: settings.aiInstructions, save, message, setMessage }
}
