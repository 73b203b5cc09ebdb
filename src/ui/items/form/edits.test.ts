/*
 * Checks how a form's edits are compared with the stored item and merged with a newer one.
 * `editOf` starts both halves from `stored` and puts a change only into the draft, so whatever
 * differs is the person's.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { followStored, isUntouched, startEdits } from './edits.ts'

const stored = {
  name: 'Tone',
  text: 'Be calm.',
  tags: ['a', 'b'],
  skill: { license: '', files: ['a.md'] },
}
const editOf = (change: Partial<typeof stored>) => ({
  began: stored,
  draft: { ...stored, ...change },
})

// Only `tags` are compared regardless of order; text counts to the last space.
for (const [what, change, isEdit] of [
  ['nothing', {}, false],
  ['the order of the tags', { tags: ['b', 'a'] }, false],
  ['one tag for another', { tags: ['a', 'c'] }, true],
  ['a space after the text', { text: 'Be calm. ' }, true],
  ['a field of the Skill', { skill: { ...stored.skill, license: 'MIT' } }, true],
] as const) {
  test(`an edit of ${what} ${isEdit ? 'can' : 'can’t'} be lost`, () => {
    assert.equal(isUntouched(editOf(change as Partial<typeof stored>)), !isEdit)
  })
}

test('what the person hasn’t touched follows the item, and the rest remembers its beginning', () => {
  const theirs = {
    name: 'Voice',
    text: 'Be brief.',
    tags: ['a'],
    skill: { license: 'MIT', files: ['a.md', 'b.md'] },
  }
  // The merge goes into `skill` field by field: `license` is untouched and becomes 'MIT', while
  // `files` keeps ['c.md'] whole, as lists aren't merged.
  const mine = { text: 'Be kind.', skill: { license: '', files: ['c.md'] } }
  const { draft, began } = followStored(editOf(mine), theirs)
  assert.deepEqual(draft, {
    ...theirs,
    text: 'Be kind.',
    skill: { license: 'MIT', files: ['c.md'] },
  })
  assert.deepEqual(began, {
    ...theirs,
    text: 'Be calm.',
    skill: { license: 'MIT', files: ['a.md'] },
  })

  // What is taken back is nobody's edit, and what others have written as well is stored already.
  assert.deepEqual(followStored(editOf({ text: 'Be calm.' }), theirs), startEdits(theirs))
  // Draft and stored text agree, so the beginning moves on from 'Be calm.'.
  assert.equal(followStored(editOf({ text: 'Be brief.' }), theirs).began.text, 'Be brief.')
})
