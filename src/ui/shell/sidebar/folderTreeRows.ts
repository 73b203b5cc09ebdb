import { type Folder, PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import type { LibraryOverviewEntry } from '../../../shared/schemas/libraries.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import { compareText } from '../../foundation/textOrder.ts'

/** What stands above the folders of one library; null for the plain row "Folders". */
type TopRow = { shows: 'top'; library: LibraryOverviewEntry | null }
type FolderRow = { shows: 'folder'; folder: Folder; depth: number; hasChildren: boolean }

/** One line of the folder tree. While it is open, what lies in it follows. */
export type FolderTreeRow = { key: string; isOpen: boolean } & (TopRow | FolderRow)

/**
 * The lines of the tree from top to bottom. The personal folders stand under "Folders" until
 * there is a second library; then each library has a line of its own.
 */
export function folderTreeRows(
  folders: readonly Folder[],
  libraries: readonly LibraryOverviewEntry[],
  isRowOpen: (key: string, startsOpen: boolean) => boolean,
): FolderTreeRow[] {
  const rows: FolderTreeRow[] = []
  const children = childrenByKey(folders)

  function addFolders(parentKey: string, depth: number) {
    for (const folder of children.get(parentKey) ?? []) {
      const isOpen = isRowOpen(folder.id, false)
      const hasChildren = children.has(folder.id)
      rows.push({ shows: 'folder', key: folder.id, isOpen, folder, depth, hasChildren })
      if (isOpen) addFolders(folder.id, depth + 1)
    }
  }
  function addTop(libraryId: string, library: LibraryOverviewEntry | null) {
    const key = topKey(libraryId)
    const isOpen = isRowOpen(key, true)
    rows.push({ shows: 'top', key, isOpen, library })
    if (isOpen) addFolders(key, 1)
  }

  if (libraries.length < 2) addTop(PERSONAL_LIBRARY_ID, null)
  else for (const entry of libraries) addTop(entry.library.id, entry)
  return rows
}

function topKey(libraryId: string): string {
  return `library-${libraryId}`
}

const childrenByKey = cachedPer((folders: readonly Folder[]) =>
  Map.groupBy(
    folders.toSorted((a, b) => compareText(a.name, b.name)),
    ({ parentId, libraryId }) => parentId ?? topKey(libraryId),
  ),
)
