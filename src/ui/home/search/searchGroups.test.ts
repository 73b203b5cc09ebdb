import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Folder } from '../../../shared/items.ts'
import type { SearchResult } from '../../../shared/schemas/search.ts'
import type { LibraryVariable } from '../../../shared/schemas/variables.ts'
import { DEFAULT_SETTINGS } from '../../../shared/settings/defaults.ts'
import { doAtOnce } from '../../foundation/longLists/slices.ts'
import { testBlock, testPrompt } from '../../library/entries/testItems.ts'
import { buildSearchGroups, flattenGroups } from './searchGroups.ts'
import { hitBadge, hitDetail, hitTitle } from './searchHits.ts'

const ARCHIVED = { archivedAt: '2026-04-01T00:00:00.000Z' }
const { features } = DEFAULT_SETTINGS
const refTo = (blockId: string) => ({ blockId, includeName: false, includeType: false })
const lists = {
  blocks: [
    testBlock('Polite reply', { content: 'Say thanks.', tags: ['tone'], folderId: 'mail' }),
    testBlock('beta tone'),
    testBlock('Alpha', { content: 'Keep the tone.' }),
    testBlock('Ärger, tone'),
  ],
  prompts: [
    testPrompt('Guide', { format: 'markdown', tags: ['tone', 'Long tone'] }),
    testPrompt('Set', { format: 'set', category: 'Toner' }),
    testPrompt('Built', { saveMode: 'dynamic', blockRefs: [refTo('Polite reply'), refTo('Old')] }),
    testPrompt('Described', { description: 'Role, described.' }),
  ],
  archivedBlocks: [testBlock('Old', { ...ARCHIVED, content: 'Goodbye.' })],
  variables: [{ id: 'v', name: 'reply days', value: 'a long reply' }] as LibraryVariable[],
  folders: [
    { id: 'mail', name: 'Mail', parentId: null },
    { id: 'tones', name: 'Tones', parentId: 'mail' },
  ] as Folder[],
  features,
}

function result(item: object, matchedIn: string[], entityType = 'block'): SearchResult {
  return { ...item, entityType, matchedIn } as unknown as SearchResult
}

function search(query: string, results: SearchResult[] = [], features = lists.features) {
  return doAtOnce(buildSearchGroups(query, results, { ...lists, features })).map(
    ({ label, hits }) =>
      `${label}: ${hits.map((hit) => `${hitTitle(hit)} (${hitDetail(hit)})`).join(', ')}`,
  )
}

test('names come first, and all goes by title whatever its case and accents', () => {
  assert.deepEqual(search('tone'), [
    'Blocks: Ärger, tone (Found in name), beta tone (Found in name), Alpha (Found in content), Polite reply (Found in tags)',
    'Prompts: Guide (Found in tags), Set (Found in category)',
    'Tags: Long tone (1 prompt), tone (1 block · 1 prompt)',
    'Folders: Tones (Mail)',
  ])
})

test('what the back end found shows once, with its places, beside what only it can find', () => {
  const found = [
    result(lists.blocks[0]!, ['name', 'note']),
    result(testBlock('Old', ARCHIVED), ['expected_output']),
  ]
  assert.deepEqual(search('reply', found), [
    'Blocks: Polite reply (Found in name · comments)',
    'Variables: reply days (Found in name · value)',
    'Archive: Old (Found in expected output)',
  ])
})

test('what belongs to a feature that is off neither finds nor shows anything', () => {
  const off = { ...features, tags: false, comments: false, variables: false }
  const found = [
    result(testBlock('Only noted'), ['note']),
    result(testBlock('Both'), ['content', 'note']),
  ]
  assert.deepEqual(search('long', found, off), ['Blocks: Both (Found in content)'])
})

test('a prompt is found by its description, and by its blocks’ texts, archived ones too', () => {
  assert.deepEqual(search('thanks. goodbye'), ['Prompts: Built (Found in content)'])
  assert.deepEqual(search('role, d'), ['Prompts: Described (Found in description)'])
})

test('whoever types on, corrects and begins anew finds what a fresh search does', () => {
  const found = (query: string, searched: typeof lists) =>
    flattenGroups(doAtOnce(buildSearchGroups(query, [], searched))).map(({ key }) => key)
  for (const query of ['t', 'to', 'tonight', 'ton', 'tone', 'one', 'ne', 'ärg', 'a', 'reply']) {
    // The next letter may come before the search has got far.
    buildSearchGroups(query[0]!, [], lists).next()
    assert.deepEqual(found(query, lists), found(query, { ...lists }), query)
  }
})

test('a date or the word "markdown" is found in the details', () => {
  assert.deepEqual(search('markdown'), ['Prompts: Guide (Found in details)'])
})

test('a group lists the best 200 and says that there are more', () => {
  const blocks = Array.from({ length: 250 }, (_, index) =>
    testBlock(`Item ${index}`, { content: 'many' }),
  )
  const named = testBlock('Zebra, one of many')
  const searched = { ...lists, blocks: [...blocks, named] }
  const [group] = doAtOnce(buildSearchGroups('many', [], searched))
  assert.equal(group?.hits.length, 200)
  assert.equal(group?.isCut, true)
  assert.equal(hitTitle(group!.hits[0]!), named.name)
})

test('the chip names the type, and in the archive the kind', () => {
  const found = [
    result(testBlock('x 1', ARCHIVED), ['name']),
    result(testPrompt('x 2', { ...ARCHIVED, saveMode: 'dynamic' }), ['name'], 'prompt'),
    result(testPrompt('x 3', { ...ARCHIVED, format: 'markdown' }), ['name'], 'prompt'),
    result(testBlock('x 4', { type: 'Task' }), ['name']),
    result(testPrompt('x 5', { promptType: 'Skill' }), ['name'], 'prompt'),
  ]
  const searched = { ...lists, blocks: [], prompts: [], folders: [] }
  const groups = doAtOnce(buildSearchGroups('x', found, searched))
  assert.deepEqual(
    groups.flatMap(({ hits }) => hits.map(hitBadge)),
    ['Task', 'Static Skill', 'Block', 'Prompt', 'Document'],
  )
})
