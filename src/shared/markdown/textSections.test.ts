import assert from 'node:assert/strict'
import { test } from 'node:test'
import { BLOCK_BREAK_MARK as MARK } from '../../shared/text/blocks.ts'
import { plainText } from './plainText.ts'
import { splitTextSections } from './textSections.ts'

const FENCE = '```\na\n\n\nb\n```'

for (const [what, text, keepBlankLines, sections] of [
  ['one section without a mark', 'a\n\n\n\nb', false, [['a\n\n\n\nb', 0]]],
  [
    'cut at a mark',
    `a\n\n${MARK}## B\nb`,
    false,
    [
      ['a', 0],
      ['## B\nb', 1],
    ],
  ],
  [
    'a mark after four line breaks',
    `a\n\n\n\n${MARK}b`,
    false,
    [
      ['a', 0],
      ['b', 3],
    ],
  ],
  [
    'cut at blank lines',
    'a\n\n\nb',
    true,
    [
      ['a', 0],
      ['b', 2],
    ],
  ],
  [
    'the largest gap over an empty piece',
    `a\n\n\n\n${MARK}\n\n${MARK}b`,
    false,
    [
      ['a', 0],
      ['b', 3],
    ],
  ],
  [
    'not in a fence',
    `${FENCE}\n\n\nc`,
    true,
    [
      [FENCE, 0],
      ['c', 2],
    ],
  ],
  [
    'a fence right behind a mark',
    `a\n\n${MARK}${FENCE}`,
    true,
    [
      ['a', 0],
      [FENCE, 1],
    ],
  ],
  [
    'an open fence covers nothing',
    '```\na\n\n\nb',
    true,
    [
      ['```\na', 0],
      ['b', 2],
    ],
  ],
  ['only marks', `\n${MARK}\n\n${MARK}`, true, [[`\n${MARK}\n\n${MARK}`, 0]]],
] as const) {
  test(`splitTextSections: ${what}`, () => {
    const found = splitTextSections(text, keepBlankLines)
    assert.deepEqual(
      found.map(({ text, blankLines }) => [text, blankLines]),
      sections,
    )
  })
}

test('code that begins in one block and ends in another is whole, as it was written', () => {
  const text = `a\n${MARK}\`\`\`\n${MARK}x\\_y\\_ *a*\n\n${MARK}\`\`\`\n${MARK}b\\*`
  const code = '```\nx_y_ *a*\n\n```'
  assert.deepEqual(
    splitTextSections(text, true).map(({ text }) => text),
    ['a', code, 'b\\*'],
  )
  assert.equal(plainText(text), `a\n${code}\nb*`)
})

test('a plain copy keeps the blank lines between sections', () =>
  assert.equal(plainText('a\n\n\n\nb'), 'a\n\n\n\nb'))
