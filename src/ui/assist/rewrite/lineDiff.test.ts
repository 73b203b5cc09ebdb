import assert from 'node:assert/strict'
import { test } from 'node:test'
import { diffLines } from './lineDiff.ts'

const SIGNS = { same: ' ', removed: '-', added: '+' }

const shown = (before: string, after: string, ignoreBlankLines = false) =>
  diffLines(before, after, { ignoreBlankLines }).map(({ kind, text }) => SIGNS[kind] + text)

test('lines that stay are matched wherever they stand, and only the others are marked', () => {
  const cases = [
    { before: '', after: '', lines: [] },
    { before: 'a', after: '', lines: ['-a'] },
    { before: 'a\r\nb', after: 'a\nb', lines: [' a', ' b'] },
    { before: 'a\nb\nc\nd', after: 'a\nc\nx\nd', lines: [' a', '-b', ' c', '+x', ' d'] },
    // The same line twice: the ends may not both claim the one that is left.
    { before: 'a\na', after: 'a', lines: [' a', '-a'] },
    { before: 'b\na\nb', after: 'a\nb\na', lines: ['-b', ' a', ' b', '+a'] },
  ]
  for (const { before, after, lines } of cases) assert.deepEqual(shown(before, after), lines)
})

test('lines without text count only where the caller wants them', () => {
  assert.deepEqual(shown('a\n\nb', 'a\nb'), [' a', '-', ' b'])
  assert.deepEqual(shown('a\n\nb', 'a\nb', true), [' a', ' b'])
})

test('very long texts are compared without a table that would fill the memory', () => {
  const many = (word: string) => Array.from({ length: 50_000 }, (_, i) => `${word} ${i}`).join('\n')
  const lines = diffLines(`start\n${many('old')}`, `start\n${many('new')}`)
  assert.equal(lines.length, 100_001)
  assert.deepEqual(
    [lines[0]?.kind, lines[1]?.kind, lines.at(-1)?.kind],
    ['same', 'removed', 'added'],
  )
})
