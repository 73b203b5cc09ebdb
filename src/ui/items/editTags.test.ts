/*
 * Checks that suggestions leave out a2, which the item has, ignore case, and stop before a8, the
 * seventh match.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { suggestTags } from './editTags.ts'

test('at most six tags are suggested, none that the item has', () => {
  const blocks = [{ tags: ['Tone', 'a1', 'a2', 'a3', 'a4'] }, { tags: ['a5', 'a6', 'A7', 'a1'] }]
  const suggested = suggestTags('A', ['a2'], blocks, [{ tags: ['a8'] }])
  assert.deepEqual(suggested, ['a1', 'a3', 'a4', 'a5', 'a6', 'A7'])
})
