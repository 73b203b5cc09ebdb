import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Prompt } from '../../shared/items.ts'
import { newTextFile } from '../items/skills/files.ts'
import { emptyFrontMatter } from '../items/skills/frontMatter.ts'
import {
  canSave,
  contentChanged,
  type DocumentDraft,
  draftOf,
  isStarted,
  newDraft,
  titleToSave,
} from './documentDraft.ts'

const saved = {
  ...{
    name: 'Fitting',
    description: 'Fits.',
    tags: ['a', 'b'],
    maxCharCount: null,
    folderId: null,
  },
  ...{ format: 'standard', category: '', staticText: 'Ask.', skill: { name: 'fitting' } },
} as unknown as Prompt
const document = newDraft('document')
const skill = newDraft('skill')
const named = { ...skill.skill!, frontMatter: { ...emptyFrontMatter, name: ' fit ' } }

for (const [what, draft, stored, changed] of [
  ['a new document', document, null, false],
  ['a description for a new document', { ...document, description: 'x' }, null, false],
  ['a description for a new Skill', { ...skill, description: 'x' }, null, true],
  ['spaces as a text', { ...document, text: ' ' }, null, true],
  ['spaces as a name', { ...document, name: ' ' }, null, false],
  ['a limit for a new Skill', { ...skill, maxCharCount: 500 }, null, true],
  ['a name in the front matter', { ...skill, skill: named }, null, true],
  [
    'a file for a new Skill',
    { ...skill, skill: { ...skill.skill!, files: [newTextFile('a', '')] } },
    null,
    true,
  ],
  ['what was just opened', draftOf(saved), saved, false],
  ['tags in another order', { ...draftOf(saved), tags: ['b', 'a'] }, saved, false],
  ['a space after the name', { ...draftOf(saved), name: 'Fitting ' }, saved, true],
  ['another limit', { ...draftOf(saved), maxCharCount: 1 }, saved, true],
] satisfies [string, DocumentDraft, Prompt | null, boolean][]) {
  test(`${what} ${changed ? 'is' : 'is not'} a change`, () => {
    const isChanged = stored ? contentChanged({ draft, began: draftOf(stored) }) : isStarted(draft)
    assert.equal(isChanged, changed)
  })
}

test('a Skill needs no text, and has a title in its front matter', () => {
  assert.ok(canSave(skill))
  assert.ok(!canSave({ ...document, text: ' \n' }))
  assert.equal(titleToSave({ ...skill, skill: named }), 'fit')
  assert.equal(titleToSave({ ...document, name: ' ' }), '')
})
