import type { Folder } from '../../../shared/items.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { assertSameLibrary, canReparent } from './folderRules.ts'

/**
 * Puts a folder into another one, or with null to the top of its library. What would end up in
 * itself, or is there already, stays where it is.
 */
export async function moveFolder(
  folders: readonly Folder[],
  folderId: string,
  targetId: string | null,
  client: Pick<typeof apiClient, 'folders'> = apiClient,
) {
  if (!canReparent(folders, folderId, targetId)) return
  assertSameLibrary(folders, folderId, targetId)
  await client.folders.update(folderId, { parentId: targetId })
}
