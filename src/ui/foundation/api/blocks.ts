import type { Block, BlockVersion, ListedBlock } from '../../../shared/items.ts'
import type { BlockInput, BlockPatch } from '../../../shared/schemas/blocks.ts'
import { pathSegment } from '../../../shared/schemas/ids.ts'
import { itemOperations } from './itemOperations.ts'
import { request } from './request.ts'

export const blocks = {
  ...itemOperations<{
    item: Block
    listed: ListedBlock
    version: BlockVersion
    input: BlockInput
    patch: BlockPatch
  }>('/blocks'),

  /** The active blocks that are embedded in prompts. */
  getEmbedded: () => request<ListedBlock[]>('/blocks?embedded=true'),
  /** One block, also one that a prompt embeds. */
  get: async (id: string) => request<ListedBlock>(`/blocks/${pathSegment(id)}`),
}
