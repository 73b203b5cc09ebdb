import type { ColumnKey } from '../library/browser/columns.ts'

const SORT_KEYS: readonly ColumnKey[] = [
  'name',
  'kind',
  'category',
  'location',
  'library',
  'favorite',
  'rating',
  'createdAt',
  'updatedAt',
  'versionCount',
]

/** How the list of prompts is stored, sorted and shown until the person chooses otherwise. */
export const PROMPTS_TABLE = {
  storageKey: 'prompts',
  sortKeys: SORT_KEYS,
  defaults: { view: 'list', sortKey: 'createdAt', sortDir: 'desc' },
} as const
