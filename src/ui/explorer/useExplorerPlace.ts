import { useEffect, useState } from 'react'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useAppFilters } from '../foundation/state/useAppFilters.tsx'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useStoredFlag } from '../foundation/useStoredChoice.ts'
import { type ExplorerMode, firstMode } from './explorerPlace.ts'

export type ExplorerPlace = ReturnType<typeof useExplorerPlace>

interface Step {
  mode: ExplorerMode
  folderId: string | null
}

/** How the person left the explorer, for when they come back. */
let lastVisit: { mode: ExplorerMode; steps: readonly Step[] } = { mode: 'recent', steps: [] }

/** What the explorer lists: recent items, or a folder, which is the sidebar's folder too. */
export function useExplorerPlace() {
  const { folders } = useAppData()
  const filters = useAppFilters()
  const { activeFolderId, unresolvedOnly, selectFolder } = filters
  const { isBack } = useNavigation()
  const [mode, setMode] = useState<ExplorerMode>(() =>
    isBack && lastVisit.mode === 'browse' ? 'browse' : firstMode(filters),
  )
  const [wantsFolders, setWantsFolders] = useStoredFlag('explorer-show-folders', true)
  const [last, setLast] = useState<Step>({ mode, folderId: activeFolderId })
  /** Where the person was before, the latest last. */
  const [steps, setSteps] = useState<readonly Step[]>(() => (isBack ? lastVisit.steps : []))
  useEffect(() => {
    lastVisit = { mode, steps }
  }, [mode, steps])
  if (activeFolderId !== last.folderId) {
    setSteps([...steps, last])
    if (activeFolderId !== null) setMode('browse')
    setLast({ mode: activeFolderId === null ? mode : 'browse', folderId: activeFolderId })
  } else if (mode !== last.mode) {
    setLast({ mode, folderId: activeFolderId })
  }

  // A folder may have been deleted since, or be the one that is shown.
  const isThere = ({ folderId }: Step) =>
    folderId !== activeFolderId && (folderId === null || folders.some(({ id }) => id === folderId))
  const previous = steps.findLastIndex(isThere)

  return {
    mode,
    setMode,
    /** Null: the top, or no folder at all. */
    folderId: mode === 'browse' ? activeFolderId : null,
    openFolder(folderId: string | null) {
      setMode('browse')
      selectFolder(folderId)
    },
    /** Back to the folder that was shown before; undefined where there was none. */
    stepBack:
      previous < 0
        ? undefined
        : () => {
            const step = steps[previous]!
            setSteps(steps.slice(0, previous))
            setLast(step)
            setMode(step.mode)
            selectFolder(step.folderId)
          },
    /** Whether the folders in this one can lead the list; they have no variables. */
    canShowFolders: mode === 'browse' && !unresolvedOnly,
    wantsFolders,
    setWantsFolders,
  }
}
