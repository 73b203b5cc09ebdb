import type { ListedPrompt, Prompt } from '../../../shared/items.ts'
import { counted } from '../../../shared/text/counted.ts'
import { promptSetsUsing } from '../../../shared/text/promptSets.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'

// The lists that the screens pass hold only the active prompts. Before a deletion, the archived ones count, too.

/** The dynamic prompts that are composed from a block, in the order of the list. */
export function promptsReferencingBlock(
  blockId: string,
  prompts: readonly ListedPrompt[],
): readonly ListedPrompt[] {
  return promptsOfBlocks(prompts).get(blockId) ?? []
}

/** Their names. */
export function promptsUsingBlock(blockId: string, prompts: readonly ListedPrompt[]): string[] {
  return promptsReferencingBlock(blockId, prompts).map(({ name }) => name)
}

/** How many dynamic prompts use each block; a block that none uses has no entry. */
export const usedByCountsFor = cachedPer(
  (prompts: readonly ListedPrompt[]): ReadonlyMap<string, number> =>
    new Map([...promptsOfBlocks(prompts)].map(([id, users]) => [id, users.length])),
)

/** The prompt sets that run a prompt, in the order of the list. */
export function setsReferencingPrompt(
  promptId: string,
  prompts: readonly ListedPrompt[],
): readonly ListedPrompt[] {
  return prompts.filter(
    ({ format, promptIds }) => format === 'set' && promptIds?.includes(promptId),
  )
}

/** How many prompt sets run each prompt; a prompt that none runs has no entry. */
export const usedBySetCountsFor = cachedPer(
  (prompts: readonly ListedPrompt[]): ReadonlyMap<string, number> =>
    new Map([...promptSetsUsing(prompts)].map(([id, sets]) => [id, sets.length])),
)

/** The names of the prompt sets that use any of these prompts and aren't among them. */
export function setsUsingPrompts(
  promptIds: readonly string[],
  prompts: readonly Prompt[],
): string[] {
  const setsOf = promptSetsUsing(prompts)
  const given = new Set(promptIds)
  const sets = promptIds.flatMap((id) => setsOf.get(id) ?? [])
  return [...new Set(sets.filter(({ id }) => !given.has(id)).map(({ name }) => name))]
}

/** The names of the dynamic prompts that use any of these blocks; `without` goes with them. */
export function promptsUsingBlocks(
  blockIds: readonly string[],
  prompts: readonly ListedPrompt[],
  without: readonly string[],
): string[] {
  const users = new Set(blockIds.flatMap((id) => promptsReferencingBlock(id, prompts)))
  return [...users].filter(({ id }) => !without.includes(id)).map(({ name }) => name)
}

/** Whoever loses a text or a step when these are deleted. */
export function usersLeft(
  { blocks, prompts }: { blocks: readonly string[]; prompts: readonly string[] },
  all: readonly ListedPrompt[],
): string[] {
  return [...promptsUsingBlocks(blocks, all, prompts), ...setsUsingPrompts(prompts, all)]
}

export function usedByLabel(count: number, noun: string): string {
  return `Used by ${counted(count, noun)}`
}

const promptsOfBlocks = cachedPer((prompts: readonly ListedPrompt[]) => {
  const users = new Map<string, ListedPrompt[]>()
  for (const prompt of prompts) {
    if (prompt.saveMode !== 'dynamic') continue
    // A prompt that names a block twice uses it once.
    for (const blockId of new Set(prompt.blockRefs?.map((ref) => ref.blockId))) {
      const known = users.get(blockId)
      if (known) known.push(prompt)
      else users.set(blockId, [prompt])
    }
  }
  return users
})
