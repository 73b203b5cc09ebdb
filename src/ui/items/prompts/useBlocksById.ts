import { useMemo, useState } from 'react'
import type { ListedBlock } from '../../../shared/items.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useReadUntilDone } from '../../foundation/useReadUntilDone.ts'

export interface FoundBlock {
  block: ListedBlock
  archived: boolean
}

/** Null: the block is gone. Without an entry, it hasn't been read yet, or in vain. */
export type BlockLookup = ReadonlyMap<string, FoundBlock | null>

/** With the `refreshKey` that they were read for. */
type ReadBlocks = ReadonlyMap<string, { found: FoundBlock | null; refreshKey: unknown }>

/**
 * The blocks that a prompt names. Those that the lists don't have, such as its own, are read in one
 * request; a read that fails is tried again. `refreshKey` has these read anew when it changes;
 * meanwhile they stay as they were.
 */
export function useBlocksById(ids: readonly string[], refreshKey: unknown = null) {
  const { blocks, archivedBlocks, loading } = useAppData()
  const [read, setRead] = useState<ReadBlocks>(new Map())

  const unlistedOf = (ids: readonly string[]) =>
    [...new Set(ids)].filter(
      (id) => !blocksById(blocks).has(id) && !blocksById(archivedBlocks).has(id),
    )
  async function readNow(ids: readonly string[], stop?: AbortSignal) {
    const found = await readBlocks(ids)
    if (stop?.aborted) return
    setRead(
      (read) =>
        new Map([...read, ...found.map(([id, found]) => [id, { found, refreshKey }] as const)]),
    )
  }
  const unlisted = loading ? [] : unlistedOf(ids)
  const stale = unlisted.filter((id) => {
    const last = read.get(id)
    return !last || last.refreshKey !== refreshKey
  })
  const failed = useReadUntilDone(stale.length > 0, (stop) => readNow(stale, stop), [
    stale.join('\n'),
    refreshKey,
  ])
  const ready = !loading && unlisted.every((id) => read.has(id))

  const lookup = useMemo(
    () => mergeBlockLookup(ids, blocks, archivedBlocks, read),
    [ids, blocks, archivedBlocks, read],
  )
  return {
    lookup,
    /** Every block was found, or is known to be gone. */
    ready,
    /** Some are still missing since the last read failed; it is being tried again. */
    failed: failed && !ready,
    /** Reads these anew, ahead of their use. */
    readAhead: (ids: readonly string[]) => readNow(unlistedOf(ids)),
  }
}

/** What the lists have counts more than what was read. */
function mergeBlockLookup(
  ids: readonly string[],
  blocks: readonly ListedBlock[],
  archivedBlocks: readonly ListedBlock[],
  read: ReadBlocks,
): BlockLookup {
  const lookup = new Map<string, FoundBlock | null>()
  for (const id of ids) {
    const listed = blocksById(blocks).get(id) ?? blocksById(archivedBlocks).get(id)
    const found = listed ?? read.get(id)?.found
    if (found !== undefined) lookup.set(id, found)
  }
  return lookup
}

async function readBlocks(ids: readonly string[]) {
  const blocks = await apiClient.blocks.getSome(ids)
  const found = new Map(blocks.map((block) => [block.id, foundBlock(block)]))
  return ids.map((id) => [id, found.get(id) ?? null] as const)
}

const blocksById = cachedPer(
  (blocks: readonly ListedBlock[]) => new Map(blocks.map((block) => [block.id, foundBlock(block)])),
)

function foundBlock(block: ListedBlock): FoundBlock {
  return { block, archived: block.archivedAt !== null }
}
