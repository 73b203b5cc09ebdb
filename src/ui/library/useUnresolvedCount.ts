import { useAppData } from '../foundation/state/useAppData.tsx'

export type UnresolvedScope = 'blocks' | 'prompts' | 'all'

/** How many items use a variable that nothing defines, whatever the lists are filtered to. */
export function useUnresolvedCount(scope: UnresolvedScope = 'all'): number {
  const { unresolved, ...lists } = useAppData()
  const countOf = (kind: 'blocks' | 'prompts') =>
    lists[kind].filter(({ id }) => Object.hasOwn(unresolved[kind], id)).length
  return scope === 'all' ? countOf('blocks') + countOf('prompts') : countOf(scope)
}
