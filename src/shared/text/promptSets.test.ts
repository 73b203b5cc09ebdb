import assert from 'node:assert/strict'
import test from 'node:test'
import {
  joinPromptSetSections,
  previewPromptSet,
  promptSetStepHeading,
  promptSetStepIncludes,
  promptSetStepProblem,
  promptSetsUsing,
} from './promptSets.ts'
import { fillRuntimeValues } from './variables.ts'

test('a heading shows what the step switches on, and both unless it is stored as off', () => {
  const both = promptSetStepIncludes(null)
  assert.equal(promptSetStepHeading(3, 'Summary', both), '## Step 3: Summary')
  assert.equal(promptSetStepHeading(3, null, both), '## Step 3')
  const named = promptSetStepIncludes({ includeStep: false })
  assert.equal(promptSetStepHeading(3, 'Summary', named), '## Summary')
  assert.equal(promptSetStepHeading(3, '', named), '')
})

test('the template of a set fills to the same text as the joined sections', () => {
  const sections = [
    { heading: '', text: 'a' },
    { heading: '## H', text: 'b [x]', template: ['b ', { runtime: 'x' }] },
    { heading: '', text: '' },
  ]
  const { text, template } = joinPromptSetSections(sections, true)
  assert.equal(text, 'a\n\n## H\n\nb [x]\n\n')
  assert.deepEqual(template, ['', 'a', '\n\n## H\n\n', 'b ', { runtime: 'x' }, '\n\n', ''])
  assert.equal(fillRuntimeValues(template, []).text, text)
})

test('a preview asks each question once and marks the steps that cannot be used', () => {
  const topic = { name: 'Topic', hasDefault: false, default: null }
  const step = { includeStep: false, includeName: false, status: null, name: 'P', result: null }
  const preview = previewPromptSet([
    {
      ...step,
      status: 'archived',
      result: {
        text: '[Topic]',
        template: [{ runtime: 'Topic' }],
        runtime: [topic],
        unresolved: ['x'],
      },
    },
    { ...step, status: 'removed' },
    { ...step, status: 'unavailable', includeStep: true },
    { ...step, includeName: true },
    {
      ...step,
      result: { text: 'b', runtime: [{ ...topic, name: 'TOPIC' }], unresolved: ['y', 'X'] },
    },
  ])
  assert.equal(
    preview.text,
    '[Topic]\n\n[Prompt removed: P]\n\n## Step 3\n\n[Prompt unavailable]\n\n## P\n\n\n\nb',
  )
  assert.deepEqual([preview.runtime, preview.unresolved], [[topic], ['x', 'y']])
  assert.ok(preview.template)
})

test('promptSetStepProblem names the first reason', () => {
  const usable = {
    name: 'P',
    format: 'standard',
    promptType: 'Notes',
    archivedAt: null,
    libraryId: 'a',
  } as const
  assert.equal(promptSetStepProblem(usable, 'a'), null)
  assert.equal(promptSetStepProblem(usable, null), null)
  const reasons = [
    promptSetStepProblem({ ...usable, format: 'set' }, 'a'),
    promptSetStepProblem({ ...usable, format: 'markdown', promptType: 'Skill' }, 'a'),
    promptSetStepProblem({ ...usable, promptType: 'skill', archivedAt: '2026' }, 'a'),
    promptSetStepProblem({ ...usable, archivedAt: '2026' }, 'b'),
    promptSetStepProblem(usable, 'b'),
  ]
  assert.deepEqual(reasons, [
    `"P" is a prompt set. A set can't hold another set.`,
    '"P" is a document. A prompt set holds prompts only.',
    '"P" is a Skill. A prompt set holds prompts only.',
    '"P" is archived. Restore it first.',
    '"P" is in another library. A prompt set can only use prompts from its own library.',
  ])
})

test('promptSetsUsing lists a set once for each prompt in it', () => {
  const sets = promptSetsUsing([
    { id: 's1', name: 'One', format: 'set', promptIds: ['p', 'p', 'q'] },
    { id: 'p', name: 'P', format: 'standard' },
    { id: 's2', name: 'Two', format: 'set', promptIds: ['p'] },
  ])
  assert.deepEqual(
    sets.get('p')?.map((set) => set.name),
    ['One', 'Two'],
  )
  assert.deepEqual(sets.get('q'), [{ id: 's1', name: 'One' }])
})
