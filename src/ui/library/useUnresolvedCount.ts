import { cachedPer } from '../foundation/longLists/cachedPer.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'

export type UnresolvedScope = 'blocks' | 'prompts' | 'all'

/** How many items use a variable that nothing defines, whatever the lists are filtered to. */
export function useUnresolvedCount(scope: UnresolvedScope = 'all'): number {
  const { unresolved, blocks, prompts } = useAppData()
  const blockCount = countOf(unresolved.blocks)(blocks)
  const promptCount = countOf(unresolved.prompts)(prompts)
  return { blocks: blockCount, prompts: promptCount, all: blockCount + promptCount }[scope]
}

const countOf = cachedPer((unresolved: object) =>
  cachedPer(
    (items: readonly { id: string }[]) =>
      items.filter(({ id }) => Object.hasOwn(unresolved, id)).length,
  ),
)
