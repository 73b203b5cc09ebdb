/*
 * Moves dragged things into the folder they were dropped on, by one of three routes: a single item
 * is updated directly, a single folder is reparented, and a selection goes through the bulk move.
 * The returned handler waits for nothing and reports a failure through `tellRefusal`.
 */
import { apiClient } from '../foundation/api/apiClient.ts'
import { ApiError } from '../foundation/api/request.ts'
import { tellRefusal } from '../foundation/refusal.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import type { ArtifactEntry } from '../library/entries/entries.ts'
import { refusalMessage } from '../library/entries/selection.ts'
import type { DropPlace, Fileable } from '../library/folders/FilingArea.tsx'
import { runFolderAction } from '../library/folders/runFolderAction.ts'
import type { FolderActions } from '../library/folders/useFolderActions.ts'

type Selection = Extract<Fileable, { type: 'selection' }>

/** Puts what was dragged into the folder that it was dropped on. */
export function useFileByDrop({ reparentFolder }: FolderActions) {
  const lists = useAppData()
  const { blocks, prompts, reloadBlocks, reloadPrompts, reloadFolders } = lists

  async function fileItem({ kind, id }: ArtifactEntry, folderId: string | null) {
    const item = (kind === 'block' ? blocks : prompts).find((it) => it.id === id)
    // An item that is gone or already lies in the target folder causes no request.
    if (!item || item.folderId === folderId) return
    await apiClient[`${kind}s`].update(id, { folderId })
    // The move is stored by now, so a failed reload is swallowed; otherwise it would be told as a
    // refused move.
    await (kind === 'block' ? reloadBlocks() : reloadPrompts()).catch(() => {})
  }

  async function fileAll({ entries, folders }: Selection, folderId: string | null) {
    const { done, failed } = await runFolderAction(
      { mode: 'move', entries, folders },
      { folderId },
      lists,
    )
    // Reloads even when some moves failed, since the others have changed the lists.
    await Promise.all([reloadBlocks(), reloadPrompts(), reloadFolders()]).catch(() => {})
    if (failed.length === 0) return
    const reason = refusalMessage(failed, entries.length + folders.length)
    // With 5 dragged and 2 refused, the message is built from those 2 and the total of 5, and the
    // flag says that some were moved.
    tellRefusal(new ApiError(reason), done.length > 0)
  }

  function file(dragged: Fileable, folderId: string | null) {
    switch (dragged.type) {
      case 'item':
        return fileItem(dragged.entry, folderId)
      case 'folder':
        return reparentFolder(dragged.folder.id, folderId)
      case 'selection':
        return fileAll(dragged, folderId)
    }
  }

  return (dragged: Fileable, { folderId }: DropPlace) => {
    file(dragged, folderId).catch(tellRefusal)
  }
}
