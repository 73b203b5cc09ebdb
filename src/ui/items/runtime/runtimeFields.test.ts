import assert from 'node:assert/strict'
import { test } from 'node:test'
import { plainText } from '../../../shared/markdown/plainText.ts'
import type { RuntimeVariable } from '../../../shared/text/variables.ts'
import {
  initialRuntimeFields,
  pickListValues,
  runtimeFinalText,
  runtimeHistoryEntries,
  setRuntimeFieldValue,
  usableRememberedValues,
  withNamedChoices,
  withRememberedValues,
} from './runtimeFields.ts'

const name: RuntimeVariable = { name: 'name', hasDefault: false, default: null }
const tone: RuntimeVariable = { name: 'tone', hasDefault: true, default: 'calm' }
const proto: RuntimeVariable = { name: '__proto__', hasDefault: false, default: null }
const runtime = [name, tone, proto]
const template = [{ runtime: 'Name' }, '|*', { runtime: 'tone' }, '*|', { runtime: '__proto__' }]
const start = initialRuntimeFields(runtime)

for (const [what, typed, text] of [
  ['nothing typed', [], '[name]|calm|[__proto__]'],
  ['an emptied default', [['tone', '']], '[name]||[__proto__]'],
  ['spaces', [['name', '  ']], '  |calm|[__proto__]'],
  ['a name that objects know', [['__proto__', 'x']], '[name]|calm|x'],
  [
    'what only looks like markdown',
    [['name', '1) _x_\n\n\n3) `a*b*c`']],
    '1) _x_\n\n\n3) `a*b*c`|calm|[__proto__]',
  ],
] as const) {
  test(`copying ${what}`, () => {
    const fields = typed.reduce(
      (fields, [name, value]) => setRuntimeFieldValue(fields, name, value),
      start,
    )
    assert.equal(plainText(runtimeFinalText(template, runtime, fields)), text)
  })
}

test('a box starts with the value used last, but what was typed stays', () => {
  const typed = setRuntimeFieldValue(start, 'name', 'Ann')
  const remembered = new Map([
    ['name', ['Bo']],
    ['tone', ['warm', 'cool']],
  ])
  const fields = withRememberedValues(typed, remembered)
  assert.deepEqual(runtimeHistoryEntries(runtime, fields), [
    { name: 'name', value: 'Ann' },
    { name: 'tone', value: 'warm' },
  ])
  // Who comes back to it finds it as it was, whatever was used meanwhile.
  assert.deepEqual(withRememberedValues(fields, new Map([['tone', ['harsh']]])), fields)
})

test('the typed label of a choice stands for its value, unless two have the same', () => {
  const choices = ['In three sentences.', 'long', 'Ann Lee', 'Bob Lee']
  const short = { ...name, choices, choiceLabels: ['Short', '', 'Lee', 'Lee'] }
  for (const [typed, value] of [
    ['short ', 'In three sentences.'],
    ['long', 'long'],
    ['Lee', 'Lee'],
    ['', '[name]'],
  ] as const) {
    const fields = withNamedChoices(setRuntimeFieldValue(start, 'name', typed), [short])
    assert.equal(plainText(runtimeFinalText([{ runtime: 'name' }], [short], fields)), value)
  }
})

test('remembered values are offered where they are allowed and not in sight already', () => {
  const closed = { ...name, choices: ['b'], choicesOnly: true }
  assert.deepEqual(usableRememberedValues(closed, ['b', 'a']), ['b'])
  assert.deepEqual(usableRememberedValues(closed, ['a', 'b']), [], 'the last one is no choice')
  assert.deepEqual(usableRememberedValues({ ...closed, choicesOnly: false }, ['a', 'b']), [
    'a',
    'b',
  ])
  assert.deepEqual(pickListValues(['a', 'b', 'c'], 'a', ['b']), ['c'])
})
