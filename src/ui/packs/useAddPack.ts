import type { AddedPack } from '../../shared/schemas/packs.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { useShowVariables } from '../foundation/settings/showVariables.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useSettings } from '../foundation/state/useSettings.tsx'
import { describeAddPack } from './describeAddPack.ts'

/** Adds packs to the personal library, shows what they brought, and gives what to tell of it. */
export function useAddPack() {
  const { reloadAll } = useAppData()
  const { reloadSettings } = useSettings()
  const { show } = useShowVariables()

  async function add(request: Promise<AddedPack>): Promise<string> {
    const added = await request
    // It is in the library now: what can’t be read just catches up later.
    await reloadAll().catch(() => {})
    await reloadSettings().catch(() => {}) // they remember what was added
    return `${describeAddPack(added)} ${await show(added.added.variables)}`.trim()
  }
  return {
    addBuiltIn: (id: string) => add(apiClient.packs.add(id)),
    /** `document`: the parsed file. */
    addFromFile: (document: unknown) => add(apiClient.packs.addFromFile(document)),
  }
}
