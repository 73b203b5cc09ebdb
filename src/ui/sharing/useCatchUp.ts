import { apiClient } from '../foundation/api/apiClient.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useLibraries } from '../foundation/state/useLibraries.tsx'

/** Reads the library's lists again after a change to the whole library. */
export function useReloadAll() {
  const { reloadFolders, reloadBlocks, reloadPrompts, reloadVariables, reloadArchived } =
    useAppData()
  return () =>
    Promise.all([
      reloadFolders(),
      reloadBlocks(),
      reloadPrompts(),
      reloadVariables(),
      reloadArchived(),
    ])
}

/** Brings this computer up to date with a library that it has just got. */
export function useCatchUp() {
  const { refresh } = useLibraries()
  const reloadAll = useReloadAll()
  return async () => {
    await apiClient.sync.now()
    await refresh()
    await reloadAll()
  }
}
