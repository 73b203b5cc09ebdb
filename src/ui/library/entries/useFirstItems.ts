import {
  FIRST_ITEMS_BY,
  type FirstItems,
  type FirstItemsOrder,
  type ListedBlock,
  type ListedPrompt,
} from '../../../shared/items.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { useLibraryLoad } from '../../foundation/state/useAppData.tsx'
import type { SortDefaults } from '../../foundation/table/useTableSort.ts'
import { useAnswer } from '../../foundation/useAnswer.ts'
import type { ArtifactEntry } from './entries.ts'

/** As many of each kind as a page may show. */
export const FIRST_COUNT = 100

export interface FirstLists {
  blocks: readonly ListedBlock[]
  prompts: readonly ListedPrompt[]
  /** How many there will be. */
  total: number
}

const NONE: FirstItems<never> = { items: [], total: 0 }

/**
 * With what the lists begin in this order, while the library is still being read. Null when that isn't
 * known, or only the whole lists can tell.
 */
export function useFirstItems(
  kind: ArtifactEntry['kind'] | 'all',
  { sortKey, sortDir }: SortDefaults<string>,
): FirstLists | null {
  const { loading } = useLibraryLoad()
  const by =
    loading && FIRST_ITEMS_BY[kind === 'block' ? kind : 'prompt'].find((key) => key === sortKey)
  const descending = sortDir === 'desc'
  async function read(by: FirstItemsOrder['by']) {
    const order = { by, descending, count: FIRST_COUNT }
    const [blocks, prompts] = await Promise.all([
      kind === 'prompt' ? NONE : apiClient.blocks.getFirst(order),
      kind === 'block' ? NONE : apiClient.prompts.getFirst(order),
    ])
    return { blocks: blocks.items, prompts: prompts.items, total: blocks.total + prompts.total }
  }
  const { answer } = useAnswer(by ? () => read(by) : null, [by, descending, kind])
  return answer?.total ? answer : null
}
