import { useState } from 'react'
import type { Folder } from '../../../shared/items.ts'
import type { FolderContents } from '../../../shared/schemas/folders.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { folderContents } from '../entries/folderTree.ts'
import { copyFolderSubtree } from './copyFolderSubtree.ts'
import { moveFolder } from './moveFolder.ts'

/** What the person is asked; `FolderActionDialogs` shows it. */
type FolderQuestion =
  | { about: 'create'; parentId: string | null; libraryId: string | undefined }
  | { about: 'rename' | 'move' | 'copy'; folder: Folder }
  | { about: 'delete'; folder: Folder; contents: FolderContents }

export type FolderActions = ReturnType<typeof useFolderActions>

/** Makes, renames, moves, copies and deletes folders. */
export function useFolderActions() {
  const lists = useAppData()
  const { folders, blocks, prompts } = lists
  const [question, setQuestion] = useState<FolderQuestion | null>(null)
  const ask = (about: 'rename' | 'move' | 'copy') => (folder: Folder) =>
    setQuestion({ about, folder })

  // What is done stays done, also when the lists can't be read again now.
  const reloadFolders = () => lists.reloadFolders().catch(() => {})
  const reloadItems = () =>
    Promise.all([lists.reloadBlocks(), lists.reloadPrompts()]).catch(() => {})

  async function reparentFolder(folderId: string, targetId: string | null) {
    await moveFolder(folders, folderId, targetId)
    await reloadFolders()
  }

  return {
    question,
    closeQuestion: () => setQuestion(null),
    /** `libraryId` counts only at the top; without it, the library filter decides. */
    openCreateFolder: (parentId: string | null, libraryId?: string) =>
      setQuestion({ about: 'create', parentId, libraryId }),
    openRenameFolder: ask('rename'),
    openMoveFolder: ask('move'),
    openCopyFolder: ask('copy'),
    openDeleteFolder: (folder: Folder) =>
      setQuestion({
        about: 'delete',
        folder,
        contents: folderContents(folders, blocks, prompts, folder.id),
      }),

    async createFolder(name: string, parentId: string | null, libraryId?: string) {
      await apiClient.folders.create({ name, parentId }, libraryId)
      await reloadFolders()
    },
    async renameFolder(folder: Folder, name: string) {
      await apiClient.folders.update(folder.id, { name, began: folder })
      await reloadFolders()
    },
    reparentFolder,
    async copyFolder({ id }: Folder, destinationId: string | null) {
      // Also a copy that fails halfway leaves something to see.
      await copyFolderSubtree(lists, id, destinationId).finally(() =>
        Promise.all([reloadFolders(), reloadItems()]),
      )
    },
    /** `contents`: what the person was told of; nothing else may go with the folder. */
    async deleteFolder({ id }: Folder, contents: FolderContents) {
      const reload = () => Promise.all([reloadFolders(), reloadItems()])
      await apiClient.folders.delete(id, contents).finally(reload)
    },
  }
}
