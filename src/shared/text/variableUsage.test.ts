import assert from 'node:assert/strict'
import test from 'node:test'
import type { Variable } from '../items.ts'
import { createVariableLookup, unresolvedNames } from './variables.ts'
import {
  computeUnresolvedVariables,
  computeVariableUsage,
  promptVariableNames,
  skillVariableNames,
  type UsageBlock,
  type UsagePrompt,
  type VariableUsageInput,
  valuesHolding,
} from './variableUsage.ts'

function variable(
  id: string,
  name: string,
  libraryId: string,
  value = '',
): Variable & { libraryId: string } {
  return {
    id,
    name,
    libraryId,
    value,
    description: '',
    runtime: false,
    hasDefault: false,
    hasChoices: false,
    choices: [],
    choiceLabels: [],
    choicesOnly: false,
    createdAt: '',
    updatedAt: '',
  }
}

function block(id: string, content: string, fields: Partial<UsageBlock> = {}): UsageBlock {
  return {
    id,
    name: id,
    libraryId: 'local',
    archived: false,
    scopedToPromptId: null,
    content,
    ...fields,
  }
}

function prompt(id: string, fields: Partial<UsagePrompt>): UsagePrompt {
  return {
    id,
    name: id,
    libraryId: 'local',
    archived: false,
    format: 'standard',
    saveMode: fields.blockIds ? 'dynamic' : 'static',
    blockIds: [],
    ...fields,
  }
}

function input(lists: Partial<VariableUsageInput>): VariableUsageInput {
  const canUseBlock = (promptLibrary: string, blockLibrary: string) =>
    promptLibrary === blockLibrary || promptLibrary === 'local'
  return { blocks: [], prompts: [], variables: [], canUseBlock, ...lists }
}

test('a variable lists its blocks, then its prompts, with the blocks it comes through', () => {
  const usage = computeVariableUsage(
    input({
      variables: [variable('v', 'Topic', 'local'), variable('w', 'other', 'local')],
      blocks: [
        block('z', '{{TOPIC}}'),
        block('b', '{{topic}} {{!{{other}}'),
        block('embedded', '{{topic}}', { scopedToPromptId: 'dynamic' }),
        block('team', '{{topic}}', { libraryId: 'team' }),
      ],
      prompts: [
        prompt('static', { staticText: '{{topic}}', skillVariableNames: ['topic'] }),
        prompt('dynamic', { blockIds: ['embedded', 'gone', 'z', 'embedded'] }),
        prompt('a skill', { blockIds: ['b'], skillVariableNames: ['Other'] }),
        prompt('foreign', { blockIds: ['z'], libraryId: 'team' }),
      ],
    }),
  )
  assert.deepEqual(
    usage.get('v')?.map(({ id, kind, skill, viaBlocks }) => [id, kind, skill, viaBlocks]),
    [
      ['b', undefined, undefined, undefined],
      ['team', undefined, undefined, undefined],
      ['z', undefined, undefined, undefined],
      ['a skill', 'dynamic', true, [{ id: 'b', name: 'b', embedded: false }]],
      [
        'dynamic',
        'dynamic',
        undefined,
        [
          { id: 'embedded', name: 'embedded', embedded: true },
          { id: 'z', name: 'z', embedded: false },
        ],
      ],
      ['static', 'static', true, undefined],
    ],
  )
  assert.deepEqual(usage.get('w'), [
    {
      entityType: 'prompt',
      id: 'a skill',
      name: 'a skill',
      libraryId: 'local',
      archived: false,
      kind: 'dynamic',
      skill: true,
    },
  ])
})

test('a library that defines a name answers its own texts alone', () => {
  const usage = computeVariableUsage(
    input({
      variables: [variable('1', 'Tone', 'one'), variable('2', 'tone', 'two')],
      blocks: ['one', 'two', 'three'].map((id) => block(id, '{{TONE}}', { libraryId: id })),
    }),
  )
  assert.deepEqual(
    usage.get('1')?.map((use) => use.id),
    ['one', 'three'],
  )
  assert.deepEqual(
    usage.get('2')?.map((use) => use.id),
    ['three', 'two'],
  )
})

test('of two variables that read the same, the one that is spelled as in the text is used', () => {
  const usage = computeVariableUsage(
    input({
      variables: [variable('1', 'Tone', 'local'), variable('2', 'tone', 'local')],
      blocks: [
        block('capital', '{{Tone}}'),
        block('small', '{{tone}}'),
        block('both', '{{tone}} {{Tone}}'),
        block('neither', '{{TONE}}'),
      ],
      prompts: [
        prompt('built', { blockIds: ['small', 'capital'], skillVariableNames: ['tone'] }),
        prompt('static', { staticText: '{{tone}}', skillVariableNames: ['Tone'] }),
      ],
    }),
  )
  const usedBy = (id: string) => usage.get(id)?.map((use) => [use.id, use.viaBlocks?.[0]?.id])
  assert.deepEqual(usedBy('1'), [
    ['both', undefined],
    ['capital', undefined],
    ['built', 'capital'],
    ['static', undefined],
  ])
  // A text is filled from the later one where none is spelled as it is.
  assert.deepEqual(usedBy('2'), [
    ['both', undefined],
    ['neither', undefined],
    ['small', undefined],
    ['built', 'small'],
    ['static', undefined],
  ])
})

test('a prompt is judged by the variables of its own library', () => {
  const report = computeUnresolvedVariables(
    input({
      variables: [
        variable('1', 'personal', 'local'),
        variable('2', 'shared', 'team'),
        variable('3', 'holder', 'local', '{{Unknown}}'),
        variable('4', 'circle', 'local', '{{circle}}'),
        variable('5', 'a', 'local', '{{b}}'),
        variable('6', 'b', 'local', '{{a}}'),
      ],
      blocks: [
        block('team', '{{personal}} {{shared}}', { libraryId: 'team' }),
        block('nested', '{{holder}} {{circle}}'),
        block('fine', '{{ PERSONAL }} {{!{{x}}'),
        block('embedded', '{{x}}', { scopedToPromptId: 'p' }),
      ],
      prompts: [
        prompt('mixed', { blockIds: ['team', 'nested'], skillVariableNames: ['SHARED', 'y'] }),
        prompt('foreign', { blockIds: ['nested'], libraryId: 'team' }),
        prompt('document', { format: 'markdown', staticText: '{{x}}' }),
        prompt('static', { staticText: '{{personal}} {{x}}' }),
        prompt('one list', { staticText: '{{a}}', skillVariableNames: ['b'] }),
        prompt('known names', { variableNames: ['x', 'personal'], skillVariableNames: ['y'] }),
      ],
    }),
  )
  assert.deepEqual({ ...report.blocks }, { team: ['personal'], nested: ['Unknown', 'circle'] })
  assert.deepEqual(
    { ...report.prompts },
    {
      mixed: ['shared', 'Unknown', 'circle', 'y'],
      static: ['x'],
      'one list': ['a'],
      'known names': ['x', 'y'],
    },
  )
})

test('variables that hold each other many times are reported without being expanded', () => {
  const names = Array.from({ length: 40 }, (_, index) => `v${index}`)
  const values = names.map((name, index) => [name, `{{v${index + 1}}}{{v${index + 1}}}`] as const)
  assert.deepEqual(unresolvedNames(['!a', 'v0'], createVariableLookup(new Map(values))), [
    '!a',
    'v40',
  ])
})

test('names are read without comments, but a document is taken as it is', () => {
  assert.deepEqual(promptVariableNames('{{!{{a}}{{b}}', 'standard'), ['b'])
  assert.deepEqual(promptVariableNames('{{!{{a}}{{b}}', 'markdown'), ['a', 'b'])
  const fields = {
    name: '{{no}}',
    license: '{{A}}',
    metadata: { x: '{{b}}' },
    allowedTools: '{{c}}',
  }
  assert.deepEqual(skillVariableNames('{{a}}', fields), ['a', 'A', 'b', 'c'])
})

test('a variable may be needed through the values of others alone', () => {
  const brand = variable('1', 'Brand', 'local', 'We {{brand}}')
  const variables = [
    brand,
    variable('2', 'company', 'local', '{{brand}} Ltd'),
    { ...variable('3', 'asked for', 'local', '{{brand}}'), runtime: true },
    variable('4', 'brand', 'team'),
    variable('5', 'in the team', 'team', '{{brand}}'),
  ]
  assert.deepEqual(
    valuesHolding(brand, variables).map(({ name }) => name),
    ['company'],
  )
})
