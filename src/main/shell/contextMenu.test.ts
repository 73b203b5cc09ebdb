/*
 * Builds the menu for several made-up places and compares it as a plain list of labels, then
 * chooses entries and looks at what was called. The fake page and the fake dictionary write into
 * one shared list, so that list also shows the order of the calls.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ContextMenuParams } from '../../platform/window/menus.ts'
import { buildContextMenu } from './contextMenu.ts'

/**
 * Pasting is allowed even here, yet empty space gets no entries: the flags count only in a field.
 */
const NOWHERE: ContextMenuParams = {
  misspelledWord: '',
  dictionarySuggestions: [],
  isEditable: false,
  editFlags: { canCut: false, canCopy: false, canPaste: true, canSelectAll: true },
  selectionText: '',
  linkURL: '',
}

const done: string[] = []
const page = {
  edit: async (command: string) => void done.push(command),
  replaceMisspelling: async (word: string) => void done.push(`replace ${word}`),
}
const spelling = { learn: async (word: string) => void done.push(`learn ${word}`) }

/**
 * Brackets mark a disabled entry; which ones are follows from the flags in `NOWHERE`.
 */
const EDIT_ENTRIES = ['(Cut)', '(Copy)', 'Paste', '-', 'Select All']

for (const [what, place, expected] of [
  ['empty space', {}, []],
  ['selected text', { selectionText: 'abc' }, ['Copy']],
  ['a field', { isEditable: true }, EDIT_ENTRIES],
  [
    'a misspelled word',
    { isEditable: true, misspelledWord: 'teh', dictionarySuggestions: ['the', 'ten'] },
    ['the', 'ten', 'Add to dictionary', '-', ...EDIT_ENTRIES],
  ],
  [
    'a word that nothing is like',
    { misspelledWord: 'xqzw' },
    ['(No spelling suggestions)', 'Add to dictionary', '-'],
  ],
] as const) {
  test(`the right-click menu: ${what}`, () => {
    const menu = buildContextMenu(page, { ...NOWHERE, ...place } as ContextMenuParams, spelling)
    // An entry without `enabled` counts as enabled, as "Add to dictionary" does.
    const labels = menu.map((entry) => {
      if (entry === 'separator') return '-'
      return entry.enabled === false ? `(${entry.label})` : entry.label
    })
    assert.deepEqual(labels, expected)
  })
}

test('choosing an entry does what it says', () => {
  const place = { ...NOWHERE, misspelledWord: 'teh', dictionarySuggestions: ['the'] }
  const menu = buildContextMenu(page, { ...place, selectionText: 'teh' }, spelling)
  // Nothing needs to be awaited: the fakes note the call before their promise is returned.
  for (const entry of menu) if (entry !== 'separator') void entry.choose()
  assert.deepEqual(done, ['replace the', 'learn teh', 'copy'])
})
