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

/**
 * The blocks that a prompt names. Those that the lists don't have, such as its own, are read in one
 * request; a read that fails is tried again. `refreshKey` has these read anew when it changes.
 */
export function useBlocksById(ids: readonly string[], refreshKey: unknown = null) {
  const { blocks, archivedBlocks, loading } = useAppData()
  const [read, setRead] = useState({ refreshKey, lookup: new Map() as BlockLookup })

  const unlistedOf = (ids: readonly string[]) =>
    [...new Set(ids)].filter(
      (id) => !blocksById(blocks).has(id) && !blocksById(archivedBlocks).has(id),
    )
  const isFresh = Object.is(read.refreshKey, refreshKey)
  const missing = loading ? [] : unlistedOf(ids).filter((id) => !isFresh || !read.lookup.has(id))
  const failed = useReadUntilDone(
    missing.length > 0,
    async (stop) => {
      const found = await readBlocks(missing)
      if (stop.aborted) return
      setRead({ refreshKey, lookup: new Map([...(isFresh ? read.lookup : []), ...found]) })
    },
    [missing.join('\n'), refreshKey],
  )

  const lookup = useMemo(
    () => mergeBlockLookup(ids, blocks, archivedBlocks, read.lookup),
    [ids, blocks, archivedBlocks, read],
  )
  return {
    lookup,
    /** Every block was found, or is known to be gone. */
    ready: !loading && missing.length === 0,
    /** The last read failed; it is being tried again. */
    failed,
    /** Reads these anew, ahead of their use. */
    async readAhead(ids: readonly string[]) {
      const found = await readBlocks(unlistedOf(ids))
      setRead((held) => ({ ...held, lookup: new Map([...held.lookup, ...found]) }))
    },
  }
}

/** What the lists have counts more than what was read. */
function mergeBlockLookup(
  ids: readonly string[],
  blocks: readonly ListedBlock[],
  archivedBlocks: readonly ListedBlock[],
  read: BlockLookup,
): BlockLookup {
  const lookup = new Map<string, FoundBlock | null>()
  for (const id of ids) {
    const found = blocksById(blocks).get(id) ?? blocksById(archivedBlocks).get(id) ?? read.get(id)
    if (found !== undefined) lookup.set(id, found)
  }
  return lookup
}

async function readBlocks(ids: readonly string[]): Promise<BlockLookup> {
  const blocks = await apiClient.blocks.getSome(ids)
  const found = new Map(blocks.map((block) => [block.id, foundBlock(block)]))
  return new Map(ids.map((id) => [id, found.get(id) ?? null]))
}

const blocksById = cachedPer(
  (blocks: readonly ListedBlock[]) => new Map(blocks.map((block) => [block.id, foundBlock(block)])),
)

function foundBlock(block: ListedBlock): FoundBlock {
  return { block, archived: block.archivedAt !== null }
}
