import assert from 'node:assert/strict'
import test from 'node:test'
import type { Variable } from '../items.ts'
import {
  askingForOldNames,
  buildVariableMap,
  extractVariableNames,
  FilledTextTooLongError,
  fillRuntimeValues,
  fillTemplate,
  isValidVariableName,
  type RuntimeVariable,
  resolveVariables,
  runtimeValuesProblem,
} from './variables.ts'

function asked(name: string, fields: Partial<Variable> = {}): Variable {
  return {
    id: name,
    name,
    value: '',
    description: '',
    runtime: true,
    hasDefault: false,
    hasChoices: false,
    choices: [],
    choiceLabels: [],
    choicesOnly: false,
    createdAt: '',
    updatedAt: '',
    ...fields,
  }
}

test('extractVariableNames reads tokens, not comments or stray braces', () => {
  const text = '{{ a b }} {{A B}} {{{c}}} {{d}e}} {{!no}} {{ !yes}} {{ }} {{two\nlines}} {{}}'
  assert.deepEqual(extractVariableNames(text), ['a b', 'A B', 'c', '!yes', ' ', 'two\nlines'])
})

test('isValidVariableName refuses what no token can name', () => {
  assert.deepEqual([' ', 'a}', '{a', ' a '].map(isValidVariableName), [false, false, false, true])
})

test('of two variables of the same name, the one changed last counts, in whatever order', () => {
  const old = asked('city', { runtime: false, value: 'Ulm', updatedAt: '2026-01-01T00:00:00.000Z' })
  const changed = { ...old, value: 'Bonn', updatedAt: '2026-02-01T00:00:00.000Z' }
  const damaged = { ...old, unreadable: true, updatedAt: '2026-03-01T00:00:00.000Z' } as const
  const text = (...variables: Variable[]) =>
    resolveVariables('{{city}}', buildVariableMap(variables)).text
  assert.deepEqual([text(old, changed), text(changed, old, damaged)], ['Bonn', 'Bonn'])
})

const resolved: [
  what: string,
  text: string,
  variables: Record<string, string>,
  expected: string,
  unresolved: string[],
][] = [
  [
    'case and spaces do not matter',
    '{{ first name }}{{FIRST NAME}}',
    { 'First Name': 'x' },
    'xx',
    [],
  ],
  ['unknown tokens stay as written', '{{ Name }} {{NAME}}', {}, '{{ Name }} {{NAME}}', ['Name']],
  ['a name like a built-in one', '{{constructor}}', {}, '{{constructor}}', ['constructor']],
  ['the later of two spellings wins', '{{ÄB}}', { äb: '1', Äb: '2' }, '2', []],
  ['capitals of a dotless i', '{{ALICI ADI}}', { 'alıcı adı': 'Ayşe' }, 'Ayşe', []],
  [
    'two names with the same capitals',
    '{{SINIR}} {{sınır}}',
    { sınır: '1', sinir: '2' },
    '2 1',
    [],
  ],
  ['a name as it is spelled in the text goes first', '{{a}}', { a: '1', A: '2' }, '1', []],
  ['values are expanded', '{{a}}-{{b}}', { a: '<{{b}}>', b: 'x' }, '<x>-x', []],
  [
    'nested unknown names come first',
    '{{a}}{{y}}',
    { a: '{{x}}{{Y}}' },
    '{{x}}{{Y}}{{y}}',
    ['x', 'Y'],
  ],
  ['a value that holds itself', '{{a}}', { A: '{{a}}' }, '[Circular reference: A]', ['A']],
  [
    'a circle keeps the text of its first expansion',
    '{{a}} {{b}}',
    { a: '{{b}}', b: '({{a}})' },
    '([Circular reference: a]) ([Circular reference: a])',
    ['a'],
  ],
]
for (const [what, text, variables, expected, unresolved] of resolved) {
  test(`resolveVariables: ${what}`, () => {
    assert.deepEqual(resolveVariables(text, new Map(Object.entries(variables))), {
      text: expected,
      unresolved,
      runtime: [],
      missing: [],
    })
  })
}

test('an ask-each-time variable is one question and a slot for each use', () => {
  const variables = new Map<string, Variable | string>([
    ['Topic', asked('Topic', { hasDefault: true, value: '{{literal}}' })],
    ['intro', 'On {{topic}}. '],
  ])
  const result = resolveVariables('{{intro}}{{intro}}{{TOPIC}}', variables)
  assert.deepEqual(result, {
    text: 'On {{literal}}. On {{literal}}. {{literal}}',
    unresolved: [],
    runtime: [{ name: 'Topic', hasDefault: true, default: '{{literal}}' }],
    missing: ['Topic'],
    template: [
      'On ',
      { runtime: 'Topic' },
      '. On ',
      { runtime: 'Topic' },
      '. ',
      { runtime: 'Topic' },
    ],
  })
  assert.deepEqual(resolveVariables('{{topic}}', variables, { useDefaults: true }).missing, [])
})

test('a text is asked for a value by the old name of its variable', () => {
  const variables = new Map([['what', asked('what')]])
  const resolved = resolveVariables('{{ Client }}: {{what}}, {{other}}', variables)
  const { template, runtime, unresolved } = askingForOldNames(resolved, ['client', 'gone'])
  assert.equal(
    fillTemplate(template!, (name) => `<${name}>`),
    '<client>: <what>, {{other}}',
  )
  assert.deepEqual(
    runtime.map(({ name }) => name),
    ['what', 'client'],
  )
  assert.deepEqual(unresolved, ['other'])
})

test('a question carries its list only while the list is on', () => {
  const list = { choices: ['a', 'b'], choiceLabels: ['', 'Bee'], choicesOnly: true }
  const variables = new Map([
    ['on', asked('on', { ...list, hasChoices: true })],
    ['plain', asked('plain', { ...list, hasChoices: true, choiceLabels: ['', ''] })],
    ['off', asked('off', list)],
  ])
  const question = { hasDefault: false, default: null }
  assert.deepEqual(resolveVariables('{{on}}{{plain}}{{off}}', variables).runtime, [
    { name: 'on', ...question, ...list },
    { name: 'plain', ...question, choices: ['a', 'b'], choicesOnly: true },
    { name: 'off', ...question },
  ])
})

test('answers are found by trimmed, case-blind name and inserted as they are', () => {
  const runtime: RuntimeVariable[] = [
    { name: 'A', hasDefault: true, default: 'default' },
    { name: 'B', hasDefault: false, default: null },
    { name: 'C', hasDefault: true, default: '' },
  ]
  const template = [{ runtime: 'A' }, ' ', { runtime: 'B' }, { runtime: 'C' }]
  const fill = (values: Record<string, unknown>) => fillRuntimeValues(template, runtime, { values })

  assert.deepEqual(fill({}), { text: 'default [B]', missing: ['A', 'B', 'C'] })
  assert.deepEqual(fill({ a: 1, b: '' }), { text: 'default ', missing: ['A', 'C'] })
  assert.deepEqual(fill({ a: 'old', ' A ': ' {{x}} ', b: '$&' }), {
    text: ' {{x}}  $&',
    missing: ['C'],
  })
})

test('an answer outside a closed list is refused', () => {
  const runtime = [
    { name: 'Free', hasDefault: false, default: null, choices: ['a'], choicesOnly: false },
    { name: 'Closed', hasDefault: false, default: null, choices: ['a', 'b'], choicesOnly: true },
  ]
  assert.equal(runtimeValuesProblem(runtime, undefined), null)
  assert.equal(runtimeValuesProblem(runtime, { free: 'x', closed: 'b' }), null)
  assert.equal(
    runtimeValuesProblem(runtime, { free: 'x', closed: 'B' }),
    `"B" isn't allowed for "Closed": it must be one of "a", "b".`,
  )
})

function chainOf(length: number, value: (next: string) => string, last: string) {
  const links = Array.from(
    { length },
    (_, index) => [`v${index}`, value(`{{v${index + 1}}}`)] as const,
  )
  return new Map<string, Variable | string>([...links, [`v${length}`, last]])
}

test('a very long chain of variables resolves', () => {
  const variables = chainOf(20_000, (next) => `a${next}`, '{{end}}')
  const { text, unresolved } = resolveVariables('{{v0}}', variables)
  assert.equal(text, `${'a'.repeat(20_000)}{{end}}`)
  assert.deepEqual(unresolved, ['end'])
})

test('variables that hold each other twice are refused before they fill the memory', () => {
  const double = (next: string) => next + next
  assert.throws(
    () => resolveVariables('{{v0}}', chainOf(40, double, 'text')),
    FilledTextTooLongError,
  )

  const slots = chainOf(40, double, '{{ask}}').set('ask', asked('ask'))
  assert.throws(() => resolveVariables('{{v0}}', slots), FilledTextTooLongError)

  const answer = chainOf(10, double, '{{ask}}').set('ask', asked('ask'))
  const values = { ask: 'x'.repeat(1_000_000) }
  assert.throws(() => resolveVariables('{{v0}}', answer, { values }), FilledTextTooLongError)
  assert.equal(resolveVariables('{{v0}}', chainOf(40, double, '')).text, '')
})

test('a name is found as a reader sees it, and the very same spelling goes first', () => {
  const written = 'khách hàng'
  const typed = written.normalize('NFD')
  const text = `{{${typed}}} {{${written.toUpperCase()}}}`
  assert.equal(resolveVariables(text, new Map([[written, 'An']])).text, 'An An')
  const both = new Map([
    [written, `An {{${typed}}}`],
    [typed, 'Bình'],
  ])
  const resolved = resolveVariables(`{{${written}}} {{${typed}}}`, both)
  assert.deepEqual([resolved.text, resolved.unresolved], ['An Bình Bình', []])
})
