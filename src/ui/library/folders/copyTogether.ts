import type { Block, Prompt } from '../../../shared/items.ts'
import type { apiClient } from '../../foundation/api/apiClient.ts'
import { type BulkOutcome, runBulk } from '../../foundation/runBulk.ts'

type Item = Block | Prompt

interface Copying {
  item: Item
  copy: typeof apiClient.blocks.copy | typeof apiClient.prompts.copy
  /** Null: the lists don't tell, as which documents the files of a Skill are. */
  used: readonly string[] | null
}

/** Copies items in their libraries. Where one uses another of them, its copy uses the other's. */
export async function copyTogether(
  { blocks, prompts }: { blocks: readonly Block[]; prompts: readonly Prompt[] },
  placeOf: (item: Item) => { folderId: string | null; name?: string },
  client: Pick<typeof apiClient, 'blocks' | 'prompts'>,
): Promise<BulkOutcome<Item>> {
  const promptsOf = (...kinds: Prompt['kind'][]) =>
    prompts
      .filter(({ kind }) => kinds.includes(kind))
      .map((item) => ({ item, copy: client.prompts.copy, used: usedIds(item) }))
  const rounds: Copying[][] = [
    blocks.map((item) => ({ item, copy: client.blocks.copy, used: [] })),
    // What uses others comes after them: Skills link to documents, and sets hold all the others.
    promptsOf('document', 'prompt'),
    promptsOf('skill'),
    promptsOf('set'),
  ]
  /** From each item's id to its copy's. */
  const copies = new Map<string, string>()
  const outcome: BulkOutcome<Item> = { done: [], failed: [] }
  for (const round of rounds) {
    const { done, failed } = await runBulk(round, async ({ item, copy, used }) => {
      const copied = (used ?? [...copies.keys()]).filter((id) => copies.has(id))
      const { id } = await copy(item.id, {
        ...placeOf(item),
        ...(copied.length > 0 && {
          copies: Object.fromEntries(copied.map((id) => [id, copies.get(id)!])),
        }),
      })
      copies.set(item.id, id)
    })
    outcome.done.push(...done.map(({ item }) => item))
    outcome.failed.push(...failed.map((failure) => ({ ...failure, item: failure.item.item })))
  }
  return outcome
}

function usedIds({ blockRefs = [], promptIds = [], skillFileCount }: Prompt): Copying['used'] {
  return skillFileCount ? null : [...blockRefs.map(({ blockId }) => blockId), ...promptIds]
}
