import { useMemo } from 'react'
import { useAppData } from '../foundation/state/useAppData.tsx'

export type UnresolvedScope = 'blocks' | 'prompts' | 'all'

/** How many items use a variable that nothing defines, whatever the lists are filtered to. */
export function useUnresolvedCount(scope: UnresolvedScope = 'all'): number {
  const { unresolved, blocks, prompts } = useAppData()
  return useMemo(() => {
    const blockCount = blocks.filter(({ id }) => Object.hasOwn(unresolved.blocks, id)).length
    const promptCount = prompts.filter(({ id }) => Object.hasOwn(unresolved.prompts, id)).length
    return { blocks: blockCount, prompts: promptCount, all: blockCount + promptCount }[scope]
  }, [unresolved, blocks, prompts, scope])
}
