import assert from 'node:assert/strict'
import test from 'node:test'
import {
  cleanChoice,
  normalizeChoiceList,
  parseStoredChoiceList,
  relabelChoices,
  settleVariableChoices,
  storedChoiceLabels,
  variableChoicesProblem,
} from './choices.ts'

test('a blank or repeated value drops out with its label', () => {
  assert.deepEqual(
    normalizeChoiceList([' a ', '', 'a', 7, 'A', 'b'], ['x', 'y', 'z', 'q', ' w ']),
    {
      choices: ['a', 'A', 'b'],
      choiceLabels: ['x', 'w', ''],
    },
  )
})

test('a list keeps its first 100 usable values', () => {
  const values = Array.from({ length: 200 }, (_, index) => (index % 3 === 0 ? ' ' : `v${index}`))
  const { choices, choiceLabels } = normalizeChoiceList(values, values)
  assert.equal(choices.length, 100)
  assert.equal(choices[99], 'v149')
  assert.deepEqual(choiceLabels, choices)
})

test('a long value is cut, trimmed again and keeps no half of an emoji', () => {
  assert.equal(cleanChoice(`${'a'.repeat(499)} b`), 'a'.repeat(499))
  assert.equal(cleanChoice(`${'a'.repeat(499)}😀`), 'a'.repeat(499))
})

test('labels follow their values through a change of the list', () => {
  const previous = { choices: ['b', 'a'], choiceLabels: ['Bee', ''] }
  assert.deepEqual(relabelChoices([' b ', 'c', null], previous), ['Bee', '', ''])
})

test('a stored list reads back, and one that cannot be read is empty', () => {
  const labels = storedChoiceLabels(['', 'Bee'])
  assert.deepEqual(parseStoredChoiceList('["a","b"]', labels).choiceLabels, ['', 'Bee'])
  assert.equal(storedChoiceLabels(['', '']), '')
  assert.deepEqual(parseStoredChoiceList('["a"]', ''), { choices: ['a'], choiceLabels: [''] })
  for (const text of ['', null, '{"a":1}', '[broken']) {
    assert.deepEqual(parseStoredChoiceList(text, text), { choices: [], choiceLabels: [] })
  }
})

const list = { runtime: true, hasChoices: true, hasDefault: true, value: 'b', choices: ['a', 'c'] }

test('an ask-each-time list needs a value, and its default must be one of them', () => {
  assert.equal(
    variableChoicesProblem(list),
    `The default must be one of the list's values: "a", "c".`,
  )
  assert.equal(variableChoicesProblem({ ...list, choices: [] }), 'A list needs at least one value.')
  assert.equal(variableChoicesProblem({ ...list, runtime: false, choices: [] }), null)
  assert.equal(variableChoicesProblem({ ...list, value: 'a' }), null)
})

test('an imported variable is settled, not refused', () => {
  const refused = settleVariableChoices(list)
  assert.deepEqual([refused.hasDefault, refused.value], [false, 'b'])
  assert.ok(!('choiceLabels' in refused))

  const emptied = settleVariableChoices({ ...list, choices: [' '], choiceLabels: ['x'] })
  assert.deepEqual(emptied, { ...list, hasChoices: false, choices: [], choiceLabels: [] })
})
