/*
 * Checks that tag counts stay right as the lists change from call to call.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { collectTags } from './tags.ts'

test('the tags in use follow each change of the lists', () => {
  const item = (...tags: string[]) => ({ tags })
  const [a, b, c] = [item('Sales', 'draft'), item('sales'), item('sales', 'Old')]
  // Order matters: counts carry over between rows. In the third, "Sales" leads "sales" two to one,
  // so its spelling shows.
  for (const [blocks, prompts, expected] of [
    [[a], [], ['draft', 'Sales']],
    [[a, b], [c], ['draft', 'Old', 'sales']],
    [[a], [c, a], ['draft', 'Old', 'Sales']],
    [[item('draft')], [c], ['draft', 'Old', 'sales']],
    [[], [], []],
    [[b, a, b], [], ['draft', 'sales']],
  ] as const) {
    assert.deepEqual(collectTags(blocks, prompts), expected)
  }
})
