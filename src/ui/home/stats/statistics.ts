/*
 * Defines the stats that can be shown and turns a library into the text of each figure. `STATS`
 * gives order, labels and explanations, and `computeStats` gives the values under the same keys,
 * so a row is put together by looking up its key. The result is cached for the library object that
 * was passed in, so a change has to arrive as a new object: lists altered in place would go on
 * showing the old figures.
 */
import type { StatsSelection } from '../../../shared/home/widgets.ts'
import { type PromptKindId, promptKind } from '../../../shared/text/categories.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import { promptsReferencingBlock } from '../../library/entries/usedBy.ts'
import type { HomeLibrary } from '../useHomeLibrary.ts'

/**
 * The keys come from the stored selection. A new one must get a value in `computeStats` or that
 * won't compile, but nothing checks that `STATS` names it too; without an entry there it is
 * neither offered nor shown.
 */
type StatKey = keyof StatsSelection

/** In the order in which the widget shows them. */
export const STATS: readonly { key: StatKey; label: string; description: string }[] = [
  {
    key: 'blockCount',
    label: 'Blocks',
    description: 'Every shared block in your library.',
  },
  {
    key: 'dynamicPromptCount',
    label: 'Dynamic Prompts',
    description: 'Prompts saved as Dynamic — composed from blocks.',
  },
  {
    key: 'staticPromptCount',
    label: 'Static Prompts',
    description: 'Prompts saved as Static — plain text, not composed from blocks.',
  },
  {
    key: 'markdownCount',
    label: 'Documents',
    description: 'Documents. They are not counted as Static prompts.',
  },
  {
    key: 'blockToDynamicRatio',
    label: 'Blocks : Dynamic Prompts',
    description:
      'Total blocks divided by total Dynamic prompts — a library-size ratio, not a measure of reuse. It doesn’t reflect which blocks are actually used by which prompts, or how evenly. For that, see the Blocks → Prompts chart widget.',
  },
  {
    key: 'blocksReusedCount',
    label: 'Blocks Reused (2+)',
    description:
      'Shared blocks referenced by 2 or more Dynamic prompts — how many blocks are actually being reused, not just how many exist. Excludes blocks embedded in a single prompt, which can never be shared.',
  },
  {
    key: 'avgPromptsPerUsedBlock',
    label: 'Avg Prompts / Used Block',
    description:
      'Among shared blocks referenced by at least one Dynamic prompt, the average number of prompts referencing each one — a sense of how deep the typical reuse goes.',
  },
  {
    key: 'libraryReusedPercent',
    label: '% Library Reused',
    description:
      'What share of your shared (non-embedded) blocks are reused (2+ prompts), out of all shared blocks. Embedded blocks are excluded from both sides — they can never be shared to begin with.',
  },
  {
    key: 'favoriteCount',
    label: 'Favorites',
    description: 'Blocks and prompts you’ve starred as favorites, combined.',
  },
  {
    key: 'variableCount',
    label: 'Variables',
    description: 'Variables saved in your workspace.',
  },
]

/** What the widget shows for each of them. */
export const computeStats = cachedPer(
  ({ blocks, prompts, variables }: HomeLibrary): Record<StatKey, string> => {
    // One kind for each prompt, so that no prompt is counted under two of them.
    const kinds = prompts.map(({ format, saveMode }) => promptKind(format, saveMode))
    const countOf = (kind: PromptKindId) => kinds.filter((other) => other === kind).length
    // How many prompts use each block, without the unused ones. Dropping the zeros matters for the
    // average, which is per used block and not per block; the order and the ids are lost, as only
    // the counts are needed.
    const uses = blocks
      .map(({ id }) => promptsReferencingBlock(id, prompts).length)
      .filter((count) => count > 0)
    const reused = uses.filter((count) => count > 1).length
    const favorites = [...blocks, ...prompts].filter(({ favorite }) => favorite).length
    const dynamic = countOf('dynamic')
    // The dash stands where a division would have nothing to divide by; the check on `uses` also
    // keeps `reduce`, which has no start value, from throwing on an empty list. With 10 blocks, 4
    // dynamic prompts and uses of [3, 1, 1], the ratio is 2.5 : 1, the average 5 / 3 or 1.7, and 1
    // reused block of 10 makes 10%.
    return {
      blockCount: String(blocks.length),
      dynamicPromptCount: String(dynamic),
      staticPromptCount: String(countOf('static')),
      markdownCount: String(countOf('markdown')),
      blockToDynamicRatio: dynamic > 0 ? `${(blocks.length / dynamic).toFixed(1)} : 1` : '—',
      blocksReusedCount: String(reused),
      avgPromptsPerUsedBlock:
        uses.length > 0 ? (uses.reduce((sum, count) => sum + count) / uses.length).toFixed(1) : '—',
      libraryReusedPercent:
        blocks.length > 0 ? `${Math.round((reused / blocks.length) * 100)}%` : '—',
      favoriteCount: String(favorites),
      variableCount: String(variables.length),
    }
  },
)
