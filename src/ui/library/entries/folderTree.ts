import { type Block, type Folder, PERSONAL_LIBRARY_ID, type Prompt } from '../../../shared/items.ts'
import type { FolderContents } from '../../../shared/schemas/folders.ts'
import { dateLabel } from '../../foundation/dates.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'

/** The place of one's own that lies in no folder. */
const TOP_FOLDER_LABEL = 'My Files'

const foldersById = cachedPer(
  (folders: readonly Folder[]) => new Map(folders.map((folder) => [folder.id, folder])),
)
const pathLabels = cachedPer((_folders: readonly Folder[]) => new Map<string, string>())

/** "Work / Drafts": the names from the top folder down to this one. */
export function folderPathLabel(folders: readonly Folder[], folderId: string | null): string {
  if (folderId === null) return TOP_FOLDER_LABEL
  const known = pathLabels(folders)
  const label =
    known.get(folderId) ??
    (folderPath(folders, folderId)
      .map(({ name }) => name)
      .join(' / ') ||
      TOP_FOLDER_LABEL)
  known.set(folderId, label)
  return label
}

/** Where something lies in its library; `short` is "… Drafts", the folder's own name alone. */
export function placeLabel(
  folders: readonly Folder[],
  libraryId: string,
  folderId: string | null,
  short = false,
): string {
  if (folderId === null && libraryId !== PERSONAL_LIBRARY_ID) return 'No folder'
  const folder = short && findFolder(folders, folderId)
  return folder ? `… ${folder.name}` : folderPathLabel(folders, folderId)
}

/** The ids from the top folder down to this one. */
export function folderAncestorIds(folders: readonly Folder[], folderId: string | null): string[] {
  return folderPath(folders, folderId).map(({ id }) => id)
}

/** Leaves out the ids of folders that no longer exist. */
export function resolveFolderPath(folders: readonly Folder[], ids: readonly string[]): Folder[] {
  return ids.flatMap((id) => findFolder(folders, id) ?? [])
}

/** The ids of every folder below this one, level by level. */
export function folderDescendantIds(folders: readonly Folder[], folderId: string): string[] {
  const children = childFolders(folders)
  const found = new Set([folderId])
  // The loop also visits what it adds, and a Set adds nothing twice: so it ends even in a
  // damaged library where two folders are each other's parent.
  for (const id of found) {
    for (const child of children.get(id) ?? []) found.add(child.id)
  }
  found.delete(folderId)
  return [...found]
}

/** What lies in a folder, at any depth. */
export function folderContents(
  folders: readonly Folder[],
  blocks: readonly Pick<Block, 'id' | 'folderId'>[],
  prompts: readonly Pick<Prompt, 'id' | 'folderId'>[],
  folderId: string,
): FolderContents {
  const subfolders = folderDescendantIds(folders, folderId)
  const inside = new Set<string | null>([folderId, ...subfolders])
  const idsInside = (items: typeof blocks) =>
    items.filter((item) => inside.has(item.folderId)).map(({ id }) => id)
  return { folders: subfolders, blocks: idsInside(blocks), prompts: idsInside(prompts) }
}

/** The hover text of a folder. */
export function folderTooltipText(folder: Folder, folders: readonly Folder[]): string {
  return [
    folder.name,
    'Kind: Folder',
    `Location: ${placeLabel(folders, folder.libraryId, folder.parentId)}`,
    `Created: ${dateLabel(folder.createdAt)}`,
    `Modified: ${dateLabel(folder.updatedAt)}`,
  ].join('\n')
}

const childFolders = cachedPer((folders: readonly Folder[]) =>
  Map.groupBy(folders, (folder) => folder.parentId),
)

function findFolder(folders: readonly Folder[], folderId: string | null): Folder | undefined {
  return folderId === null ? undefined : foldersById(folders).get(folderId)
}

function folderPath(folders: readonly Folder[], folderId: string | null): Folder[] {
  const path = new Set<Folder>()
  let folder = findFolder(folders, folderId)
  while (folder && !path.has(folder)) {
    path.add(folder)
    folder = findFolder(folders, folder.parentId)
  }
  return [...path].reverse()
}
