import { MAX_READ_AT_ONCE } from '../../../shared/libraries.ts'
import type { BlockInput, BlockPatch } from '../../../shared/schemas/blocks.ts'
import { ask } from './ask.ts'
import { itemOperations } from './itemOperations.ts'

export const blocks = {
  ...itemOperations<'/blocks', BlockInput, BlockPatch>('/blocks'),

  /** The active blocks that are embedded in prompts. */
  getEmbedded: () => ask('GET /blocks', { embedded: true }),
  /** Also archived and embedded ones; those that are gone are left out. */
  async getSome(ids: readonly string[]) {
    const requests: ReturnType<typeof ask<'GET /blocks'>>[] = []
    for (let start = 0; start < ids.length; start += MAX_READ_AT_ONCE) {
      requests.push(ask('GET /blocks', { ids: ids.slice(start, start + MAX_READ_AT_ONCE) }))
    }
    return (await Promise.all(requests)).flat()
  },
}
