import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isStarted, newPromptDraft } from './promptDraft.ts'

test('a new prompt with nothing but a category and a limit is dropped without a question', () => {
  const draft = { ...newPromptDraft, category: 'Sales', maxCharCount: 500 }
  assert.ok(!isStarted({ ...draft, text: ' ' }))
  assert.ok(isStarted({ ...draft, tags: ['a'] }))
})
