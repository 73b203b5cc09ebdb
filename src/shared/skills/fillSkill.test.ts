/*
 * Checks how the texts of a Skill are filled from variables and answers, and which names are
 * reported as unresolved or missing.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Variable } from '../items.ts'
import { buildVariableMap, type RuntimeAnswers } from '../text/variables.ts'
import { createSkillFiller } from './fillSkill.ts'

/**
 * A variable with an empty value has no default, which is why tone stays missing even where
 * defaults are asked for.
 */
const asked = (name: string, value = '') =>
  ({ name, value, runtime: true, hasDefault: value !== '' }) as Variable
const VARIABLES = buildVariableMap([asked('audience', 'engineers'), asked('tone')])

// Columns: title, answers, filled text, unresolved names, missing names. Answers are matched
// without regard to case or outer spaces, but go in with their own spaces, hence 'For  us , dry'.
// A blank answer keeps the token and counts as unresolved, not missing, and the default doesn't
// step in.
for (const [what, answers, text, unresolved, missing] of [
  ['no answer', {}, 'For {{audience}}, {{tone}}', [], ['audience', 'tone']],
  ['defaults', { useDefaults: true }, 'For engineers, {{tone}}', [], ['tone']],
  ['answers', { values: { ' Audience ': ' us ', tone: 'dry' } }, 'For  us , dry', [], []],
  [
    'a blank answer',
    { values: { audience: ' ', tone: 'dry' }, useDefaults: true },
    'For {{audience}}, dry',
    ['audience'],
    [],
  ],
] as [string, RuntimeAnswers, string, string[], string[]][]) {
  test(`a Skill filled with ${what}`, () => {
    const filler = createSkillFiller(VARIABLES, answers)
    assert.deepEqual(filler.fill('For {{ Audience }}, {{tone}}'), { text, unresolved })
    assert.deepEqual(filler.missing, missing)
  })
}

test('the lists add up over the texts of one build, without repeats', () => {
  // The lists taken out here are the same arrays that later calls of fill add to.
  const { fill, runtime, missing } = createSkillFiller(VARIABLES)
  fill('{{tone}}')
  // unresolved belongs to a single call, while runtime and missing go on growing. {{TONE}} is the
  // tone met before, so it isn't added again.
  assert.deepEqual(fill('{{TONE}} {{other}} {{audience}}').unresolved, ['other'])
  assert.deepEqual(
    runtime.map(({ name }) => name),
    ['tone', 'audience'],
  )
  assert.deepEqual(missing, ['tone', 'audience'])
})

// No variable is called client; the answer under that name is enough to have it filled, while
// other stays unresolved.
test('an answer goes where the old name of its variable still stands', () => {
  const { fill } = createSkillFiller(VARIABLES, { values: { client: 'Ann' } })
  assert.deepEqual(fill('{{Client}}, {{other}}'), { text: 'Ann, {{other}}', unresolved: ['other'] })
})
