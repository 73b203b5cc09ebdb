/*
 * Compares whole tooltip texts, once with every part and once with the optional ones off, and
 * checks the location label of an item without a folder.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { blockToEntry, promptToEntry } from './entries.ts'
import { entryLocationLabel, entryTooltipText } from './entryLabels.ts'
import { testBlock, testPrompt } from './testItems.ts'

test('the hover text of a block tells all about it', () => {
  const block = testBlock('Agent', { tags: ['tone', 'short'], rating: 4, favorite: true })
  // Formats in the language and time zone of the machine that runs the test, so the expected text
  // fits anywhere.
  const day = (time: string) =>
    new Date(time).toLocaleDateString(undefined, { dateStyle: 'medium' })
  assert.equal(
    entryTooltipText(blockToEntry(block, 3, 1), []),
    `Agent
Kind: Block
Type: Role
Tags: tone, short
Location: My Files
Favorite: Yes
Rating: 4 of 5 stars
Created: ${day(block.createdAt)}
Modified: ${day(block.updatedAt)}
Versions: 3
Used By: 1 prompt`,
  )
})

test('the hover text leaves out what is switched off', () => {
  const text = entryTooltipText(promptToEntry(testPrompt('Guide', { format: 'markdown' })), [], {
    showFavoriteRating: false,
    showTags: false,
    showVersionCount: false,
  })
  // A dot matches no line break and the pattern is anchored at both ends, so an extra Tags or
  // Versions line would fail.
  assert.match(
    text,
    /^Guide\nKind: Document\nCategory: No category\nLocation: My Files\nCreated: .*\nModified: .*$/,
  )
})

test('an item at the top of a team library lies in no folder', () => {
  const entry = blockToEntry(testBlock('Agent', { libraryId: 'team' }))
  assert.equal(entryLocationLabel(entry, []), 'No folder')
})
