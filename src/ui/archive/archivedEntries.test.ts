import assert from 'node:assert/strict'
import { test } from 'node:test'
import { testBlock, testPrompt } from '../library/entries/testItems.ts'
import { archivedEntries, matchesArchiveSearch } from './archivedEntries.ts'

const entries = archivedEntries(
  [
    testBlock('Old role', { archivedAt: '2026-01-01T00:00:00.000Z' }),
    testBlock('Task', { type: 'Work', archivedAt: '2026-03-01T00:00:00.000Z' }),
    testBlock('No time'),
  ],
  [
    testPrompt('Guide', { format: 'markdown', archivedAt: '2026-03-01T00:00:00.000Z' }),
    testPrompt('Mail', { category: 'Reply', archivedAt: '2026-02-01T00:00:00.000Z' }),
  ],
)
const namesOf = (found: typeof entries) => found.map(({ name }) => name)

test('what was archived last comes first; at the same time, blocks come before prompts', () => {
  assert.deepEqual(namesOf(entries), ['Task', 'Guide', 'Mail', 'Old role', 'No time'])
})

for (const [query, expected] of [
  [' document ', ['Guide']],
  ['WORK', ['Task']],
  ['reply', ['Mail']],
  ['role', ['Old role', 'No time']],
] as const) {
  test(`the archive's search finds "${query}"`, () => {
    const found = entries.filter((entry) => matchesArchiveSearch(entry, query))
    assert.deepEqual(namesOf(found), expected)
  })
}
