import { useMemo } from 'react'
import type { Prompt } from '../../../shared/items.ts'
import { type FoundBlock, useBlocksById } from './useBlocksById.ts'

/** The blocks of a dynamic prompt in their order, without those that are gone or not read yet. */
export function usePromptBlocks(prompt: Prompt): readonly FoundBlock[] {
  const { saveMode, blockRefs } = prompt
  const ids = useMemo(
    () => (saveMode === 'dynamic' ? (blockRefs ?? []).map(({ blockId }) => blockId) : []),
    [saveMode, blockRefs],
  )
  const { lookup } = useBlocksById(ids, prompt)
  return useMemo(() => ids.flatMap((id) => lookup.get(id) ?? []), [ids, lookup])
}
