import assert from 'node:assert/strict'
import { test } from 'node:test'
import { markdownFilename } from '../../shared/text/markdownFilename.ts'
import { applyMarkdownFormat, type FormatAction, replacementBetween } from './markdownFormats.ts'

// The selection stands between ‹ and ›, a caret is |.
function format(action: FormatAction, marked: string): string {
  const start = marked.search(/[‹|]/)
  const end = marked.includes('›') ? marked.indexOf('›') - 1 : start
  const result = applyMarkdownFormat(action, marked.replace(/[‹›|]/g, ''), end, start)
  const { text, selectionStart: from, selectionEnd: to } = result
  const selected = from === to ? '|' : `‹${text.slice(from, to)}›`
  return text.slice(0, from) + selected + text.slice(to)
}

for (const [action, before, after] of [
  ['bold', 'a | b', 'a **‹bold text›** b'],
  ['bold', 'a‹ word ›b', 'a **‹word›** b'],
  ['bold', 'a **‹word›** b', 'a ‹word› b'],
  ['bold', 'a ‹**word**› b', 'a ‹word› b'],
  ['bold', '‹****›', '**‹****›**'],
  ['italic', '|', '*‹italic text›*'],
  ['italic', '**‹word›**', '***‹word›***'],
  ['italic', '***‹word›***', '**‹word›**'],
  ['code', '|', '`‹code›`'],
  ['code', 'x\n‹a\nb›\ny', 'x\n```\n‹a\nb›\n```\ny'],
  ['code', '‹```js\na\n```\n›y', '‹a›\ny'],
  ['link', '|', '[link text](‹https://›)'],
  ['link', 'see ‹docs›', 'see [docs](‹https://›)'],
  ['link', '‹https://a.b›', '[‹link text›](https://a.b)'],
  ['link', '‹[docs](https://a.b)›', '‹docs›'],
  ['heading', 'Tit|le', '# Tit|le'],
  ['heading', '# Tit|le', '## Tit|le'],
  ['heading', '### Tit|le', 'Tit|le'],
  ['heading', '#### T|', 'T|'],
  ['heading', '|\nb', '# |\nb'],
  ['bulletList', '‹a\n\nb›', '‹- a\n\n- b›'],
  ['bulletList', '‹- a\n\n- b›', '‹a\n\nb›'],
  ['bulletList', '‹  1. a\n2. b\n›c', '‹  - a\n- b›\nc'],
  ['numberedList', '‹- a\n\n- b›', '‹1. a\n\n2. b›'],
  ['quote', '|', '> |'],
  ['quote', '‹> a\n>b›', '‹a\nb›'],
] as const) {
  test(`${action}: ${JSON.stringify(before)}`, () => assert.equal(format(action, before), after))
}

test('one small replacement turns a text into another', () => {
  assert.deepEqual(replacementBetween('a b a', 'a **b** a'), { from: 2, to: 3, insert: '**b**' })
  assert.deepEqual(replacementBetween('aa', 'aaa'), { from: 2, to: 2, insert: 'a' })
})

for (const [name, file] of [
  ['Notes.md', 'Notes.md'],
  ['a/b:c', 'abc.md'],
  ['CON', 'CON_.md'],
  ['Plan. . .', 'Plan.md'],
  ['x.md .MD..', 'x.md'],
  [`x${'. .md'.repeat(100_000)}/y`, `x${'. .md'.repeat(20).slice(0, 99)}.md`],
  ['', 'document.md'],
  ['a👍'.repeat(80), `${'a👍'.repeat(40)}.md`], // 200 bytes
  ['a'.repeat(150), `${'a'.repeat(100)}.md`],
]) {
  test(`file name of ${JSON.stringify(name.slice(0, 12))}`, () =>
    assert.equal(markdownFilename(name), file))
}
