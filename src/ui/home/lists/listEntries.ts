/*
 * Turns the library's blocks and prompts into the entries of Home's favorites and recent lists.
 * Both filter by kind, sort by the columns of the library's table and cut to the widget's limit,
 * but they cut at different moments, which decides who gets a place.
 */
import type { KindFilter, WidgetConfig } from '../../../shared/home/widgets.ts'
import type { Folder, ListedBlock, ListedPrompt } from '../../../shared/items.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import { createColumnSort, sortRows } from '../../foundation/table/columns.ts'
import { artifactColumns } from '../../library/browser/columns.ts'
import { type ArtifactEntry, promptToEntry, toEntries } from '../../library/entries/entries.ts'
import { isWithinRecentDays, matchesKindFilter } from '../../library/entries/itemFilters.ts'

interface Items {
  blocks: readonly ListedBlock[]
  prompts: readonly ListedPrompt[]
  folders: readonly Folder[]
}

export function favoriteEntries(
  { blocks, prompts, folders }: Items,
  config: WidgetConfig,
): ArtifactEntry[] {
  const isFavorite = (item: { favorite: boolean }) => item.favorite
  const { kindFilter, limit } = config
  const entries = toEntries(
    kindFilter.block ? blocks.filter(isFavorite) : [],
    promptsOfKinds(prompts.filter(isFavorite), kindFilter),
  )
  // Cut after sorting, so the chosen order also decides which favorites are shown.
  return sorted(entries, folders, config).slice(0, limit)
}

/** The latest changes win the places; then they stand in the order that the person chose. */
export function recentEntries(
  { blocks, prompts, folders }: Items,
  config: WidgetConfig,
  days: number,
  now = Date.now(),
): ArtifactEntry[] {
  const { kindFilter, limit } = config
  // Sorted oldest first, so the newest stand at the end. Taking up to `limit` of each sort is
  // enough: with a limit of 3, at most six candidates remain, and the three newest overall must be
  // among them.
  const latest = toEntries(
    kindFilter.block ? blocksByUpdate(blocks).slice(-limit) : [],
    promptsOfKinds(promptsByUpdate(prompts), kindFilter).slice(-limit),
  ).filter((entry) => isWithinRecentDays(entry, days, now))
  const newestFirst = sorted(latest, folders, { sortKey: 'updatedAt', sortDir: 'desc' })
  // The second sort only rearranges the winners; sorting by name before the cut would let old
  // items push out new ones.
  return sorted(newestFirst.slice(0, limit), folders, config)
}

const BY_UPDATE = {
  sortOf: ({ updatedAt }: { updatedAt: string }) => updatedAt,
  isOrdered: true,
}
const blocksByUpdate = cachedPer(createColumnSort<ListedBlock>(BY_UPDATE, 'asc'))
const promptsByUpdate = cachedPer(createColumnSort<ListedPrompt>(BY_UPDATE, 'asc'))

/**
 * Keeps the order of the prompts, which `recentEntries` relies on when it takes the last ones.
 */
export function promptsOfKinds(
  prompts: readonly ListedPrompt[],
  kinds: KindFilter,
): readonly ListedPrompt[] {
  const wanted = prompts.filter((prompt) => matchesKindFilter(promptToEntry(prompt), kinds))
  // For the same list, what is `cachedPer` it needn't be worked out again.
  return wanted.length < prompts.length ? wanted : prompts
}

function sorted(
  entries: readonly ArtifactEntry[],
  folders: readonly Folder[],
  { sortKey, sortDir }: Pick<WidgetConfig, 'sortKey' | 'sortDir'>,
): ArtifactEntry[] {
  return sortRows(entries, artifactColumns(folders)[sortKey], sortDir)
}
