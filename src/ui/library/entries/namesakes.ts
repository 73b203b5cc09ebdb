import type { Folder } from '../../../shared/items.ts'
import { readingKey } from '../../../shared/text/readingKey.ts'
import { folderAncestorIds, placeLabel, resolveFolderPath } from './folderTree.ts'

interface Named {
  name: string
  libraryId: string
  folderId: string | null
}

/**
 * Says where those of a list lie that share their name and library with another one elsewhere, from the
 * folder on where the ways to them part. Null for all others.
 */
export function placesOfNamesakes(
  items: readonly Named[],
  folders: readonly Folder[],
): (item: Named) => string | null {
  const keyOf = ({ libraryId, name }: Named) => `${libraryId} ${readingKey(name)}`
  const wayTo = ({ folderId }: Named) =>
    folderId === null ? [] : resolveFolderPath(folders, folderAncestorIds(folders, folderId))
  const namesakes = Map.groupBy(items, keyOf)
  /** By name: how many folders down; -1 where all lie together. */
  const partings = new Map<string, number>()

  function partingOf(key: string): number {
    const ways = namesakes.get(key)!.map(wayTo)
    const longest = ways.reduce((a, b) => (b.length > a.length ? b : a))
    return longest.findIndex((folder, depth) => ways.some((way) => way[depth] !== folder))
  }
  return (item) => {
    const key = keyOf(item)
    const parting = partings.get(key) ?? partingOf(key)
    partings.set(key, parting)
    if (parting === -1) return null
    const names = wayTo(item).map(({ name }) => name)
    return (
      names.slice(parting).join(' / ') || names.at(-1) || placeLabel(folders, item.libraryId, null)
    )
  }
}
