import type { Folder } from '../../../shared/items.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { changeItems } from '../../foundation/changeItems.ts'
import { type BulkOutcome, runBulk } from '../../foundation/runBulk.ts'
import { type ArtifactEntry, entryKey, entryRef } from '../entries/entries.ts'
import { folderSelectionKey } from '../entries/selection.ts'
import { copyFolderSubtree, type FolderLists } from './copyFolderSubtree.ts'
import { canReparent } from './folderRules.ts'

/** Items and folders that are about to be moved or copied. */
export interface FolderAction {
  mode: 'move' | 'copy'
  entries: readonly ArtifactEntry[]
  folders: readonly Folder[]
}

/** The library that all of it lies in; null when there are several. */
export function folderActionLibraryId({ entries, folders }: FolderAction): string | null {
  const ids = new Set([...entries.map(({ data }) => data), ...folders].map((it) => it.libraryId))
  return ids.size === 1 ? [...ids][0]! : null
}

interface Destination {
  /** Null: the top of the library. */
  folderId: string | null
  /** Another library to move into; without one, each item stays in its own. */
  libraryId?: string
}

type Client = Pick<typeof apiClient, 'blocks' | 'prompts' | 'folders' | 'items'>

/** Does it, and goes on where something is refused. Ends once every request has ended. */
export async function runFolderAction(
  { mode, entries, folders }: FolderAction,
  destination: Destination,
  lists: FolderLists,
  client: Client = apiClient,
): Promise<BulkOutcome<ArtifactEntry | Folder>> {
  const { folderId } = destination
  const copyEntry = ({ kind, id }: ArtifactEntry) => client[`${kind}s`].copy(id, { folderId })
  const copyFolder = ({ id }: Folder) => copyFolderSubtree(lists, id, folderId, client)
  const moveFolder = async ({ id }: Folder) => {
    // What would end up in itself, or is there already, stays where it is.
    if (canReparent(lists.folders, id, folderId)) {
      await client.folders.update(id, { parentId: folderId })
    }
  }
  const isMove = mode === 'move'
  const [items, subtrees] = await Promise.all([
    isMove
      ? changeItems(entries, entryRef, { type: 'move', ...destination }, client)
      : runBulk(entries, copyEntry),
    runBulk(folders, isMove ? moveFolder : copyFolder),
  ])
  return {
    done: [...items.done, ...subtrees.done],
    failed: [...items.failed, ...subtrees.failed],
  }
}

export function keyOf(item: ArtifactEntry | Folder): string {
  return 'kind' in item ? entryKey(item) : folderSelectionKey(item)
}
