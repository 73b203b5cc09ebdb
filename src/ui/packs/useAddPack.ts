import type { AddedPack } from '../../shared/schemas/packs.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useSettings } from '../foundation/state/useSettings.tsx'

/** Adds packs to the personal library, and shows what they brought. */
export function useAddPack() {
  const { reloadFolders, reloadBlocks, reloadPrompts, reloadVariables } = useAppData()
  const { reloadSettings } = useSettings()

  async function add(request: Promise<AddedPack>): Promise<AddedPack> {
    const added = await request
    // It is in the library now, whatever becomes of these: the next refresh catches up.
    await Promise.allSettled([reloadFolders(), reloadBlocks(), reloadPrompts(), reloadVariables()])
    await reloadSettings() // they remember what was added
    return added
  }
  return {
    addBuiltIn: (id: string) => add(apiClient.packs.add(id)),
    /** `document`: the parsed file. */
    addFromFile: (document: unknown) => add(apiClient.packs.addFromFile(document)),
  }
}
