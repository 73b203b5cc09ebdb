import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { Prompt } from '../../shared/items.ts'
import type { ResolvedPrompt } from '../../shared/schemas/prompts.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'

/**
 * A prompt's finished text, read again whenever the prompt, a block or a variable changes; meanwhile
 * the last one stays. A set also depends on the other prompts.
 */
export function useResolvedPrompt(prompt: Prompt) {
  const { id, format } = prompt
  const { blocks, archivedBlocks, variables, prompts } = useAppData()
  /** Undefined: not read yet. Null: it couldn't be read. */
  const [resolved, setResolved] = useState<ResolvedPrompt | null>()
  const lastRound = useRef(0)

  async function read(): Promise<ResolvedPrompt | null> {
    lastRound.current += 1
    const round = lastRound.current
    const answer = await apiClient.prompts.resolve(id)
    if (round === lastRound.current) setResolved(answer)
    return answer
  }
  const readNow = useEffectEvent(read)
  const steps = format === 'set' ? prompts : null
  // biome-ignore lint/correctness/useExhaustiveDependencies: what the text depends on
  useEffect(() => {
    readNow()
  }, [prompt, blocks, archivedBlocks, variables, steps])

  return {
    resolved,
    /** Reads it as it is now: for a copy, which never takes an old text. */
    read,
  }
}
