import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type ChosenValues, chooseListed, toggleValue } from './columnFilterChoice.ts'

const OFFERED = ['Role', 'Task', 'Format']
const plain = (chosen: ChosenValues) => chosen && [...chosen]

test('unticking a value filters to the others; ticking it again is no filter', () => {
  const others = toggleValue(null, OFFERED, 'Task')
  assert.deepEqual(plain(others), ['Role', 'Format'])
  assert.equal(toggleValue(others, OFFERED, 'Task'), null)
})

test('values that another filter hides keep the filter alive', () => {
  const chosen = new Set(['Context', 'Constraints', 'Role'])
  // As many as are offered, but not the same ones.
  assert.deepEqual(plain(toggleValue(chosen, OFFERED, 'Role')), ['Context', 'Constraints'])
  assert.deepEqual(plain(toggleValue(new Set(['Context', 'Role']), OFFERED, 'Task')), [
    'Context',
    'Role',
    'Task',
  ])
})

test('a search keeps only what it lists and what was ticked', () => {
  assert.deepEqual(plain(chooseListed(new Set(['Role', 'Task']), OFFERED, ['Task', 'Format'])), [
    'Task',
  ])
  assert.equal(chooseListed(null, OFFERED, OFFERED), null)
})
