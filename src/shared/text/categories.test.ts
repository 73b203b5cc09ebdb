/*
 * Checks how a prompt's kind and category are worked out from its format, the request, the stored
 * record and the older prompt type. One table runs whole saves through the resolver, which picks a
 * category and then derives the older type from it. The other tests call the smaller rules
 * directly, above all where a kind word such as Skill turns up as a category. Several inputs
 * differ from the listed words only in case or outer spaces, since kind words are matched without
 * regard to either.
 */
import assert from 'node:assert/strict'
import test from 'node:test'
import type { PromptFormat } from '../items.ts'
import {
  categoryProblem,
  compatPromptType,
  DEFAULT_PROMPT_CATEGORIES,
  defaultCategory,
  deriveCategory,
  newCategoryProblem,
  type PromptLabelFields,
  promptCategory,
  promptItemKind,
  promptKindLabel,
  resolvePromptLabels,
} from './categories.ts'

const skill = { promptType: 'Skill', category: 'Notes' }

/**
 * An empty category in a request is a choice and blocks the default, while a missing one falls
 * through to the older type, the stored record and then the list. A set stays no Skill even when
 * the request asks for one, and the document row keeps its stored type, space included.
 */
const saves: [
  what: string,
  format: PromptFormat,
  request: PromptLabelFields,
  stored: { promptType: string; category: string } | null,
  expected: [skill: boolean, category: string, promptType: string],
][] = [
  ['a new prompt', 'standard', {}, null, [false, 'User Prompt', 'User Prompt']],
  ['a new prompt without category', 'standard', { category: '' }, null, [false, '', 'User Prompt']],
  ['a new Skill', 'standard', { kind: 'skill' }, null, [true, '', 'Skill']],
  [
    'a new Skill with a category',
    'standard',
    { kind: 'skill', category: 'System Prompt' },
    null,
    [true, 'System Prompt', 'Skill'],
  ],
  ['a set', 'set', { kind: 'skill', category: 'Notes' }, null, [false, 'Notes', 'Prompt Set']],
  ['a document', 'markdown', {}, null, [false, '', 'Document']],
  ['an older request for a Skill', 'standard', { promptType: 'skill ' }, null, [true, '', 'Skill']],
  ['an older request', 'standard', { promptType: 'Notes' }, null, [false, 'Notes', 'Notes']],
  [
    'a Skill that becomes a prompt',
    'standard',
    { kind: 'prompt' },
    skill,
    [false, 'Notes', 'Notes'],
  ],
  ['a Skill that is saved again', 'standard', {}, skill, [true, 'Notes', 'Skill']],
  [
    'a document that an older version typed Skill',
    'markdown',
    { category: 'Notes' },
    { promptType: ' skill', category: '' },
    [false, 'Notes', ' skill'],
  ],
]
for (const [what, format, request, stored, [isSkill, category, promptType]] of saves) {
  test(`resolvePromptLabels: ${what}`, () => {
    // Rows with a stored record get an empty list, so their category can only come from the
    // request or that record.
    const categories = stored ? [] : DEFAULT_PROMPT_CATEGORIES
    assert.deepEqual(resolvePromptLabels(format, request, stored, categories), {
      skill: isSkill,
      category,
      promptType,
    })
  })
}

test('a kind word is no category, but one that is stored already may stay', () => {
  // The message uses the label `Prompt set`, not the spelling of the input or of the stored type.
  assert.equal(newCategoryProblem(' prompt set '), 'Prompt set is a kind, not a category.')
  assert.equal(newCategoryProblem('DOCUMENT'), 'Document is a kind, not a category.')
  assert.equal(newCategoryProblem('Documents'), null)
  assert.equal(categoryProblem('Skill', 'Skill'), null)
  // The exemption needs the stored text exactly, so a difference in case alone makes it a new
  // choice, which is refused.
  assert.equal(categoryProblem('Skill', 'skill'), 'Skill is a kind, not a category.')
  // Written out as the type, this category would turn the prompt into a Skill on the next read, so
  // the plain prompt type takes its place.
  assert.equal(compatPromptType('standard', false, 'Skill'), 'User Prompt')
  assert.equal(defaultCategory('standard', false, ['Skill', ' document']), '')
})

test('deriveCategory reads the older prompt type', () => {
  assert.equal(deriveCategory('markdown', ' skill '), '')
  assert.equal(deriveCategory('markdown', 'document'), '')
  assert.equal(deriveCategory('set', 'Prompt Set'), '')
  // Only a document drops the word `Document`; on a standard prompt it is kept as a category.
  assert.equal(deriveCategory('standard', 'Document'), 'Document')
  assert.equal(deriveCategory(undefined, ' Notes'), ' Notes')
  assert.equal(deriveCategory('set', null), '')
  // An empty category is an answer in itself, so `Notes` is not derived from the type; only null
  // or undefined would do that.
  assert.equal(promptCategory({ promptType: 'Notes', category: '' }), '')
})

test('only a standard prompt of type Skill is a Skill', () => {
  // Save mode and type are the same for all three formats, so the differing results come from the
  // format alone.
  const labels = (['standard', 'markdown', 'set'] as const).map((format) => [
    promptKindLabel({ format, saveMode: 'dynamic', promptType: 'skill' }),
    promptItemKind(format, 'skill'),
  ])
  assert.deepEqual(labels, [
    ['Dynamic Skill', 'skill'],
    ['Document', 'document'],
    ['Prompt set', 'set'],
  ])
})
