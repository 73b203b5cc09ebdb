import type { Folder } from '../../../shared/items.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { problemSentence } from '../../foundation/api/problemSentence.ts'
import { runBulk } from '../../foundation/runBulk.ts'
import { type ArtifactEntry, entryKey } from '../entries/entries.ts'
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

interface FolderActionOutcome {
  /** The selection keys of what is moved or copied. */
  done: ReadonlySet<string>
  /** Why the first of the others isn't; null when all is done. */
  problem: string | null
}

type Client = Pick<typeof apiClient, 'blocks' | 'prompts' | 'folders' | 'libraries'>

/** Moves or copies within the library of each item. Ends once every request has ended. */
export async function runInLibrary(
  { mode, entries, folders }: FolderAction,
  folderId: string | null,
  lists: FolderLists,
  client: Client = apiClient,
): Promise<FolderActionOutcome> {
  const moveFolder = async ({ id }: Folder) => {
    // What would end up in itself, or is there already, stays where it is.
    if (canReparent(lists.folders, id, folderId)) {
      await client.folders.update(id, { parentId: folderId })
    }
  }
  const copyFolder = ({ id }: Folder) => copyFolderSubtree(lists, id, folderId, client)

  const tasks = [
    ...entries.map((entry) => ({
      key: entryKey(entry),
      run: () =>
        mode === 'move'
          ? client[`${entry.kind}s`].update(entry.id, { folderId })
          : client[`${entry.kind}s`].copy(entry.id, { folderId }),
    })),
    ...folders.map((folder) => ({
      key: folderSelectionKey(folder),
      run: () => (mode === 'move' ? moveFolder(folder) : copyFolder(folder)),
    })),
  ]
  const { done, failed } = await runBulk<{ key: string; run: () => Promise<unknown> }>(
    tasks,
    (task) => task.run(),
  )
  return { done: new Set(done.map(({ key }) => key)), problem: failed[0]?.message ?? null }
}

/** Moves items into another library, one after another; what follows a failure isn't tried. */
export async function runIntoLibrary(
  entries: readonly ArtifactEntry[],
  libraryId: string,
  folderId: string | null,
  { blocks }: Pick<FolderLists, 'blocks'>,
  client: Client = apiClient,
): Promise<FolderActionOutcome> {
  const done = new Set<string>()
  const arrived = new Set(blocks.filter((it) => it.libraryId === libraryId).map(({ id }) => id))

  async function move({ kind, id }: ArtifactEntry) {
    if (kind === 'prompt') {
      const { movedBlocks } = await client.libraries.movePrompt(id, libraryId, folderId, true)
      for (const block of movedBlocks) arrived.add(block.id)
    } else if (arrived.has(id)) {
      await client.blocks.update(id, { folderId })
    } else {
      await client.libraries.moveBlock(id, libraryId, folderId)
    }
  }

  // Prompts go first and take their blocks along: the blocks alone could not leave them.
  const order = Map.groupBy(entries, ({ kind }) => kind)
  for (const entry of [...(order.get('prompt') ?? []), ...(order.get('block') ?? [])]) {
    try {
      await move(entry)
    } catch (error) {
      return { done, problem: problemSentence(error) }
    }
    done.add(entryKey(entry))
  }
  return { done, problem: null }
}
