import assert from 'node:assert/strict'
import { test } from 'node:test'
import { shortChanges, type TextPart, textChanges } from './textChanges.ts'

const MARKS = { same: ['', ''], added: ['[', ']'], removed: ['(', ')'] }
const marked = (parts: readonly TextPart[]) =>
  parts.map(({ kind, text }) => MARKS[kind].join(text)).join('')

const list = (word: string) =>
  Array.from({ length: 300 }, (_, i) => `${i}. Tell the ${word} what will happen and why.`).join(
    '\n',
  )

for (const [what, before, after, expected] of [
  ['a word', 'Write calm text.', 'Write bold text.', 'Write (calm)[bold] text.'],
  ['something more', 'One two', 'One new two', 'One [new ]two'],
  [
    'something less',
    'Write to Anna and Andrew.',
    'Write to Andrew.',
    'Write to (Anna and )Andrew.',
  ],
  ['a line less', '- Be brief\n- Be bold', '- Be bold', '(- Be brief\n)- Be bold'],
  ['a line less in the middle', 'A\nB\nC', 'A\nC', 'A(\nB)\nC'],
  ['the last line less', 'A\nB', 'A', 'A(\nB)'],
  ['everything taken away', 'Old', '', '(Old)'],
  [
    'the first and the last line',
    'To A\n\nStay\n\nBye',
    'To B\n\nStay\n\nBye!',
    'To (A)[B]\n\nStay\n\nBye[!]',
  ],
  ['a word and a sentence', 'A, by noon. Be brief.', 'B, by noon.', '(A)[B], by noon.( Be brief.)'],
  ['two words of a line', 'A, or else B', 'C, or else D', '(A)[C], or else (B)[D]'],
  [
    'a sentence written anew',
    'Be a plain friend.',
    'Sound like a boss!',
    '(Be a plain friend.\n)[Sound like a boss!]',
  ],
  ['a script without blanks', '東京へ行きます', '大阪へ行きます', '(東京)[大阪]へ行きます'],
  ['a sign of two halves', 'a😀', 'a😁', 'a(😀)[😁]'],
  ['a word in every line', list('customer'), list('client'), list('(customer)[client]')],
  ['blank lines only', 'A\nB', 'A\n\nB', ''],
] as const) {
  test(`what a version has changed: ${what}`, () => {
    const parts = textChanges(before, after)
    assert.equal(marked(parts), expected)
    const kept = parts.filter(({ kind }) => kind !== 'removed').map(({ text }) => text)
    if (parts.length > 0) assert.equal(kept.join(''), after)
  })
}

test('every change of a long text is in sight, with the words around it', () => {
  const long = 'Every word of this stays as it is. '.repeat(20)
  const short = marked(
    shortChanges(textChanges(`${long}Anna ${long}at one.`, `${long}Ben ${long}at two.`)),
  )
  assert.match(short, /^….{40,60} \(Anna\)\[Ben\] .{40,60} … .{40,60} at \(one\)\[two\]\.$/)
})
