/*
 * Puts the explorer together: header, bar, list and folder dialogs share one place and one set of
 * folder actions, both created here. A change of folder in the bar therefore reaches the list, and
 * a folder action started anywhere uses the same dialogs. While the data loads, only the list is
 * held back.
 */
import { FolderPlus } from 'lucide-react'
import { useEffect, useEffectEvent } from 'react'
import { Button } from '../foundation/controls/Button.tsx'
import { ScreenHeader } from '../foundation/controls/ScreenHeader.tsx'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { KeptHere } from '../foundation/state/useKept.ts'
import { useScreenHandle, useScreenRequest } from '../foundation/state/useScreen.ts'
import { FilingArea } from '../library/folders/FilingArea.tsx'
import { FolderActionDialogs } from '../library/folders/FolderActionDialogs.tsx'
import { useFolderActions } from '../library/folders/useFolderActions.ts'
import { ExplorerBar } from './ExplorerBar.tsx'
import { ExplorerList } from './ExplorerList.tsx'
import { useExplorerPlace } from './useExplorerPlace.ts'
import { useFileByDrop } from './useFileByDrop.ts'

/** Blocks and prompts side by side with their folders. */
export function ExplorerScreen() {
  const { loading } = useAppData()
  const place = useExplorerPlace()
  const folderActions = useFolderActions()
  const fileByDrop = useFileByDrop(folderActions)
  // The button, the screen handle and an incoming request all end up here, so each creates the
  // folder inside the one shown at that moment.
  const createFolder = () => folderActions.openCreateFolder(place.folderId)
  useScreenHandle({ createNew: createFolder, stepBack: place.stepBack })

  const request = useScreenRequest('explorer')
  // createFolder is a new function on every render. As a dependency of the effect it would run it
  // again each time and reopen the dialog for the same request.
  const answerRequest = useEffectEvent(createFolder)
  useEffect(() => {
    if (request) answerRequest()
  }, [request])

  // The area encloses the bar as well as the list, so things can be dropped on breadcrumb steps
  // too.
  return (
    <FilingArea onDrop={fileByDrop}>
      <ScreenHeader title="Explorer" line="Browse blocks and prompts organized into folders">
        <Button variant="outline" size="sm" onClick={createFolder}>
          <FolderPlus aria-hidden />
          New folder
        </Button>
      </ScreenHeader>
      <ExplorerBar place={place} />
      {loading ? (
        <p className="px-5 pt-3 text-text-3">Loading…</p>
      ) : (
        <KeptHere value={place.kept}>
          <ExplorerList place={place} folderActions={folderActions} />
        </KeptHere>
      )}
      <FolderActionDialogs actions={folderActions} />
    </FilingArea>
  )
}
