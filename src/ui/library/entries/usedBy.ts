import type { ListedPrompt } from '../../../shared/items.ts'
import { counted } from '../../../shared/text/counted.ts'
import { promptSetsUsing } from '../../../shared/text/promptSets.ts'
import { usersOf } from '../../../shared/usersOf.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import type { LibraryLists } from '../../foundation/state/libraryLists.ts'

// The lists that the screens pass hold only the active prompts: archived ones count in `usersLeft` alone.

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

/** The names of those that stay and lose something. */
export interface UsersLeft {
  usedByPrompts: string[]
  usedBySets: string[]
  usedBySkills: string[]
}

/** For the question before these are deleted. Archived prompts count, too: they are kept to come back. */
export function usersLeft(
  { blocks, prompts }: { blocks: readonly string[]; prompts: readonly string[] },
  lists: Pick<LibraryLists, 'prompts' | 'archivedPrompts'>,
): UsersLeft {
  const left = usersOf([...blocks, ...prompts], [...lists.prompts, ...lists.archivedPrompts])
  const users = Map.groupBy(left, ({ format, documentIds = [] }) => {
    if (format === 'set') return 'set'
    return documentIds.some((id) => prompts.includes(id)) ? 'skill' : 'prompt'
  })
  const namesOf = (user: 'prompt' | 'set' | 'skill') => (users.get(user) ?? []).map((it) => it.name)
  return {
    usedByPrompts: namesOf('prompt'),
    usedBySets: [...new Set(namesOf('set'))],
    usedBySkills: namesOf('skill'),
  }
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
