/*
 * Checks the values that column filters offer, the entries that they let through, and the order
 * that sorting gives. Entries are made from test blocks and prompts and go through the real column
 * definitions of artifactColumns into the generic table functions, so both sides are tested
 * together.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  distinctColumnValues,
  matchesColumnFilters,
  offeredColumnValues,
  sortRows,
} from '../../foundation/table/columns.ts'
import { type ArtifactEntry, blockToEntry, promptToEntry } from '../entries/entries.ts'
import { testBlock, testPrompt } from '../entries/testItems.ts'
import { artifactColumns, type ColumnKey } from './columns.ts'

/**
 * No folders are given, as none of the cases looks at the location column.
 */
const COLUMNS = artifactColumns([])

const on = (createdAt: string) => testBlock(createdAt, { createdAt })
/**
 * The expected text is computed at run time because it depends on the locale and time zone of the
 * machine.
 */
const dayOf = (time: string) =>
  new Date(time).toLocaleDateString(undefined, { dateStyle: 'medium' })

// Each row holds the end of the test's name, the column, the entries and the values in the order
// expected. Repeated values must appear once: the counts 10, 2 and 2 give "2" and "10", where
// plain text order would put "10" first.
for (const [what, key, entries, expected] of [
  [
    'stars from few to many',
    'rating',
    [5, null, 2].map((rating) => blockToEntry(testBlock('Agent', { rating }))),
    ['Unrated', '2 stars', '5 stars'],
  ],
  [
    'counts by their value, and prompts first',
    'usedByCount',
    [10, 2, 2]
      .map((count) => blockToEntry(testBlock('Agent'), 1, count))
      .concat(promptToEntry(testPrompt('Reply'))),
    ['—', '2', '10'],
  ],
  [
    'texts in the language’s order, and blanks last',
    'type',
    [
      ...['Zebra', 'éclair', 'apple', 'Fig'].map((type) => blockToEntry(testBlock('A', { type }))),
      promptToEntry(testPrompt('Reply')),
    ],
    ['apple', 'éclair', 'Fig', 'Zebra', ''],
  ],
  [
    'days from old to new',
    'createdAt',
    [on('2026-12-01T12:00:00Z'), on('2026-02-03T13:00:00Z'), on('2026-02-03T12:00:00Z')].map(
      (block) => blockToEntry(block),
    ),
    [dayOf('2026-02-03T12:00:00Z'), dayOf('2026-12-01T12:00:00Z')],
  ],
] as [string, ColumnKey, ArtifactEntry[], string[]][]) {
  test(`a column filter offers ${what}`, () => {
    assert.deepEqual(distinctColumnValues(entries, COLUMNS[key]), expected)
  })
}

test('a column filter offers what its own choice excludes, not what the others exclude', () => {
  const entries = [
    blockToEntry(testBlock('1', { type: 'Role', rating: 5 })),
    blockToEntry(testBlock('2', { type: 'Task', rating: 5 })),
    blockToEntry(testBlock('3', { type: 'Format' })),
  ]
  const filters = new Map([
    ['type', new Set(['Role'])],
    ['rating', new Set(['5 stars'])],
    ['name', new Set<string>()], // an empty choice lets everything through
  ] as const)
  // Task is offered although the type filter excludes it, so that it can be chosen too. Format is
  // missing because its block fails the rating filter.
  assert.deepEqual(offeredColumnValues(entries, 'type', filters, COLUMNS), ['Role', 'Task'])
})

test('a column filter takes two spellings that look the same for one value', () => {
  // The NFD form writes "ô" as an "o" and a combining mark, so the two strings look alike but are
  // not equal.
  const types = ['Rôle', 'Rôle'.normalize('NFD'), 'Task']
  const entries = types.map((type) => blockToEntry(testBlock('1', { type })))
  // Which of the two spellings is offered is left open; either one must find both entries.
  const [first, ...others] = distinctColumnValues(entries, COLUMNS.type)
  assert.deepEqual(others, ['Task'])
  const filters = new Map([['type', new Set([first!])]] as const)
  const isFound = entries.map((entry) => matchesColumnFilters(entry, filters, COLUMNS))
  assert.deepEqual(isFound, [true, true, false])
})

/**
 * The names include a pair that differs only in case and an accented letter. The last two
 * arguments of a block are its versions and its uses; 10 versions next to 9 show whether counts
 * are compared as numbers.
 */
const ENTRIES = [
  blockToEntry(testBlock('b', { rating: 2, type: 'Task' }), 10, 0),
  blockToEntry(testBlock('É', { type: 'role' }), 9, 3),
  blockToEntry(testBlock('A', { rating: 5, favorite: true }), 2, 12),
  promptToEntry(testPrompt('z', { rating: 2, category: '' }), 2),
  blockToEntry(testBlock('a', { type: 'Task' }), 2, 3),
]

const names = (key: ColumnKey, direction: 'asc' | 'desc') =>
  sortRows(ENTRIES, COLUMNS[key], direction)
    .map(({ name }) => name)
    .join(' ')

// Equal ratings and favorites read from A to Z in both directions: b stands before z either way.
// In the other columns descending is the exact reverse, as with É and a, which are both used 3
// times.
for (const [key, ascending, descending] of [
  ['name', 'A a b É z', 'z É b a A'],
  ['rating', 'a É b z A', 'A b z a É'],
  ['favorite', 'a b É z A', 'A a b É z'],
  ['versionCount', 'A z a É b', 'b É a z A'],
  ['usedByCount', 'z b É a A', 'A a É b z'],
  ['typeCategory', 'z É A b a', 'a b A É z'],
] as const) {
  test(`sorted by ${key}`, () => {
    assert.equal(names(key, 'asc'), ascending)
    assert.equal(names(key, 'desc'), descending)
  })
}
