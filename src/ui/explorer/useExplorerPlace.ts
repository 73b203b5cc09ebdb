import { useState } from 'react'
import { useAppFilters } from '../foundation/state/useAppFilters.tsx'
import { useStoredFlag } from '../foundation/useStoredChoice.ts'
import { type ExplorerMode, firstMode } from './explorerPlace.ts'

export type ExplorerPlace = ReturnType<typeof useExplorerPlace>

/** What the explorer lists: recent items, or a folder, which is the sidebar's folder too. */
export function useExplorerPlace() {
  const filters = useAppFilters()
  const { activeFolderId, unresolvedOnly, selectFolder } = filters
  const [mode, setMode] = useState<ExplorerMode>(() => firstMode(filters))
  const [wantsFolders, setWantsFolders] = useStoredFlag('explorer-show-folders', true)
  const [lastFolderId, setLastFolderId] = useState(activeFolderId)
  if (activeFolderId !== lastFolderId) {
    setLastFolderId(activeFolderId)
    if (activeFolderId !== null) setMode('browse')
  }

  return {
    mode,
    setMode,
    /** Null: the top, or no folder at all. */
    folderId: mode === 'browse' ? activeFolderId : null,
    openFolder(folderId: string | null) {
      setMode('browse')
      selectFolder(folderId)
    },
    /** Whether the folders in this one can lead the list; they have no variables. */
    canShowFolders: mode === 'browse' && !unresolvedOnly,
    wantsFolders,
    setWantsFolders,
  }
}
