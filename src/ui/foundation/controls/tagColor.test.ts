/*
 * Ties tags to palette entries: "abc" hashes to 96354, and its remainder by 10 picks index 4.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { tagColor } from './tagColor.ts'

for (const [tag, color] of [
  ['', '#ef4444'],
  ['abc', '#22c55e'],
  ['marketing', '#f59e0b'], // its hash passes 2^31
] as const) {
  test(`tagColor of "${tag}"`, () => assert.equal(tagColor(tag), color))
}
