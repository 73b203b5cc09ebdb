/*
 * Checks how a page of keys is selected and cleared within a larger selection, and how failures
 * are put into words.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { bulkFailureMessage, pageSelectionState, toggleKey, togglePage } from './selection.ts'

// The expected keys are in insertion order: what was selected keeps its place, and the page's
// missing keys follow.
for (const [what, selected, state, toggled] of [
  ['nothing of the page', ['other'], 'none', ['other', 'a', 'b']],
  ['a part of the page', ['other', 'b'], 'some', ['other', 'b', 'a']],
  ['the whole page', ['a', 'other', 'b'], 'all', ['other']],
] as const) {
  test(`a page in the selection: ${what}`, () => {
    const selection = new Set<string>(selected)
    assert.equal(pageSelectionState(selection, ['a', 'b']), state)
    assert.deepEqual([...togglePage(selection, ['a', 'b'])], toggled)
    // The given set must come out unchanged, as its screen still owns it.
    assert.deepEqual([...selection], selected)
  })
}

// Zero selected equals zero on the page, so "none" has to be decided before "all".
test('an empty page is not selected', () => {
  assert.equal(pageSelectionState(new Set(['a']), []), 'none')
  assert.deepEqual([...togglePage(new Set(['a']), [])], ['a'])
})

test('a second click takes the first one back', () => {
  const once = toggleKey(new Set(['a']), 'b')
  assert.deepEqual([...once], ['a', 'b'])
  assert.deepEqual([...toggleKey(once, 'b')], ['a'])
})

// The reason is taken from the first failure alone: when that is empty, the full disk named by the
// second stays out.
for (const [messages, count, expected] of [
  [['', 'The disk is full.', ''], 5, 'Couldn’t restore 3 of 5 items. They’re still selected.'],
  [['It is gone.'], 1, 'Couldn’t restore 1 of 1 item. It’s still selected. It is gone.'],
] as const) {
  test(`what failed: ${expected}`, () => {
    const failures = messages.map((message) => ({ message }))
    assert.equal(bulkFailureMessage('restore', failures, count), expected)
  })
}
