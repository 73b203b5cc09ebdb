import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Block } from '../../items.ts'
import { defaultAiInstructionSet } from '../instructions/instructionSet.ts'
import { chooseOwnExamples, truncateOwnExample } from './ownExamples.ts'

const set = {
  ...defaultAiInstructionSet(),
  ownExamples: { enabled: true, count: 5, maxChars: 100 },
}

const block = (id: string, fields: Partial<Block> = {}): Block => ({
  id,
  libraryId: 'local',
  type: 'Role',
  name: id,
  content: `Text of ${id}`,
  tags: [],
  folderId: null,
  archivedAt: null,
  rating: null,
  favorite: false,
  scopedToPromptId: null,
  createdAt: '',
  updatedAt: '2031-01-01',
  ...fields,
})

test('own examples are the latest blocks of the type that the person wrote', () => {
  const blocks = [
    block('older', { updatedAt: '2030-01-01' }),
    block('b', { name: ' ' }),
    block('a', { type: ' Role ', content: '{{! for Mara }}\nText of a, 2\\*3' }),
    block('edited'),
    block('other type', { type: 'role' }),
    block('other library', { libraryId: 'team' }),
    block('archived', { archivedAt: '2031-01-01' }),
    block('embedded', { scopedToPromptId: 'p' }),
    block('blank', { content: ' \n' }),
    block('a note', { content: '{{! to do }}' }),
    block('from a pack', { tags: ['x', ' starter PACK'] }),
  ]
  const choice = { blockType: 'Role ', editingId: 'edited' }
  assert.deepEqual(chooseOwnExamples(set, blocks, choice), [
    { name: 'a', text: 'Text of a, 2*3' },
    { name: 'Untitled block', text: 'Text of b' },
    { name: 'older', text: 'Text of older' },
  ])
  const one = { ...set, ownExamples: { ...set.ownExamples, count: 1 } }
  assert.equal(chooseOwnExamples(one, blocks, choice).length, 1)
  assert.deepEqual(chooseOwnExamples(set, blocks, { blockType: ' ' }), [])
  assert.deepEqual(chooseOwnExamples(defaultAiInstructionSet(), blocks, choice), [])
  const [team] = chooseOwnExamples(set, blocks, { ...choice, libraryId: 'team' })
  assert.equal(team?.name, 'other library')
})

for (const [what, text, expected] of [
  ['a short one', 'x'.repeat(20), 'x'.repeat(20)],
  ['after the last sentence', 'Yes, we can. No! And then more', 'Yes, we can. No!'],
  ['before the last line', 'Yes, we can\nand more of it', 'Yes, we can'],
  [
    'after a word, when the sentence is too short',
    'Yes. We can do this all day',
    'Yes. We can do this',
  ],
  ['inside a word, when there is nothing else', 'x'.repeat(30), 'x'.repeat(20)],
  ['before a variable that it would split', 'Dear friend {{first name}}', 'Dear friend'],
] as const) {
  test(`a long example is cut: ${what}`, () => {
    assert.equal(truncateOwnExample(text, 20), expected)
  })
}
