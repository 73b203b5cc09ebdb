import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseFrontMatterEntries, splitFrontMatter } from './frontMatter.ts'

for (const [what, text, frontMatter, body] of [
  ['closed by dashes', '---\ntitle: Notes\n---\nBody', 'title: Notes', 'Body'],
  [
    'closed by dots, behind a byte order mark',
    '\uFEFF---\ntitle: Notes\n...\nBody',
    'title: Notes',
    'Body',
  ],
  ['with the line ends of Windows', '---\r\na: b\r\n---\r\nBody', 'a: b', 'Body'],
  ['an empty one', '---\n---\nBody', '', 'Body'],
  ['text between rules is none', '---\nSome text\n---', null, '---\nSome text\n---'],
  ['an indented first line is none', '---\n  a: b\n---', null, '---\n  a: b\n---'],
  ['no space behind the colon is none', '---\na:b\n---', null, '---\na:b\n---'],
  ['never closed', '---\na: b', null, '---\na: b'],
]) {
  test(`front matter: ${what}`, () =>
    assert.deepEqual(splitFrontMatter(text!), { frontMatter, body }))
}

for (const [what, frontMatter, entries] of [
  ['a list', 'tags:\n- a\n- b', [['tags', '- a\n- b']]],
  [
    'a folded text',
    'description: >\n  one\n  two\n\n\n\n  three\n',
    [['description', 'one\ntwo\n\nthree']],
  ],
  [
    'comments are skipped',
    '# x\na: 1\n# y\nb:',
    [
      ['a', '1'],
      ['b', ''],
    ],
  ],
  ['a line that is no key', 'a: 1\nb:2', null],
  ['a value without a key', '  a', null],
] as const) {
  test(`its entries: ${what}`, () => {
    const found = parseFrontMatterEntries(frontMatter)
    assert.deepEqual(found?.map(({ key, value }) => [key, value]) ?? null, entries)
  })
}
