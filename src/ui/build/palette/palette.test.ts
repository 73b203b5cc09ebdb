import assert from 'node:assert/strict'
import { test } from 'node:test'
import { testPrompt } from '../../library/entries/testItems.ts'
import { promptFirstLine, promptSetCandidates } from './candidates.ts'
import {
  parseTypeSelection,
  pickType,
  storedTypeSelection,
  type TypeSelection,
  typeFilterLabel,
} from './typeSelection.ts'

const TYPES = ['Role', 'Task', 'Format']

for (const [what, selected, type, additive, expected] of [
  ['a click chooses one type', ['Role'], 'Task', false, ['Task']],
  ['Ctrl adds another', ['Task'], 'Role', true, ['Task', 'Role']],
  ['Ctrl takes one away', ['Task', 'Role'], 'Task', true, ['Role']],
  ['the last one taken away leaves all', ['Task'], 'Task', true, null],
  ['the last one added leaves all', ['Task', 'Role'], 'Format', true, null],
  ['Ctrl begins with the clicked one', null, 'Role', true, ['Role']],
] as const) {
  test(`of the types, ${what}`, () => {
    const next = pickType(selected && new Set(selected), type, TYPES, additive)
    assert.deepEqual(next && [...next], expected)
  })
}

test('the only type there is means all', () => {
  assert.equal(pickType(null, 'Role', ['Role'], false), null)
})

for (const [selected, label] of [
  [null, 'All'],
  [['Task', 'Role'], 'Role, Task'],
  [['a', 'b', 'c'], '3 types'],
] as const) {
  test(`the filter reads "${label}"`, () => {
    assert.equal(typeFilterLabel(selected && new Set(selected)), label)
  })
}

test('only a list of types is remembered', () => {
  const selection: TypeSelection = new Set(['Gone', 'Role'])
  assert.deepEqual(parseTypeSelection(storedTypeSelection(selection)), selection)
  assert.equal(storedTypeSelection(null), null)
  for (const stored of [null, '[]', '{}', 'Role', '3']) {
    assert.equal(parseTypeSelection(stored), null)
  }
})

test('a set takes the prompts of its own library, and no other kind', () => {
  const prompts = [
    testPrompt('static'),
    testPrompt('dynamic', { saveMode: 'dynamic' }),
    testPrompt('document', { format: 'markdown' }),
    testPrompt('set', { format: 'set' }),
    testPrompt('skill', { promptType: ' skill' }),
    testPrompt('elsewhere', { libraryId: 'team' }),
  ]
  assert.deepEqual(
    promptSetCandidates(prompts, 'local').map(({ id }) => id),
    ['static', 'dynamic'],
  )
})

for (const [staticText, description, expected] of [
  ['\n  First \nSecond', 'About', 'First'],
  ['**Run** \\*.ts', 'About', 'Run *.ts'],
  ['  \n', '\n About', 'About'],
  [undefined, '', ''],
] as const) {
  test(`a prompt's card shows "${expected}"`, () => {
    assert.equal(promptFirstLine({ staticText, description }), expected)
  })
}
