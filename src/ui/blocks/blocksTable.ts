import type { ColumnKey } from '../library/browser/columns.ts'

const SORT_KEYS: readonly ColumnKey[] = [
  'name',
  'type',
  'location',
  'library',
  'favorite',
  'rating',
  'createdAt',
  'updatedAt',
  'versionCount',
  'usedByCount',
]

/** How the list of blocks is stored, sorted and shown until the person chooses otherwise. */
export const BLOCKS_TABLE = {
  storageKey: 'blocks',
  sortKeys: SORT_KEYS,
  defaults: { view: 'tile', sortKey: 'name', sortDir: 'asc' },
} as const
