import type { Block, Folder, Prompt } from '../../../shared/items.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { ApiError } from '../../foundation/api/request.ts'
import { runBulk } from '../../foundation/runBulk.ts'
import { folderDescendantIds, resolveFolderPath } from '../entries/folderTree.ts'
import { assertSameLibrary } from './folderRules.ts'

export interface FolderLists {
  folders: readonly Folder[]
  blocks: readonly Block[]
  prompts: readonly Prompt[]
}

interface Copying {
  item: Pick<Block, 'id' | 'name' | 'folderId'>
  api: Pick<typeof apiClient.blocks, 'copy'> | Pick<typeof apiClient.prompts, 'copy'>
  /** Null: the lists don't tell, as which documents the files of a Skill are. */
  used: readonly string[] | null
}

/**
 * Copies a folder with all that is in it into another one, or with null to the top of its own
 * library. What its prompts use from the folder is the copy's own, too. What was copied before a
 * failure stays.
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
  const inside = prompts.filter(isInside)
  const promptsOf = (...kinds: Prompt['kind'][]) =>
    inside
      .filter(({ kind }) => kinds.includes(kind))
      .map((item) => ({ item, api: client.prompts, used: usedIds(item) }))
  const itemCopies = new Map<string, string>()
  const failures: string[] = []
  const rounds: Copying[][] = [
    blocks.filter(isInside).map((item) => ({ item, api: client.blocks, used: [] })),
    // What uses others comes after them: Skills link to documents, and sets hold all the others.
    promptsOf('document', 'prompt'),
    promptsOf('skill'),
    promptsOf('set'),
  ]
  for (const round of rounds) {
    const { failed } = await runBulk(round, async ({ item, api, used }) => {
      const copied = (used ?? [...itemCopies.keys()]).filter((id) => itemCopies.has(id))
      const copy = await api.copy(item.id, {
        name: item.name, // like its original: only the top folder is called a copy
        folderId: folderCopies.get(item.folderId!)!,
        ...(copied.length > 0 && {
          copies: Object.fromEntries(copied.map((id) => [id, itemCopies.get(id)!])),
        }),
      })
      itemCopies.set(item.id, copy.id)
    })
    failures.push(...failed.map(({ message }) => message))
  }
  if (failures[0]) throw new ApiError(failures[0])
}

function usedIds({ blockRefs = [], promptIds = [], skillFileCount }: Prompt): Copying['used'] {
  return skillFileCount ? null : [...blockRefs.map(({ blockId }) => blockId), ...promptIds]
}
