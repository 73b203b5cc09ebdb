/*
 * Searches a small fixed library of two blocks and two prompts, and compares the names found, in
 * list order. Every case uses the same entry objects, so a text kept from one search would be met
 * again by the next. Folders have a matcher of their own, tested at the end.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Folder } from '../../../shared/items.ts'
import { toEntries } from './entries.ts'
import { folderMatchesQuery, matchesQuery } from './entrySearch.ts'
import { testBlock, testPrompt } from './testItems.ts'

/**
 * Noon in UTC falls on the same calendar day from UTC-12 up to just short of UTC+12, so the search
 * by date holds in those time zones.
 */
const folders = [
  { id: 'f', name: 'Bikes', parentId: null, createdAt: '2026-05-06T12:00:00.000Z', updatedAt: '' },
] as Folder[]
/**
 * The second block is archived and must still be found, both by itself and through the prompt that
 * uses it.
 */
const blocks = [
  testBlock('Greeting', { content: 'Say hello.', folderId: 'f', tags: ['Tone'] }),
  testBlock('Old rule', { content: 'Never shout.', archivedAt: '2026-01-01T00:00:00.000Z' }),
]
/**
 * The references join "Say hello." and "Never shout." in this order, which is why "hello. never"
 * finds the prompt. The id "gone" belongs to no block and must do no harm.
 */
const prompts = [
  testPrompt('Reply', {
    saveMode: 'dynamic',
    staticText: 'an old draft',
    blockRefs: [
      { blockId: 'Greeting', includeName: true, includeType: true },
      { blockId: 'Old rule', includeName: true, includeType: true },
      { blockId: 'gone', includeName: true, includeType: true },
    ],
  }),
  testPrompt('Guide', { format: 'markdown', libraryId: 'team', staticText: 'Read me' }),
]
/**
 * Blocks come first, then prompts; the expected lists below rely on that order.
 */
const entries = toEntries(blocks, prompts)

/**
 * One joined text checks both which entries match and their order; it is empty when none do.
 */
function found(query: string, withTags = true): string {
  const sources = { folders, blocks, withTags }
  return entries
    .filter((entry) => matchesQuery(entry, query, sources))
    .map(({ name }) => name)
    .join(', ')
}

// "Greeting" is missing from the "my files" row because it lies in the folder "Bikes", while the
// other three lie in none.
for (const [what, query, expected] of [
  ['nothing but spaces finds all', '  ', 'Greeting, Old rule, Reply, Guide'],
  ['case and outer spaces don’t count', ' ROLE ', 'Greeting, Old rule'],
  ['a text may run from one field into the next', 'greeting role', 'Greeting'],
  ['a folder', 'bikes', 'Greeting'],
  ['the top, also of a team library', 'my files', 'Old rule, Reply, Guide'],
  ['a tag', 'tone', 'Greeting'],
  ['a document by either word', 'markdown', 'Guide'],
  ['a document by its kind', 'document', 'Guide'],
  ['a prompt by the text of its blocks', 'hello. never', 'Reply'],
  ['a dynamic prompt has no text of its own', 'draft', ''],
  ['a date in digits', '2026-03-01', 'Greeting, Old rule, Reply, Guide'],
  ['words must stand as typed', 'hello say', ''],
] as const) {
  test(`search: ${what}`, () => assert.equal(found(query), expected))
}

// The order of the three searches matters: the second fails if a text prepared with tags is used
// again, the third if one without them is.
test('tags are not searched while they are switched off, and again once they are on', () => {
  assert.equal(found('tone'), 'Greeting')
  assert.equal(found('tone', false), '')
  assert.equal(found('tone'), 'Greeting')
})

test('a folder is found by its name, its date and the word "folder"', () => {
  for (const query of ['bike', 'folder', '2026-05-06', 'my files']) {
    // The query is passed as the message, so a failure tells which of the four it was.
    assert.ok(folderMatchesQuery(folders[0]!, query, folders), query)
  }
  assert.ok(!folderMatchesQuery(folders[0]!, 'prompt', folders))
})
