import type { Block, ListedBlock } from '../../shared/items.ts'
import { codeFromAi } from '../../shared/markdown/codeFromAi.ts'
import { referencesIn } from '../../shared/text/blocksCode.ts'

interface Library {
  blocks: readonly ListedBlock[]
  blockTypes: readonly string[]
  /** Those that the list doesn't have, such as the own blocks of prompts. */
  readSome: (ids: readonly string[]) => Promise<readonly Block[]>
}

/** Blocks code from a chat, as it is to be stored: a block's words stay as that has them. */
export async function codeFromChat(
  code: string,
  { blocks, blockTypes, readSome }: Library,
): Promise<string> {
  const known = new Map<string, Pick<Block, 'type' | 'content'>>(
    blocks.map((block) => [block.id, block]),
  )
  const others = referencesIn(code).flatMap(({ id }) => (known.has(id) ? [] : id))
  for (const block of await readSome(others)) known.set(block.id, block)
  return codeFromAi(code, {
    storedBlock: (id) => known.get(id),
    readOthers: () => Array.from(known.values(), ({ content }) => content),
    blockTypes,
  })
}
