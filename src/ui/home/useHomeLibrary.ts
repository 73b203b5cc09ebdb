import type { ListedBlock, ListedPrompt } from '../../shared/items.ts'
import type { PackItems } from '../../shared/packs.ts'
import type { LibraryVariable } from '../../shared/schemas/variables.ts'
import { cachedPer } from '../foundation/longLists/cachedPer.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useSettings } from '../foundation/state/useSettings.tsx'
import { isPackBlock, packItemIds } from './packItems.ts'

/**
 * What Home counts and draws: everything, or on request only what no pack has added. It stays the
 * same object until a list changes, so that figures can be `cachedPer` it.
 */
export interface HomeLibrary {
  blocks: readonly ListedBlock[]
  prompts: readonly ListedPrompt[]
  variables: readonly LibraryVariable[]
}

export function useHomeLibrary(): HomeLibrary {
  const { blocks, prompts, variables } = useAppData()
  const { homeExcludePacks, packItems } = useSettings().settings
  const library = libraryOf(blocks)(prompts)(variables)
  return homeExcludePacks ? withoutPackItems(library)(packItems) : library
}

const libraryOf = cachedPer((blocks: readonly ListedBlock[]) =>
  cachedPer((prompts: readonly ListedPrompt[]) =>
    cachedPer((variables: readonly LibraryVariable[]) => ({ blocks, prompts, variables })),
  ),
)

const withoutPackItems = cachedPer((library: HomeLibrary) => {
  let last = { leftOut: '{}', library }
  return (packItems: PackItems): HomeLibrary => {
    // Each save brings the settings as new objects, mostly with the same packs.
    const leftOut = JSON.stringify(packItems)
    if (leftOut !== last.leftOut) {
      const ids = packItemIds(packItems)
      const own = {
        blocks: library.blocks.filter((block) => !isPackBlock(block, ids)),
        prompts: library.prompts.filter(({ id }) => !ids.prompts.has(id)),
        variables: library.variables.filter(({ id }) => !ids.variables.has(id)),
      }
      last = { leftOut, library: own }
    }
    return last.library
  }
})
