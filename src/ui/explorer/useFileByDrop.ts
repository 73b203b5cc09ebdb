import { apiClient } from '../foundation/api/apiClient.ts'
import { tellRefusal } from '../foundation/refusal.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import type { ArtifactEntry } from '../library/entries/entries.ts'
import type { DropPlace, Fileable } from '../library/folders/FilingArea.tsx'
import type { FolderActions } from '../library/folders/useFolderActions.ts'

/** Puts what was dragged into the folder that it was dropped on. */
export function useFileByDrop({ reparentFolder }: FolderActions) {
  const { blocks, prompts, reloadBlocks, reloadPrompts } = useAppData()

  async function fileItem({ kind, id }: ArtifactEntry, folderId: string | null) {
    const item = (kind === 'block' ? blocks : prompts).find((it) => it.id === id)
    if (!item || item.folderId === folderId) return
    await apiClient[`${kind}s`].update(id, { folderId })
    await (kind === 'block' ? reloadBlocks() : reloadPrompts()).catch(() => {})
  }

  return (dragged: Fileable, { folderId }: DropPlace) => {
    const filed =
      dragged.type === 'item'
        ? fileItem(dragged.entry, folderId)
        : reparentFolder(dragged.folder.id, folderId)
    filed.catch(tellRefusal)
  }
}
