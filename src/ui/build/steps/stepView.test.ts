/*
 * Checks what stepState says of a prompt used as a step, from the listed prompts, the library's
 * answer about the others and the set's library.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { testPrompt } from '../../library/entries/testItems.ts'
import { type StepSources, stepState } from './stepView.ts'

const listed = new Map(
  [
    testPrompt('Reply'),
    testPrompt('Old', { archivedAt: '2026-03-02T12:00:00.000Z' }),
    testPrompt('Moved', { libraryId: 'team' }),
    testPrompt('Set', { format: 'set' }),
  ].map((prompt) => [prompt.id, prompt]),
)
/**
 * Not in the lists, so its name can come only from the library's answer.
 */
const deleted = { step: 1, promptId: 'deleted', includeStep: true, includeName: true }
const others: StepSources['others'] = new Map([
  ['deleted', { ...deleted, name: 'Draft', status: 'removed' }],
])

// 'Moved' is in another library and 'Set' is itself a set, so neither can be used; 'unknown' is in
// neither source and has no name.
for (const [id, name, status] of [
  ['Reply', 'Reply', null],
  ['Old', 'Old', 'archived'],
  ['Moved', 'Moved', 'unavailable'],
  ['Set', 'Set', 'unavailable'],
  ['deleted', 'Draft', 'removed'],
  ['unknown', null, 'removed'],
] as const) {
  test(`the prompt "${id}" as a step: ${status ?? 'can be used'}`, () => {
    const state = stepState(id, { listed, others, libraryId: PERSONAL_LIBRARY_ID })
    assert.deepEqual([state.name, state.status], [name, status])
  })
}

test('a step that the lists don’t have isn’t taken for deleted before the library has answered', () => {
  // The same id is 'removed' above; with others null, its status stays open.
  const state = stepState('deleted', { listed, others: null, libraryId: PERSONAL_LIBRARY_ID })
  assert.equal(state.status, null)
})
