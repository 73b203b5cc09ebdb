import type { BlockInput, BlockPatch } from '../../../shared/schemas/blocks.ts'
import { ask } from './ask.ts'
import { itemOperations } from './itemOperations.ts'

export const blocks = {
  ...itemOperations<'/blocks', BlockInput, BlockPatch>('/blocks'),

  /** The active blocks that are embedded in prompts. */
  getEmbedded: () => ask('GET /blocks', { embedded: true }),
  /** Up to 100 blocks, also archived and embedded ones; those that are gone are left out. */
  getSome: async (ids: readonly string[]) => (ids.length === 0 ? [] : ask('GET /blocks', { ids })),
  /** One block, also one that a prompt embeds. */
  get: (id: string) => ask('GET /blocks/:id', { id }),
}
