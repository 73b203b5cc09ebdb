import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Prompt } from '../../shared/items.ts'
import { differsFromPrompt, isStarted, newPromptDraft, promptDraftOf } from './promptDraft.ts'

const saved = {
  ...{ name: 'Offer', staticText: 'Write.', description: '', tags: ['a', 'b'] },
  ...{ format: 'standard', category: 'Sales', maxCharCount: null },
} as unknown as Prompt

for (const [what, change, isChange] of [
  ['nothing', {}, false],
  ['the order of the tags', { tags: ['b', 'a'] }, false],
  ['a tag', { tags: ['a', 'c'] }, true],
  ['a space after the text', { text: 'Write. ' }, true],
  ['the category', { category: '' }, true],
  ['the description', { description: 'x' }, true],
  ['the character limit', { maxCharCount: 500 }, true],
] as const) {
  test(`an edit of ${what} ${isChange ? 'can' : 'can’t'} be lost`, () => {
    assert.equal(differsFromPrompt({ ...promptDraftOf(saved), ...change }, saved), isChange)
  })
}

test('a new prompt with nothing but a category and a limit is dropped without a question', () => {
  const draft = { ...newPromptDraft('folder'), category: 'Sales', maxCharCount: 500 }
  assert.ok(!isStarted({ ...draft, text: ' ' }))
  assert.ok(isStarted({ ...draft, tags: ['a'] }))
})
