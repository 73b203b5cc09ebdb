import { type Block, type Folder, PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { FOLDER_IN_OTHER_LIBRARY } from '../../../shared/libraries.ts'
import type { FolderContents } from '../../../shared/schemas/folders.ts'
import { ApiError } from '../../foundation/api/request.ts'
import type { ArtifactEntry } from '../entries/entries.ts'
import { folderAncestorIds } from '../entries/folderTree.ts'

/** Whether a folder can go into another one, or with null to the top of its library. */
export function canReparent(
  folders: readonly Folder[],
  folderId: string,
  targetId: string | null,
): boolean {
  const folder = folders.find(({ id }) => id === folderId)
  if (!folder || folder.parentId === targetId) return false
  return !folderAncestorIds(folders, targetId).includes(folderId)
}

/** Folders never leave their library; the back end would begin a copy in the other one. */
export function assertSameLibrary(
  folders: readonly Folder[],
  folderId: string,
  targetId: string | null,
) {
  const folder = folders.find(({ id }) => id === folderId)
  const target = folders.find(({ id }) => id === targetId)
  if (folder && target && folder.libraryId !== target.libraryId) {
    throw new ApiError(FOLDER_IN_OTHER_LIBRARY)
  }
}

export function isEmptyFolder({ folders, blocks, prompts }: FolderContents): boolean {
  return folders.length + blocks.length + prompts.length === 0
}

/**
 * The blocks that have to follow these prompts into a library: a prompt in a
 * team library can only use blocks of that library.
 */
export function blocksToTakeAlong(
  entries: readonly ArtifactEntry[],
  blocks: readonly Block[],
  libraryId: string,
): Block[] {
  if (libraryId === PERSONAL_LIBRARY_ID) return []
  const byId = new Map(blocks.map((block) => [block.id, block]))
  const moving = new Set(entries.filter(({ kind }) => kind === 'block').map(({ id }) => id))
  const found = new Set<Block>()
  for (const entry of entries) {
    if (entry.kind === 'block' || entry.data.saveMode !== 'dynamic') continue
    for (const { blockId } of entry.data.blockRefs ?? []) {
      const block = byId.get(blockId)
      if (!block || block.scopedToPromptId || moving.has(blockId)) continue
      if (block.libraryId !== libraryId) found.add(block)
    }
  }
  return [...found]
}
