import type { Prompt } from './items.ts'

/** Who stays and is made of any of these blocks or prompts, in the order of the list. */
export function usersOf<User extends Pick<Prompt, 'id' | 'saveMode' | 'blockRefs' | 'promptIds'>>(
  ids: readonly string[],
  prompts: readonly User[],
): User[] {
  const used = new Set(ids)
  return prompts.filter(({ id, saveMode, blockRefs = [], promptIds = [] }) => {
    // A text keeps the list of the blocks that it had.
    const blockIds = saveMode === 'dynamic' ? blockRefs.map(({ blockId }) => blockId) : []
    return !used.has(id) && [...blockIds, ...promptIds].some((part) => used.has(part))
  })
}
