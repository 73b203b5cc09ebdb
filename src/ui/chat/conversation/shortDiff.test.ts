import assert from 'node:assert/strict'
import { test } from 'node:test'
import { diffLines } from '../../assist/rewrite/lineDiff.ts'
import { shortDiff } from './shortDiff.ts'

const text = (length: number, change: (line: string, at: number) => string = (line) => line) =>
  Array.from({ length }, (_, at) => change(`${at}`, at)).join('\n')

for (const [what, before, after, expected, isWhole] of [
  ['a short text', '', 'a\nb', '+a +b', true],
  [
    'one line of many',
    text(9),
    text(9, (line, at) => (at === 4 ? 'x' : line)),
    '… 3 −4 +x 5 …',
    false,
  ],
  ['two places', text(9), `x\n${text(9)}\ny`, '+x 0 … 8 +y', false],
  ['more than fits', '', text(20), '+0 +1 +2 +3 +4 +5 +6 +7 …', false],
  ['a text that goes', 'a', '', '−a', true],
  ['a long line', '', 'x'.repeat(241), `+${'x'.repeat(240)}…`, false],
] as const) {
  test(`shortDiff: ${what}`, () => {
    const short = shortDiff(diffLines(before, after))
    const signs = { same: '', added: '+', removed: '−' }
    assert.equal(short.lines.map(({ kind, text }) => signs[kind] + text).join(' '), expected)
    assert.equal(short.isWhole, isWhole)
  })
}
