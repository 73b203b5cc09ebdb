import type { AddedPack } from '../../shared/schemas/packs.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { useSettingChange } from '../foundation/settings/useSettingChange.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useSettings } from '../foundation/state/useSettings.tsx'

/** Adds packs to the personal library, and shows what they brought. */
export function useAddPack() {
  const { reloadAll } = useAppData()
  const { reloadSettings } = useSettings()
  const change = useSettingChange()

  async function add(request: Promise<AddedPack>): Promise<AddedPack> {
    const added = await request
    // It is in the library now: what can’t be read just catches up later.
    await reloadAll().catch(() => {})
    await reloadSettings().catch(() => {}) // they remember what was added
    // Who started simple would copy texts signed with a sample name, and find no place to change it.
    if (added.added.variables > 0) {
      await change(({ features }) => ({ features: { ...features, variables: true } }))
    }
    return added
  }
  return {
    addBuiltIn: (id: string) => add(apiClient.packs.add(id)),
    /** `document`: the parsed file. */
    addFromFile: (document: unknown) => add(apiClient.packs.addFromFile(document)),
  }
}
