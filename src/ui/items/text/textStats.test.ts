import assert from 'node:assert/strict'
import { test } from 'node:test'
import { textStatsLine } from './textStats.ts'

for (const [text, expected] of [
  ['', '0 lines · 0 words · 0 characters · ~0 tokens (estimated)'],
  ['   ', '0 lines · 0 words · 3 characters · ~1 tokens (estimated)'],
  ['a\n\nb', '2 lines · 2 words · 4 characters · ~1 tokens (estimated)'],
  ['a\n  \nb', '3 lines · 2 words · 6 characters · ~2 tokens (estimated)'],
  ['お客様に返信する。\nOK 😀', '2 lines · 6 words · 15 characters · ~12 tokens (estimated)'],
  ['😀', '1 line · 1 word · 2 characters · ~2 tokens (estimated)'],
] as const) {
  test(`the line under ${JSON.stringify(text)}`, () => assert.equal(textStatsLine(text), expected))
}

test('a limit stands beside the characters', () => {
  assert.match(textStatsLine('a', 100), /· 1 \/ 100 character ·/)
  assert.match(textStatsLine('ab', 8000), /· 2 \/ 8\D?000 characters ·/)
})
