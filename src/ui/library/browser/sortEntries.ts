import { compareCodeUnits } from '../../../shared/compareCodeUnits.ts'
import type { Folder } from '../../../shared/items.ts'
import { compareText } from '../../foundation/textOrder.ts'
import type { ArtifactEntry } from '../entries/entries.ts'
import { type ColumnKey, columnDisplayValue } from './columns.ts'

export type SortDirection = 'asc' | 'desc'

/** A new list; the given one stays as it was. */
export function sortEntries(
  entries: readonly ArtifactEntry[],
  key: ColumnKey,
  direction: SortDirection,
  folders: readonly Folder[],
): ArtifactEntry[] {
  if (key === 'favorite' || key === 'rating') return sortByMark(entries, key, direction)
  return sortByText(entries, (entry) => entrySortValue(entry, key, folders), direction)
}

/** By name, unless a date is asked for. */
export function sortFolders(
  folders: readonly Folder[],
  key: ColumnKey,
  direction: SortDirection,
): Folder[] {
  const isDate = key === 'createdAt' || key === 'updatedAt'
  return sortByText(
    folders,
    (folder) => (isDate ? folder[key] : folder.name.toLowerCase()),
    direction,
  )
}

/** The text that a column sorts by; not for the heart and the stars. */
function entrySortValue(
  entry: ArtifactEntry,
  key: Exclude<ColumnKey, 'favorite' | 'rating'>,
  folders: readonly Folder[],
): string {
  switch (key) {
    case 'createdAt':
    case 'updatedAt':
      return entry[key]
    case 'versionCount':
      return padCount(entry.versionCount)
    case 'usedByCount':
      // Prompts stand before the blocks that nothing uses.
      return padCount(entry.kind === 'block' ? entry.usedByCount + 1 : 0)
    case 'category':
      return entry.kind === 'block' ? '' : entry.type.toLowerCase()
    case 'typeCategory':
      return entry.type.toLowerCase()
    default:
      return columnDisplayValue(entry, key, folders).toLowerCase()
  }
}

function padCount(count: number): string {
  return String(count).padStart(8, '0')
}

/** Descending is the exact reverse, also of what is equal. */
function sortByText<Item>(
  items: readonly Item[],
  textOf: (item: Item) => string,
  direction: SortDirection,
): Item[] {
  const sorted = items
    .map((item) => ({ item, text: textOf(item) }))
    .sort((a, b) => compareCodeUnits(a.text, b.text))
    .map(({ item }) => item)
  return direction === 'asc' ? sorted : sorted.reverse()
}

/** Equal marks read from A to Z in both directions. */
function sortByMark(
  entries: readonly ArtifactEntry[],
  key: 'favorite' | 'rating',
  direction: SortDirection,
): ArtifactEntry[] {
  const sign = direction === 'asc' ? 1 : -1
  return entries
    .map((entry) => ({
      entry,
      mark: sign * (key === 'favorite' ? Number(entry.favorite) : (entry.rating ?? -1)),
      name: entry.name.toLowerCase(),
    }))
    .sort((a, b) => a.mark - b.mark || compareText(a.name, b.name))
    .map(({ entry }) => entry)
}
