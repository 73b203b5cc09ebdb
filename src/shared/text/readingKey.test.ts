import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readsTheSame } from './readingKey.ts'

for (const [a, b, expected] of [
  ['Trả lời tiếng Việt'.normalize('NFD'), 'trả lời TIẾNG VIỆT', true],
  ['자료.md'.normalize('NFD'), '자료.md', true],
  ['İş planı', 'iş planı', true],
  ['İSTANBUL'.normalize('NFD'), 'istanbul', true],
  ['ＧＰＴ　４', 'gpt 4', true],
  ['ｶﾞｲﾄﾞ', 'ガイド', true],
  ['مرحبًا', 'مرحبا', true],
  ['ي\u200fك', 'یک', true],
  ['l’été', "L'ÉTÉ", true],
  ['café', 'cafe', false],
  ['Maße', 'Masse', false],
  ['ハ', 'バ', false],
  ['案①', '案1', false],
  ['', 'a', false],
] as const) {
  test(`"${a}" and "${b}" ${expected ? 'read the same' : 'are two texts'}`, () => {
    assert.equal(readsTheSame(a, b), expected)
  })
}
