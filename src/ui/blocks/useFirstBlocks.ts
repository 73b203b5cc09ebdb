import { FIRST_ITEMS_BY, type FirstItems, type ListedBlock } from '../../shared/items.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { useTableSort } from '../foundation/table/useTableSort.ts'
import { useAnswer } from '../foundation/useAnswer.ts'
import { BLOCKS_TABLE } from './blocksTable.ts'

/** As many as a page may show. */
const COUNT = 100

/**
 * The blocks with which the list begins, while the library is still being read. By then, nothing can
 * have filtered it. Null when they aren't known, or only the whole list can tell which they are.
 */
export function useFirstBlocks(isReading: boolean): FirstItems<ListedBlock> | null {
  const { storageKey, sortKeys, defaults } = BLOCKS_TABLE
  const { sortKey, sortDir } = useTableSort(storageKey, sortKeys, defaults)
  const by = isReading && FIRST_ITEMS_BY.find((key) => key === sortKey)
  const descending = sortDir === 'desc'
  const { answer } = useAnswer(
    async () => (by ? apiClient.blocks.getFirst({ by, descending, count: COUNT }) : null),
    [by, descending],
  )
  return by && answer?.total ? answer : null
}
