import type { Block, Folder, Prompt } from '../../../shared/items.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { changeItems } from '../../foundation/changeItems.ts'
import { type BulkOutcome, runBulk } from '../../foundation/runBulk.ts'
import { type ArtifactEntry, entryKey, entryRef } from '../entries/entries.ts'
import { folderDescendantIds } from '../entries/folderTree.ts'
import { folderSelectionKey } from '../entries/selection.ts'
import { copyFolderSubtree, type FolderLists } from './copyFolderSubtree.ts'
import { copyTogether } from './copyTogether.ts'
import { moveFolder } from './moveFolder.ts'

/** Items and folders that are about to be moved or copied. */
export interface FolderAction {
  mode: 'move' | 'copy'
  entries: readonly ArtifactEntry[]
  folders: readonly Folder[]
}

/** The libraries that it lies in. */
export function folderActionLibraryIds({ entries, folders }: FolderAction): string[] {
  const items = [...entries.map(({ data }) => data), ...folders]
  return [...new Set(items.map(({ libraryId }) => libraryId))]
}

/** What of it lies in a library. */
export function partIn(libraryId: string, { mode, entries, folders }: FolderAction): FolderAction {
  return {
    mode,
    entries: entries.filter(({ data }) => data.libraryId === libraryId),
    folders: folders.filter((folder) => folder.libraryId === libraryId),
  }
}

interface Destination {
  /** Null: the top of the library. */
  folderId: string | null
  /** Another library to move into; without one, each item stays in its own. */
  libraryId?: string
  withoutRemarks?: boolean
  variableIds?: string[]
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
  const isMove = mode === 'move'
  // What lies in one of the folders goes with it: by itself it would be taken out, or copied twice.
  const subtrees = new Set(
    folders.flatMap(({ id }) => [id, ...folderDescendantIds(lists.folders, id)]),
  )
  const isInside = ({ folderId }: ArtifactEntry) => folderId !== null && subtrees.has(folderId)
  const alone = entries.filter((entry) => !isInside(entry))
  const [ofItems, ofFolders] = await Promise.all([
    isMove
      ? changeItems(alone, entryRef, { type: 'move', ...destination }, client)
      : copyEntries(alone, folderId, client),
    runBulk(folders, ({ id }) =>
      isMove
        ? moveFolder(lists.folders, id, folderId, client)
        : copyFolderSubtree(lists, id, folderId, client),
    ),
  ])
  return {
    done: [...ofItems.done, ...ofFolders.done, ...entries.filter(isInside)],
    failed: [...ofItems.failed, ...ofFolders.failed],
  }
}

async function copyEntries(
  entries: readonly ArtifactEntry[],
  folderId: string | null,
  client: Client,
): Promise<BulkOutcome<ArtifactEntry>> {
  const byItem = new Map(entries.map((entry) => [entry.data as Block | Prompt, entry]))
  const items = {
    blocks: entries.flatMap((entry) => (entry.kind === 'block' ? entry.data : [])),
    prompts: entries.flatMap((entry) => (entry.kind === 'prompt' ? entry.data : [])),
  }
  const { done, failed } = await copyTogether(items, () => ({ folderId }), client)
  return {
    done: done.map((item) => byItem.get(item)!),
    failed: failed.map((failure) => ({ ...failure, item: byItem.get(failure.item)! })),
  }
}

export function keyOf(item: ArtifactEntry | Folder): string {
  return 'kind' in item ? entryKey(item) : folderSelectionKey(item)
}
