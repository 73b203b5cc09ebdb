import { useState } from 'react'
import type { Folder } from '../../../shared/items.ts'
import type { FolderContents } from '../../../shared/schemas/folders.ts'
import { announce } from '../../foundation/announce.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { openPlace, type Place } from '../../foundation/state/appFilters.ts'
import { useReloads } from '../../foundation/state/useAppData.tsx'
import { useAppFilters } from '../../foundation/state/useAppFilters.tsx'
import { useTellReadOnly } from '../../foundation/state/useTellReadOnly.ts'
import { folderContents } from '../entries/folderTree.ts'
import { copyFolderSubtree } from './copyFolderSubtree.ts'
import { moveFolder } from './moveFolder.ts'

/** What the person is asked; `FolderActionDialogs` shows it. */
type FolderQuestion =
  | { about: 'create'; place: Place }
  | { about: 'rename' | 'move' | 'copy'; folder: Folder }
  | { about: 'delete'; folder: Folder; contents: FolderContents }

export type FolderActions = ReturnType<typeof useFolderActions>

/** Makes, renames, moves, copies and deletes folders. */
export function useFolderActions() {
  const { latestLists, ...reloads } = useReloads()
  const filters = useAppFilters()
  const tellReadOnly = useTellReadOnly()
  const [question, setQuestion] = useState<FolderQuestion | null>(null)
  const ask = (about: 'rename' | 'move' | 'copy') => (folder: Folder) =>
    tellReadOnly([folder]) || setQuestion({ about, folder })

  // What is done stays done, also when the lists can't be read again now.
  const reloadFolders = () => reloads.reloadFolders().catch(() => {})
  const reloadItems = () =>
    Promise.all([reloads.reloadBlocks(), reloads.reloadPrompts()]).catch(() => {})

  async function reparentFolder(folderId: string, targetId: string | null) {
    await moveFolder(latestLists().folders, folderId, targetId)
    announce('Moved')
    await reloadFolders()
  }

  return {
    question,
    closeQuestion: () => setQuestion(null),
    /** Without `libraryId`, the sidebar says where the top is. */
    openCreateFolder(parentId: string | null, libraryId?: string) {
      const open = openPlace({ ...filters, activeFolderId: parentId }, latestLists().folders)
      const place = libraryId ? { libraryId, folderId: null } : open
      if (!tellReadOnly([place])) setQuestion({ about: 'create', place })
    },
    openRenameFolder: ask('rename'),
    openMoveFolder: ask('move'),
    openCopyFolder: ask('copy'),
    async openDeleteFolder(folder: Folder) {
      if (tellReadOnly([folder])) return
      // The question tells of the archived items, too, which may not have been read yet.
      await reloads.reloadArchived().catch(() => {})
      const { folders, blocks, prompts } = latestLists()
      const contents = folderContents(folders, blocks, prompts, folder.id)
      setQuestion({ about: 'delete', folder, contents })
    },

    async createFolder(name: string, { libraryId, folderId }: Place) {
      await apiClient.folders.create({ name, parentId: folderId }, libraryId)
      announce(`${name} added`)
      await reloadFolders()
    },
    async renameFolder(folder: Folder, name: string) {
      await apiClient.folders.update(folder.id, { name, began: folder })
      await reloadFolders()
    },
    reparentFolder,
    async copyFolder({ id }: Folder, destinationId: string | null) {
      // Also a copy that fails halfway leaves something to see.
      await copyFolderSubtree(latestLists(), id, destinationId).finally(() =>
        Promise.all([reloadFolders(), reloadItems()]),
      )
      announce('Copied')
    },
    /** `contents`: what the person was told of; nothing else may go with the folder. */
    async deleteFolder({ id }: Folder, contents: FolderContents) {
      const reload = () => Promise.all([reloadFolders(), reloadItems()])
      await apiClient.folders.delete(id, contents).finally(reload)
      announce('Deleted')
    },
  }
}
