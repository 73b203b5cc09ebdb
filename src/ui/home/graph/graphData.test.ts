/*
 * Runs one small library through computeGraphData with different switches and compares the links,
 * then checks the neighbour filter and the texts of nodes. The library holds references that lead
 * nowhere, repeated ones and embedded blocks, so most cases rest on what must not show up as a
 * link.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { DEFAULT_GRAPH_SHOW } from '../../../shared/home/widgets.ts'
import { testBlock, testPrompt } from '../../library/entries/testItems.ts'
import { computeGraphData, type GraphInput } from './graphData.ts'
import { filterGraphToNeighbors, nodeTitle, truncateLabel } from './graphNodes.ts'

const refs = (...ids: string[]) =>
  ids.map((blockId) => ({ blockId, includeName: true, includeType: false }))

/** `tone` is shared; `own` is embedded in the letter, `lost` isn't used by it any more. */
const library: Omit<GraphInput, 'show'> = {
  blocks: [
    testBlock('tone', { content: '{{Client}} {{nobody}}', tags: ['mail'], favorite: true }),
    testBlock('own', { content: '{{client}} {{day}}', scopedToPromptId: 'letter' }),
    testBlock('lost', { content: '{{year}}', scopedToPromptId: 'letter', tags: ['lost'] }),
  ],
  prompts: [
    testPrompt('course', { format: 'set', saveMode: 'dynamic', promptIds: ['note', 'note', 'x'] }),
    testPrompt('letter', { saveMode: 'dynamic', blockRefs: refs('tone', 'own', 'tone', 'gone') }),
    testPrompt('note', { staticText: '{{YEAR}}', rating: 1 }),
    testPrompt('page', { format: 'markdown', staticText: '', rating: 0 }),
  ],
  variables: ['client', 'day', 'year'].map((name) => ({ id: name, name, libraryId: 'local' })),
  chats: [{ id: 'c', title: '', promptIds: ['letter', 'x'] }],
}

/**
 * In the order computeGraphData makes them: blocks, prompts, steps of sets, chats. The repeated
 * tone and note appear once, and nobody, gone, x and the rating of 0 leave no link.
 */
const ALL = [
  'block:tone-variable:client',
  'block:tone-tag:mail',
  'block:tone-favorites',
  'prompt:letter-block:tone',
  'prompt:letter-variable:client',
  'prompt:letter-variable:day',
  'prompt:note-variable:year',
  'prompt:note-rating:1',
  'prompt:course-prompt:note',
  'chat:c-prompt:letter',
]

// Each pattern matches the links that must vanish with the switches; the first matches none of
// them. Without blocks, letter still links to client, since its embedded block names it.
for (const [what, off, missing] of [
  ['everything', {}, /^$/],
  ['no blocks', { blocks: false }, /block:/],
  ['no dynamic prompts', { dynamicPrompts: false }, /letter|course/],
  ['no static prompts', { staticPrompts: false }, /note/],
  ['no variables', { variables: false }, /variable:/],
  ['no marks', { tags: false, favorites: false, ratings: false }, /tag:|favorites|rating:/],
  ['no chats', { chats: false }, /chat:/],
] as const) {
  test(`the graph links what uses and carries what: ${what}`, () => {
    const { nodes, links } = computeGraphData({
      ...library,
      show: { ...DEFAULT_GRAPH_SHOW, ...off },
    })
    // Compares the order and direction of the links too, not just which ones there are.
    assert.deepEqual(
      links.map(({ source, target }) => `${source}-${target}`),
      ALL.filter((link) => !missing.test(link)),
    )
    const keys = new Set(nodes.map(({ key }) => key))
    assert.ok(links.every(({ source, target }) => keys.has(source) && keys.has(target)))
    // An embedded block is no node, and the tag of an unused one doesn't appear either. The page
    // has no links but stays a node.
    assert.ok(!keys.has('block:own') && !keys.has('tag:lost') && keys.has('prompt:page'))
  })
}

test('what no line touches can be left out, and untitled chats have a name', () => {
  const show = { ...DEFAULT_GRAPH_SHOW, unconnected: false }
  const { nodes } = computeGraphData({ ...library, show })
  assert.ok(!nodes.some(({ key }) => key === 'prompt:page'))
  // Nodes keep the order in which they were added: the rating came with its prompt, and chats come
  // last.
  assert.deepEqual(nodes.slice(-2).map(nodeTitle), ['1 star', 'New chat (Chat)'])
})

test('a node is shown with its neighbours, and with the links among those', () => {
  const data = computeGraphData({ ...library, show: DEFAULT_GRAPH_SHOW })
  const near = filterGraphToNeighbors(data, 'variable:client')
  // Comes in the order of the whole graph, not by closeness: variables are added first, then
  // blocks, then prompts.
  assert.deepEqual(
    near.nodes.map(({ name }) => name),
    ['client', 'tone', 'letter'],
  )
  // Two lead to client, and the third joins its neighbours letter and tone.
  assert.equal(near.links.length, 3)
  // An unknown key gives back the very same object, not a copy.
  assert.equal(filterGraphToNeighbors(data, 'gone'), data)
})

test('a label has 24 letters at most', () => {
  assert.equal(truncateLabel('x'.repeat(24)), 'x'.repeat(24))
  // The ellipsis counts as one of the 24, so 23 letters are left.
  assert.equal(truncateLabel('x'.repeat(25)), `${'x'.repeat(23)}…`)
})
