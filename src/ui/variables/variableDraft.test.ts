/*
 * Follows a variable from storage into its form and back, and checks what the form keeps on the
 * way. The drafts are plain objects, so each test spreads one, changes a few fields and looks at
 * what `variableInput` would save. Row keys are random, so tests that compare rows reuse the same
 * draft instead of building a second one.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Variable } from '../../shared/items.ts'
import { startEdits } from '../items/form/edits.ts'
import { defaultCandidates, labelColumnWidth, moveRow, newChoiceRow } from './choiceRows.ts'
import {
  canBeSaved,
  followVariable,
  newVariableDraft,
  switchList,
  variableDraftOf,
  variableInput,
} from './variableDraft.ts'

/**
 * Its value is also one of its choices, so `variableDraftOf` finds a row to hold the default.
 */
const TONE: Variable = {
  id: 'tone',
  name: 'tone',
  value: 'calm',
  description: '',
  runtime: true,
  hasDefault: true,
  hasChoices: true,
  choices: ['calm', 'brief'],
  choiceLabels: [],
  choicesOnly: false,
  createdAt: '',
  updatedAt: '',
}

test('a stored variable comes back from its form as it was, and all of it is saved', () => {
  const draft = variableDraftOf(TONE)
  // A partial comparison, since the input has no id and no times. The labels are overwritten to
  // leave them out of it.
  assert.partialDeepStrictEqual(TONE, { ...variableInput(draft), choiceLabels: [] })
  assert.deepEqual(variableInput({ ...draft, runtime: false }).choices, ['calm', 'brief'])
})

test('what is only begun stays in the form until others change the variable', () => {
  const { began } = startEdits(variableDraftOf(TONE))
  // The space is trimmed and the empty row left out on saving, so this draft still counts as
  // untouched.
  const draft = { ...began, name: 'tone ', rows: [...began.rows, newChoiceRow()] }
  assert.equal(followVariable({ draft, began }, variableDraftOf(TONE)).draft, draft)

  const changed = variableDraftOf({ ...TONE, value: 'brief' })
  // The same `changed` stands on both sides, because another call of `variableDraftOf` would give
  // its rows other keys.
  assert.deepEqual(followVariable({ draft, began }, changed), startEdits(changed))
  const written = { draft: { ...draft, name: 'tone of voice' }, began }
  // A name that would be saved differently is a change made here, so the edits come back as they
  // were, although the stored value is new.
  assert.equal(followVariable(written, changed), written)
})

test('the default stays with its row, wherever that moves and whatever it says', () => {
  const draft = variableDraftOf(TONE)
  // Gives the default first, or false where none is in force, then the choices that are saved.
  const valuesWith = (rows: typeof draft.rows) => {
    const { value, hasDefault, choices } = variableInput({ ...draft, rows })
    return [hasDefault && value, ...choices]
  }
  const [calm, brief] = draft.rows as [(typeof draft.rows)[0], (typeof draft.rows)[0]]
  assert.deepEqual(valuesWith(moveRow(draft.rows, 0, 1)), ['calm', 'brief', 'calm'])
  assert.deepEqual(valuesWith([{ ...calm, text: ' kind ' }, brief]), ['kind', 'kind', 'brief'])
  // A blank row is no candidate, so its key no longer leads to a default.
  assert.deepEqual(valuesWith([{ ...calm, text: '' }, brief]), [false, 'brief'])
  // A repeated value isn't saved, so it can't be the default either.
  assert.deepEqual(valuesWith([brief, { ...calm, text: 'brief ' }]), [false, 'brief'])
})

test('a default text becomes the first value of a list, and back', () => {
  const text = { ...newVariableDraft('tone'), runtime: true, hasDefault: true, value: ' calm ' }
  const list = { ...text, ...switchList(text, true) }
  assert.deepEqual(
    [list.rows.map((row) => row.text), variableInput(list).value],
    [['calm'], 'calm'],
  )
  // The row with the default wins over the draft's `value`: `other` is replaced by `calm`.
  const back = { ...list, ...switchList({ ...list, value: 'other' }, false) }
  assert.deepEqual([back.value, back.hasDefault, back.rows], ['calm', true, list.rows])
  // Rows that are already there are taken up again by identity, so their keys and labels last
  // through the switch.
  assert.equal({ ...back, ...switchList(back, true) }.rows, list.rows)

  const empty = newVariableDraft('tone')
  const emptyList = { ...empty, runtime: true, ...switchList(empty, true) }
  assert.deepEqual([emptyList.rows.length, emptyList.defaultKey], [1, null])
  assert.equal(canBeSaved(emptyList), false)
})

test('blank and repeated values are no candidates', () => {
  // ` x ` trims to a repeated `x`, which leaves the first and the last row.
  const rows = ['x', ' x ', '', 'y'].map((text) => newChoiceRow(text))
  assert.deepEqual(defaultCandidates(rows), [rows[0], rows[3]])
})

// 2 characters are raised to the minimum of 4, and 30 are cut to the maximum of 14.
for (const [label, width] of [
  ['ab', 'calc(4 * 0.8ch + 1.75rem)'],
  ['a'.repeat(30), 'calc(14 * 0.8ch + 1.75rem)'],
] as const) {
  test(`labels of ${label.length} characters`, () =>
    assert.equal(labelColumnWidth([newChoiceRow('', label)]), width))
}
