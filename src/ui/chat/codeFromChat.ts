import type { Block, ListedBlock } from '../../shared/items.ts'
import { codeFromAi } from '../../shared/markdown/codeFromAi.ts'
import { referencesIn } from '../../shared/text/blocksCode.ts'

interface Library {
  blocks: readonly ListedBlock[]
  blockTypes: readonly string[]
  /** Those that the list doesn't have, such as the own blocks of prompts. */
  readSome: (ids: readonly string[]) => Promise<readonly Block[]>
}

/**
 * Blocks code from a chat, as it is to be stored: a block's words stay as that has them. With the blocks that it
 * names, as far as they are there.
 */
export async function codeFromChat(code: string, { blocks, blockTypes, readSome }: Library) {
  const known = new Map<string, Block>(blocks.map((block) => [block.id, block]))
  const ids = referencesIn(code).map(({ id }) => id)
  const others = ids.filter((id) => !known.has(id))
  for (const block of await readSome(others)) known.set(block.id, block)
  const read = codeFromAi(code, {
    storedBlock: (id) => known.get(id),
    readOthers: () => Array.from(known.values(), ({ content }) => content),
    blockTypes,
  })
  return { code: read, blocks: ids.flatMap((id) => known.get(id) ?? []) }
}
