import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { VariableInput, VariablePatch } from '../../../shared/schemas/variables.ts'
import { getDb } from '../../storage/database.ts'
import { createLibrary } from '../../storage/libraries.ts'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import { getRuntimeValueHistory, rememberRuntimeValues } from './runtimeValues.ts'
import { createVariable, deleteVariable, getVariables, updateVariable } from './variables.ts'

test('a name is unique in its library, as a reader sees it', (t) => {
  openTestLibrary(t)
  const team = createLibrary({ name: 'Team' }).id
  const { id } = createVariable({ name: ' topic ', value: '' })
  createVariable({ name: 'topic', value: '' }, team)
  assert.throws(() => createVariable({ name: ' Topic ', value: '' }), {
    status: 409,
    message: 'A variable named "Topic" already exists',
  })
  const other = createVariable({ name: 'Äpfel', value: '' })
  assert.throws(() => createVariable({ name: 'äpfel'.normalize('NFD'), value: '' }), {
    status: 409,
  })
  assert.throws(() => updateVariable(other.id, { name: 'TOPIC' }), { status: 409 })

  // As another computer brought it.
  getDb().prepare("UPDATE variables SET name = 'topic' WHERE id = ?").run(other.id)
  assert.equal(updateVariable(other.id, { name: 'topic', value: 'tea' })?.value, 'tea')
  assert.equal(updateVariable(other.id, { name: 'Äpfel' })?.name, 'Äpfel')

  assert.equal(updateVariable(id, { name: 'Zebra' }, team), null)
  assert.equal(updateVariable(id, { name: 'Topic' })?.name, 'Topic')
  deleteVariable(id, team)
  assert.deepEqual(
    getVariables().map((variable) => variable.name),
    ['Topic', 'Äpfel'],
  )
})

test('an answer goes with its entry of the list, and no older one becomes the last', (t) => {
  openTestLibrary(t)
  const choices = ['1 Old Road', '2 High Street']
  const { id } = createVariable({
    name: 'court',
    value: '',
    runtime: true,
    hasChoices: true,
    choices,
  })
  for (const value of ['2 High Street', '1 Old Road', 'typed']) {
    rememberRuntimeValues([{ name: 'court', value }])
  }
  updateVariable(id, { choices: ['9 New Road', '2 High Street'] })
  assert.deepEqual(getRuntimeValueHistory('court'), ['typed', '2 High Street'])

  rememberRuntimeValues([{ name: 'court', value: '9 New Road' }])
  updateVariable(id, { choices: ['9 Newer Road', '2 High Street'] })
  assert.deepEqual(getRuntimeValueHistory('court'), ['', 'typed', '2 High Street'])
})

const asked = { runtime: true, hasChoices: true, hasDefault: true }
const tooManyLabels =
  'There are more labels than list values. Give one label for each value, in the same order.'

for (const [what, input, expected] of [
  [
    'blank values drop out with their labels',
    { value: 'a', choices: ['a', ' ', 'b'], choiceLabels: ['A', 'X', 'B'] },
    { value: 'a', choices: ['a', 'b'], choiceLabels: ['A', 'B'] },
  ],
  [
    'more labels than values',
    { value: '', choices: ['a'], choiceLabels: ['A', ''] },
    tooManyLabels,
  ],
  [
    'a default is one of the values',
    { ...asked, value: ' b ', choices: ['a', 'b'] },
    { value: 'b', choices: ['a', 'b'], choiceLabels: ['', ''] },
  ],
  [
    'another default',
    { ...asked, value: 'c', choices: ['a', 'b'] },
    'The default must be one of the list\'s values: "a", "b".',
  ],
  ['a list without values', { ...asked, value: '' }, 'A list needs at least one value.'],
  [
    'a fixed variable is never asked, and its value is text',
    { value: ' c ', hasChoices: true },
    { value: ' c ', choices: [], choiceLabels: [] },
  ],
] satisfies [string, Omit<VariableInput, 'name'>, object | string][]) {
  test(`choices: ${what}`, (t) => {
    openTestLibrary(t)
    const create = () => createVariable({ name: 'tone', ...input })
    if (typeof expected === 'string') {
      assert.throws(create, { status: 400, message: expected })
      assert.deepEqual(getVariables(), [])
      return
    }
    const variable = create()
    assert.deepEqual(variable, { ...variable, ...expected })
    assert.deepEqual(getVariables(), [variable])
  })
}

for (const [what, patch, expected] of [
  ['labels follow their values', { choices: ['b', 'c', 'a'] }, ['B', '', 'A']],
  ['new labels', { choiceLabels: ['', 'Z'] }, ['', 'Z']],
  ['nothing of the list', { description: 'Mine' }, ['A', 'B']],
] satisfies [string, VariablePatch, string[]][]) {
  test(`changing a variable: ${what}`, (t) => {
    openTestLibrary(t)
    const list = { choices: ['a', 'b'], choiceLabels: ['A', 'B'] }
    const variable = createVariable({ name: 'tone', value: 'secret', ...list })
    const changed = updateVariable(variable.id, patch)!
    assert.deepEqual(changed.choiceLabels, expected)
    assert.equal(changed.value, 'secret')
    assert.deepEqual(getVariables(), [changed])
    assert.ok(!JSON.stringify(getDb().prepare('SELECT * FROM variables').all()).includes('secret'))
  })
}
