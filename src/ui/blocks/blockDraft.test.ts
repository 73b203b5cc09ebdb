import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Block } from '../../shared/items.ts'
import { type BlockDraft, differsFromBlock, isReadyToSave, isStarted } from './blockDraft.ts'

const block = { name: 'Tone', content: 'Be calm.\n', type: 'Role', tags: ['a', 'b'] } as Block

for (const [what, change, differs] of [
  ['nothing', {}, false],
  ['the order of the tags', { tags: ['b', 'a'] }, false],
  ['one tag for another', { tags: ['a', 'c'] }, true],
  ['a space after the name', { name: 'Tone ' }, true],
  ['the type alone', { type: 'Task' }, true],
] as const) {
  test(`changing ${what} ${differs ? 'counts' : 'counts for nothing'}`, () => {
    assert.equal(differsFromBlock({ ...block, ...change }, block), differs)
  })
}

test('spaces make neither a name nor a text', () => {
  const blank: BlockDraft = { name: ' ', content: ' \n', type: 'Role', tags: [] }
  assert.equal(isStarted(blank), false)
  assert.equal(isReadyToSave({ ...blank, name: 'Tone' }), false)
  assert.equal(isReadyToSave({ ...blank, name: 'Tone', content: 'x' }), true)
})
