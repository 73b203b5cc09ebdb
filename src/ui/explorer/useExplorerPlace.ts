import type { Kept } from '../foundation/state/screenHistory.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useAppFilters } from '../foundation/state/useAppFilters.tsx'
import { useKeptState } from '../foundation/state/useKept.ts'
import { useStoredFlag } from '../foundation/useStoredChoice.ts'
import { type ExplorerMode, firstMode } from './explorerPlace.ts'

export type ExplorerPlace = ReturnType<typeof useExplorerPlace>

interface Step {
  mode: ExplorerMode
  folderId: string | null
  /** How the person left the list there. */
  kept: Kept
}

/** What the explorer lists: recent items, or a folder, which is the sidebar's folder too. */
export function useExplorerPlace() {
  const { folders } = useAppData()
  const filters = useAppFilters()
  const { activeFolderId, unresolvedOnly, selectFolder } = filters
  const [wantsFolders, setWantsFolders] = useStoredFlag('explorer-show-folders', true)
  const [here, setHere] = useKeptState<Step>('folder', () => ({
    mode: firstMode(filters),
    folderId: activeFolderId,
    kept: new Map(),
  }))
  /** Where the person was before, the latest last. */
  const [steps, setSteps] = useKeptState<readonly Step[]>('folders before', () => [])
  const { mode } = here
  const setMode = (mode: ExplorerMode) => setHere({ ...here, mode })
  function goOn(mode: ExplorerMode, folderId: string | null) {
    setSteps([...steps, here])
    // Search and filters go along.
    setHere({ mode, folderId, kept: new Map(here.kept) })
  }
  if (activeFolderId !== here.folderId) {
    goOn(activeFolderId === null ? mode : 'browse', activeFolderId)
  }

  // A folder may have been deleted since, or be the one that is shown.
  const isThere = ({ folderId }: Step) =>
    folderId !== activeFolderId && (folderId === null || folders.some(({ id }) => id === folderId))
  const previous = steps.findLastIndex(isThere)

  return {
    mode,
    setMode,
    kept: here.kept,
    /** Null: the top, or no folder at all. */
    folderId: mode === 'browse' ? activeFolderId : null,
    openFolder(folderId: string | null) {
      if (folderId === activeFolderId) return setMode('browse')
      goOn('browse', folderId)
      selectFolder(folderId)
    },
    /** Back to the folder that was shown before; undefined where there was none. */
    stepBack:
      previous < 0
        ? undefined
        : () => {
            const step = steps[previous]!
            setSteps(steps.slice(0, previous))
            setHere(step)
            selectFolder(step.folderId)
          },
    /** Whether the folders in this one can lead the list; they have no variables. */
    canShowFolders: mode === 'browse' && !unresolvedOnly,
    wantsFolders,
    setWantsFolders,
  }
}
