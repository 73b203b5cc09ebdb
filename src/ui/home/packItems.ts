import type { Block } from '../../shared/items.ts'
import type { PackItems } from '../../shared/packs.ts'

/** What packs have added to the library. It stays theirs, however the person changes it. */
interface PackItemIds {
  blocks: ReadonlySet<string>
  prompts: ReadonlySet<string>
  variables: ReadonlySet<string>
}

export function packItemIds(packItems: PackItems): PackItemIds {
  const packs = Object.values(packItems)
  const idsOf = (kind: keyof PackItemIds) =>
    new Set(packs.flatMap((pack) => Object.values(pack[kind])))
  return { blocks: idsOf('blocks'), prompts: idsOf('prompts'), variables: idsOf('variables') }
}

/** A pack's record doesn't list the blocks that are embedded in its prompts. */
export function isPackBlock(
  { id, scopedToPromptId }: Pick<Block, 'id' | 'scopedToPromptId'>,
  ids: PackItemIds,
): boolean {
  return ids.blocks.has(id) || (scopedToPromptId !== null && ids.prompts.has(scopedToPromptId))
}
