import type { AiStatus } from '../../../../shared/ai/status.ts'
import { useAiAssist } from '../../../assist/useAiAssist.tsx'
import { apiClient } from '../../../foundation/api/apiClient.ts'
import { useAnswer } from '../../../foundation/useAnswer.ts'

/**
 * What is set up for AI, read anew whenever a card opens. The whole window goes by the same status,
 * so that the editors follow each change made here.
 */
export function useAiStatus() {
  const assist = useAiAssist()
  const { answer, problem } = useAnswer(
    async () => {
      const status = await apiClient.ai.status()
      assist?.applyStatus(status)
      return status
    },
    [],
    'Could not load.',
  )
  const status: AiStatus | undefined = answer && (assist?.status ?? answer)
  return { status, problem, applyStatus: (next: AiStatus) => assist?.applyStatus(next) }
}
