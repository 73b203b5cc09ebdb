import { apiClient } from '../foundation/api/apiClient.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useLibraries } from '../foundation/state/useLibraries.tsx'

/** Brings this computer up to date with a library that it has just got. */
export function useCatchUp() {
  const { refresh } = useLibraries()
  const { reloadAll } = useAppData()
  return async () => {
    await apiClient.sync.now()
    await refresh()
    await reloadAll()
  }
}
