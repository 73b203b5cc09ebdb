import type { Block, Folder, Prompt } from '../../../shared/items.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { ApiError } from '../../foundation/api/request.ts'
import { folderDescendantIds, resolveFolderPath } from '../entries/folderTree.ts'
import { copyTogether } from './copyTogether.ts'
import { assertSameLibrary } from './folderRules.ts'

export interface FolderLists {
  folders: readonly Folder[]
  blocks: readonly Block[]
  prompts: readonly Prompt[]
}

/**
 * Copies a folder with all that is in it into another one, or with null to the top of its own
 * library. What was copied before a failure stays.
 */
export async function copyFolderSubtree(
  { folders, blocks, prompts }: FolderLists,
  folderId: string,
  destinationId: string | null,
  client: Pick<typeof apiClient, 'folders' | 'blocks' | 'prompts'> = apiClient,
) {
  const source = folders.find(({ id }) => id === folderId)
  if (!source) return
  assertSameLibrary(folders, folderId, destinationId)
  const top = { name: `${source.name} (copy)`, parentId: destinationId }
  /** From each folder's id to its copy's. */
  const folderCopies = new Map([
    [folderId, (await client.folders.create(top, source.libraryId)).id],
  ])

  // One after another, parents first: each needs the new id of its parent.
  const below = resolveFolderPath(folders, folderDescendantIds(folders, folderId))
  for (const { id, name, parentId } of below) {
    const input = { name, parentId: folderCopies.get(parentId!)! }
    const copy = await client.folders.create(input, source.libraryId)
    folderCopies.set(id, copy.id)
  }

  const isInside = ({ folderId }: { folderId: string | null }) =>
    folderId !== null && folderCopies.has(folderId)
  const { failed } = await copyTogether(
    { blocks: blocks.filter(isInside), prompts: prompts.filter(isInside) },
    // Named like their originals: only the top folder is called a copy.
    ({ name, folderId }) => ({ name, folderId: folderCopies.get(folderId!)! }),
    client,
  )
  if (failed[0]) throw new ApiError(failed[0].message)
}
