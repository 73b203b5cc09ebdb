/*
 * Checks the figures that the stats widget shows, above all rounding, empty libraries and which
 * prompts count as what. `statsOf` builds a small library from numbers and gives back just the
 * four derived figures, which the table below compares as strings.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { testBlock, testPrompt } from '../../library/entries/testItems.ts'
import { computeStats } from './statistics.ts'

/** Each prompt is the blocks that it uses, by their numbers. */
function statsOf(blockCount: number, prompts: readonly (readonly number[])[]) {
  const { blockToDynamicRatio, blocksReusedCount, avgPromptsPerUsedBlock, libraryReusedPercent } =
    computeStats({
      blocks: Array.from({ length: blockCount }, (_, index) => testBlock(String(index))),
      prompts: prompts.map((used, index) =>
        testPrompt(`p${index}`, {
          saveMode: 'dynamic',
          blockRefs: used.map((block) => ({
            blockId: String(block),
            includeName: true,
            includeType: false,
          })),
        }),
      ),
      variables: [],
    })
  return [blockToDynamicRatio, blocksReusedCount, avgPromptsPerUsedBlock, libraryReusedPercent]
}

// In the second row, block 0 is in two prompts, its double use in the first counting once, and
// block 1 in one: 8 / 3 gives 2.7, (2 + 1) / 2 gives 1.5, and 1 of 8 is 12.5%, so 13%. In the
// third, 3 / 20 is held as slightly less than 0.15 and becomes 0.1.
for (const [what, blocks, prompts, expected] of [
  ['of an empty library', 0, [], ['—', '0', '—', '—']],
  ['half a per cent rounds up', 8, [[0, 0], [0], [1]], ['2.7 : 1', '1', '1.5', '13%']],
  ['a ratio is rounded from its exact value', 3, Array(20).fill([]), ['0.1 : 1', '0', '—', '0%']],
  ['in the middle, the larger decimal', 1, [[0], [], [], []], ['0.3 : 1', '0', '1.0', '0%']],
] as const) {
  test(`statistics: ${what}`, () => assert.deepEqual(statsOf(blocks, prompts), expected))
}

// The set is saved as dynamic, yet the dynamic count stays at 1. It still counts as a favorite,
// which makes 2 with the block.
test('every prompt counts as one kind, and sets as none', () => {
  const kinds = [
    { saveMode: 'dynamic' },
    { saveMode: 'static' },
    { format: 'markdown' },
    { format: 'set', saveMode: 'dynamic', favorite: true },
  ] as const
  const prompts = kinds.map((fields, index) => testPrompt(String(index), fields))
  const stats = computeStats({
    blocks: [testBlock('a', { favorite: true })],
    prompts,
    variables: [],
  })
  assert.deepEqual(
    [stats.dynamicPromptCount, stats.staticPromptCount, stats.markdownCount, stats.favoriteCount],
    ['1', '1', '1', '2'],
  )
})
