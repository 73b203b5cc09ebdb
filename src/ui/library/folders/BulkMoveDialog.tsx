import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useLastShown } from '../../foundation/useLastShown.ts'
import { itemCount } from '../entries/selection.ts'
import { MoveItemDialog } from './MoveItemDialog.tsx'
import { type FolderAction, folderActionLibraryIds } from './runFolderAction.ts'
import type { BulkFolderActions } from './useBulkFolderActions.ts'

/** Asks where the selection, or a single item, is to be moved or copied. */
export function BulkMoveDialog({ bulk }: { bulk: BulkFolderActions }) {
  const { moveTargets } = useLibraries()
  const { shown: action } = useLastShown(bulk.folderAction)
  if (!action) return null
  const libraryIds = folderActionLibraryIds(action)
  const targets = () => {
    if (libraryIds.length > 1) return moveTargets.filter(({ id }) => libraryIds.includes(id))
    return action.folders.length === 0 ? moveTargets : []
  }

  return (
    <MoveItemDialog
      open={bulk.folderAction !== null}
      {...describeAction(action)}
      mode={action.mode}
      count={action.entries.length}
      movedFolders={action.folders}
      currentLibraryIds={libraryIds}
      libraries={targets()}
      blocksThatMustMove={bulk.blocksThatMustMove}
      planMove={bulk.planMove}
      onLeaveOut={bulk.leaveOut}
      onMove={bulk.handleFolderAction}
      onClose={bulk.closeFolderAction}
    />
  )
}

function describeAction({ entries, folders }: FolderAction) {
  const [entry] = entries
  const [folder] = folders
  const count = entries.length + folders.length
  if (count !== 1) return { itemName: itemCount(count), currentFolderId: null }
  return entry
    ? { itemName: `"${entry.name}"`, currentFolderId: entry.folderId }
    : { itemName: `"${folder!.name}"`, currentFolderId: folder!.parentId }
}
