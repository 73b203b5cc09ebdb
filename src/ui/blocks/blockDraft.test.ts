import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type BlockDraft, isReadyToSave, isStarted } from './blockDraft.ts'

test('spaces make neither a name nor a text', () => {
  const blank: BlockDraft = { name: ' ', content: ' \n', type: 'Role', tags: [] }
  assert.equal(isStarted(blank), false)
  assert.equal(isReadyToSave({ ...blank, name: 'Tone' }), false)
  assert.equal(isReadyToSave({ ...blank, name: 'Tone', content: 'x' }), true)
})
