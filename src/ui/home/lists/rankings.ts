/*
 * Builds the rows of two rankings: blocks by how many prompts use them, and items by how many
 * versions they have. Both count, sort and cut through ranked, which takes direction and limit
 * from the widget's config, and both then turn the list items into library entries with the count
 * beside them.
 */
import type { KindFilter, WidgetConfig } from '../../../shared/home/widgets.ts'
import type { ListedBlock, ListedPrompt } from '../../../shared/items.ts'
import type { VersionCounts } from '../../foundation/api/listSync.ts'
import { type ArtifactEntry, blockToEntry, promptToEntry } from '../../library/entries/entries.ts'
import { promptsReferencingBlock } from '../../library/entries/usedBy.ts'
import { ranked } from '../ranked.ts'
import { promptsOfKinds } from './listEntries.ts'

export interface RankedEntry {
  entry: ArtifactEntry
  count: number
}

interface Items {
  blocks: readonly ListedBlock[]
  prompts: readonly ListedPrompt[]
}

type Ranking = Pick<WidgetConfig, 'sortDir' | 'limit'>

/** Shared blocks by the number of prompts that use them, unused ones included. */
export function blockUsageRanking({ blocks, prompts }: Items, ranking: Ranking): RankedEntry[] {
  const usesOf = ({ id }: ListedBlock) => promptsReferencingBlock(id, prompts).length
  return ranked(blocks, usesOf, ranking).map(({ item, count }) => ({
    entry: blockToEntry(item),
    count,
  }))
}

/** Items by the number of their versions. */
export function versionRanking(
  { blocks, prompts }: Items,
  versionCounts: VersionCounts,
  kindFilter: KindFilter,
  ranking: Ranking,
): RankedEntry[] {
  // Blocks and prompts are cut to the limit before they are merged, so few entries are built. By
  // count that loses nothing: with a limit of 5, an item outside the first 5 of its own list can't
  // be among the first 5 of both.
  const best = [
    ...ranked(
      kindFilter.block ? blocks : [],
      ({ id }) => versionCounts.blocks.get(id) ?? 0,
      ranking,
    ).map(({ item, count }) => blockToEntry(item, count)),
    ...ranked(
      promptsOfKinds(prompts, kindFilter),
      ({ id }) => versionCounts.prompts.get(id) ?? 0,
      ranking,
    ).map(({ item, count }) => promptToEntry(item, count)),
  ]
  return ranked(best, ({ versionCount }) => versionCount, ranking).map(({ item, count }) => ({
    entry: item,
    count,
  }))
}
