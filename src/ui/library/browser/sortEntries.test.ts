/*
 * Checks the order that sortEntries gives for several columns in both directions, using one small
 * list with ties, an accent and a pair that differs only in case.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { blockToEntry, promptToEntry } from '../entries/entries.ts'
import { testBlock, testPrompt } from '../entries/testItems.ts'
import type { ColumnKey } from './columns.ts'
import { sortEntries } from './sortEntries.ts'

const ENTRIES = [
  blockToEntry(testBlock('b', { rating: 2, type: 'Task' }), 10, 0),
  blockToEntry(testBlock('É', { type: 'role' }), 9, 3),
  blockToEntry(testBlock('A', { rating: 5, favorite: true }), 2, 12),
  promptToEntry(testPrompt('z', { rating: 2, category: '' }), 2),
  blockToEntry(testBlock('a', { type: 'Task' }), 2, 3),
]

const names = (key: ColumnKey, direction: 'asc' | 'desc') =>
  sortEntries(ENTRIES, key, direction, [])
    .map(({ name }) => name)
    .join(' ')

// Names compare by code units here, so É comes after z. Counts are padded to eight digits before
// they are compared as text, which puts 9 before 10.
for (const [key, ascending, descending] of [
  ['name', 'A a b z É', 'É z b a A'],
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
