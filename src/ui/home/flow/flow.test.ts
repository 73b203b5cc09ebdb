/*
 * Tests the chart's data and layout on small made-up libraries. The data tests turn a result into
 * three strings, for left, right and links, so that order is checked along with content.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { testBlock, testPrompt } from '../../library/entries/testItems.ts'
import { layoutFlow } from './layoutFlow.ts'
import { computeSankeyData, filterSankeyThroughNode, type SankeyData } from './sankeyData.ts'

/** A library of blocks, and of prompts with what they use. */
function library(blocks: string, prompts: Record<string, string>) {
  // Names serve as ids: blockRefs hold block names. Only the prompt called static isn't dynamic.
  return {
    blocks: blocks.split(' ').map((name) => testBlock(name)),
    prompts: Object.entries(prompts).map(([name, used]) =>
      testPrompt(name, {
        saveMode: name === 'static' ? 'static' : 'dynamic',
        blockRefs: used
          .split(' ')
          .map((blockId) => ({ blockId, includeName: true, includeType: false })),
      }),
    ),
  }
}
const names = (nodes: readonly { name: string }[]) => nodes.map(({ name }) => name).join(' ')
const draw = ({ left, right, links }: SankeyData) => [
  names(left),
  names(right),
  links.map(({ source, target }) => `${source.name}>${target.name}`).join(' '),
]

/**
 * Covers a block used twice, one nobody uses, one that doesn't exist and a static prompt. Alpha,
 * beta and gamma end up with two users each, so a limit of 2 is decided by name.
 */
const items = library('beta Alpha gamma unused', {
  one: 'beta Alpha beta',
  two: 'gamma gone',
  three: 'Alpha beta gamma',
  static: 'gamma',
  four: 'gone',
})

test('the chart shows the blocks that are used most, and all their prompts', () => {
  assert.deepEqual(draw(computeSankeyData(items, 2)), [
    'Alpha beta',
    'one three',
    'Alpha>one Alpha>three beta>one beta>three',
  ])
})

// three has 3 blocks, one has 2 because beta counts once, and two has 1 because gone doesn't
// exist.
test('reversed, it shows the prompts that use most, and all their blocks', () => {
  assert.deepEqual(draw(computeSankeyData(items, 2, true)), [
    'three one',
    'beta Alpha gamma',
    'three>Alpha three>beta three>gamma one>beta one>Alpha',
  ])
})

test('it narrows to one item, whatever its rank', () => {
  const whole = computeSankeyData(items)
  assert.deepEqual(draw(filterSankeyThroughNode(whole, 'gamma')), [
    'gamma',
    'two three',
    'gamma>two gamma>three',
  ])
})

// Of 180 pixels, 164 lie between the edges, from 8 to 172. With 2000 prompts the gaps shrink until
// they share 40% of that, leaving the bars about 98. The 1e-6 allows for rounding.
for (const prompts of [1, 7, 30, 200, 2000]) {
  test(`the bars of ${prompts} prompts can be seen, and lie beside each other in the chart`, () => {
    const users = Array.from({ length: prompts }, (_, index) => [`p${index}`, 'a b'])
    const data = computeSankeyData(library('a b', Object.fromEntries(users)), 5)
    const { nodes, bands } = layoutFlow(data, { width: 600, height: 180 })
    for (const column of Map.groupBy(nodes, ({ x }) => x).values()) {
      let end = 8
      let bars = 0
      for (const { y, height } of column) {
        assert.ok(y >= end - 1e-6)
        end = y + height
        bars += height
      }
      assert.ok(end <= 172 + 1e-6)
      assert.ok(bars > 90, `of 180 pixels, the bars have ${bars}`)
    }
    assert.equal(bands.length, 2 * prompts)
  })
}
