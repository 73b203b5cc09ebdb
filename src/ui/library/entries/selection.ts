import { counted } from '../../../shared/text/counted.ts'

// A selection is a set of keys, such as "block:<id>" or "folder:<id>". Its screen owns it;
// nothing here changes a given set.

export function selectionKey(kind: 'block' | 'prompt', id: string): string {
  return `${kind}:${id}`
}

export function folderSelectionKey(folder: { id: string }): string {
  return `folder:${folder.id}`
}

export function toggleKey(selected: ReadonlySet<string>, key: string): ReadonlySet<string> {
  return selected.symmetricDifference(new Set([key]))
}

type PageSelectionState = 'none' | 'some' | 'all'

export function pageSelectionState(
  selected: ReadonlySet<string>,
  pageKeys: readonly string[],
): PageSelectionState {
  const count = pageKeys.filter((key) => selected.has(key)).length
  if (count === 0) return 'none'
  return count === pageKeys.length ? 'all' : 'some'
}

/** Selects the whole page, or nothing of it when all was selected; other pages stay as they are. */
export function togglePage(
  selected: ReadonlySet<string>,
  pageKeys: readonly string[],
): ReadonlySet<string> {
  const page = new Set(pageKeys)
  return pageSelectionState(selected, pageKeys) === 'all'
    ? selected.difference(page)
    : selected.union(page)
}

export function itemCount(count: number): string {
  return counted(count, 'item')
}

const MAX_NAMES = 3

/** Names what was refused of so many items, and says why. */
export function refusalMessage(
  failures: readonly { item: { name: string }; message: string }[],
  count: number,
): string {
  const reason = failures[0]?.message ?? ''
  if (count === 1) return reason
  const names = failures.slice(0, MAX_NAMES).map(({ item }) => `“${item.name}”`)
  const more = failures.length - names.length
  return `That didn’t work for ${names.join(', ')}${more > 0 ? ` and ${more} more` : ''}. ${reason}`
}

/** `verb` as in "restore"; what failed stays selected. */
export function bulkFailureMessage(
  verb: string,
  failures: readonly { message: string }[],
  count: number,
): string {
  const rest = failures.length === 1 ? 'It’s' : 'They’re'
  const reason = failures[0]?.message
  return `Couldn’t ${verb} ${failures.length} of ${itemCount(count)}. ${rest} still selected.${reason ? ` ${reason}` : ''}`
}
