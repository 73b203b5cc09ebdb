/*
 * Pins the edge cases of two helpers for form fields: the order of choices and the reading of a
 * limit.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { configuredChoices } from './configuredChoices.ts'
import { readLimit } from './readLimit.ts'

test('a category or type that has left the list stands first', () => {
  assert.deepEqual(configuredChoices(['Task', 'Role'], 'Old'), ['Old', 'Role', 'Task'])
  assert.deepEqual(configuredChoices(['Task', 'Role'], 'Task'), ['Role', 'Task'])
  assert.deepEqual(configuredChoices(['Task', 'Role'], ''), ['Role', 'Task'])
})

// `parseInt` stops at the first non-digit, so '1e3' gives 1; '' gives NaN and ends as 0.
for (const [text, limit] of [
  ['3.9', 3],
  ['1e3', 1],
  ['5000', 1024],
  ['', 0],
  ['-5', 0],
] as const) {
  test(`"${text}" in a limit's field is ${limit}`, () => assert.equal(readLimit(text, 1024), limit))
}
