import assert from 'node:assert/strict'
import { test } from 'node:test'
import { matchesSearch } from './search.ts'

test('neighbouring fields are searched as one text', () => {
  assert.ok(matchesSearch(' FOO bar ', 'a foo', '', undefined, 'Bar b'))
  assert.ok(matchesSearch('  '))
  assert.ok(!matchesSearch('foo bar', 'bar', 'foo'))
})

test('a text is found as it was typed', () => {
  for (const typed of ['src/*.ts', '__init__', 'C:\\temp\\_new', 'C:\\temp\\\\\\_new']) {
    assert.ok(matchesSearch(typed, 'In src/\\*.ts, \\_\\_init\\_\\_ and C:\\temp\\\\\\_new'), typed)
  }
})

for (const [query, text] of [
  ['TIẾNG việt'.normalize('NFD'), 'Trả lời tiếng Việt'],
  ['strasse', 'Die Straße'],
  ['ışık', 'IŞIK'],
  ['اهلا', 'أهلاً وسهلاً'],
  ['ＡＩ', 'AI助手'],
] as const) {
  test(`"${query}" finds "${text}"`, () => assert.ok(matchesSearch(query, text)))
}
