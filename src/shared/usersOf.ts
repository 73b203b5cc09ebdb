import type { ListedPrompt } from './items.ts'

type User = Pick<ListedPrompt, 'id' | 'saveMode' | 'blockRefs' | 'promptIds' | 'documentIds'>

/** Who stays and is made of any of these blocks or prompts, or carries them, in the order of the list. */
export function usersOf<Listed extends User>(
  ids: readonly string[],
  prompts: readonly Listed[],
): Listed[] {
  const used = new Set(ids)
  return prompts.filter(({ id, saveMode, blockRefs = [], promptIds = [], documentIds = [] }) => {
    // A text keeps the list of the blocks that it had.
    const blockIds = saveMode === 'dynamic' ? blockRefs.map(({ blockId }) => blockId) : []
    return !used.has(id) && [...blockIds, ...promptIds, ...documentIds].some((it) => used.has(it))
  })
}
