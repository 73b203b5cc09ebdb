import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Overtaken } from '../../../shared/saves/overtaken.ts'
import { testBlock } from '../../library/entries/testItems.ts'
import { blocksToRead, overtakenTexts } from './overtakenTexts.ts'

const blocks = new Map(
  ['tone', 'own'].map((id) => [
    id,
    { block: testBlock(id, { name: id, content: `Text of ${id}` }), archived: false },
  ]),
)
const ref = (blockId: string) => ({ blockId, includeName: false, includeType: false })
const code = (...blocks: object[]) => JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })

for (const [what, save, overtaken, expected] of [
  [
    'a field of a Skill',
    { skill: { license: 'MIT' } },
    { 'skill.license': null },
    ['License', 'MIT', ''],
  ],
  ['a file of a Skill', { files: [] }, { 'files.refs/a.md': 'Text' }, ['refs/a.md', '', 'Text']],
  [
    'a text where others have put blocks',
    { saveMode: 'static', staticText: 'Hi' },
    { saveMode: 'dynamic', staticText: null, blockRefs: [ref('tone')] },
    ['Text', 'Hi', 'tone:\nText of tone'],
  ],
  [
    'blocks where others have put a text',
    { saveMode: 'dynamic', code: code({ id: 'own', content: 'New' }, { id: 'tone' }) },
    { saveMode: 'static', staticText: 'Short', blockRefs: null },
    ['Text', 'own:\nNew\n\ntone:\nText of tone', 'Short'],
  ],
  [
    'the words of one of a prompt’s own blocks',
    { code: code({ id: 'own', content: 'New' }) },
    { 'blocks.own.content': 'Other' },
    ['own', 'New', 'Other'],
  ],
  [
    'a text with signs of its own',
    { content: '1\\. Use \\*args' },
    { content: 'Use \\_name' },
    ['Text', '1. Use *args', 'Use _name'],
  ],
  [
    'a value with its list',
    {
      value: 'a',
      runtime: true,
      hasDefault: true,
      hasChoices: true,
      choices: ['a', 'b'],
      choiceLabels: ['', 'Bee'],
    },
    { value: 'c', runtime: false },
    ['Value', 'Asked each time\n- a\n- Bee: b\na', 'c'],
  ],
] as [string, object, Overtaken, string[]][]) {
  test(`${what} can be read beside the other one`, () => {
    const [text, ...others] = overtakenTexts(save, overtaken, blocks, true)
    assert.deepEqual([text?.label, text?.mine, text?.stored], expected)
    assert.equal(others.length, 0)
  })
}

test('the blocks of both are read', () => {
  const save = { code: code({ id: 'own' }, { name: 'New', type: 'Role', content: '' }) }
  assert.deepEqual(blocksToRead(save, { blockRefs: [ref('tone'), ref('own')] }), ['own', 'tone'])
})
