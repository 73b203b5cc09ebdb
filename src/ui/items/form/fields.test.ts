import assert from 'node:assert/strict'
import { test } from 'node:test'
import { categoryChoices } from './categoryChoices.ts'
import { readLimit } from './readLimit.ts'

test('a category that has left the list stands first', () => {
  assert.deepEqual(categoryChoices(['Task', 'Role'], 'Old'), ['Old', 'Role', 'Task'])
  assert.deepEqual(categoryChoices(['Task', 'Role'], 'Task'), ['Role', 'Task'])
  assert.deepEqual(categoryChoices(['Task', 'Role'], ''), ['Role', 'Task'])
})

for (const [text, limit] of [
  ['3.9', 3],
  ['1e3', 1],
  ['5000', 1024],
  ['', 0],
  ['-5', 0],
] as const) {
  test(`"${text}" in a limit's field is ${limit}`, () => assert.equal(readLimit(text, 1024), limit))
}
