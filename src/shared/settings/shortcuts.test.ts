/*
 * Checks which shortcut a key press leads to, who owns a combination and how a combination is
 * shown. The presses are plain objects, so no browser is needed. The custom bindings in each case
 * are laid over the real SHORTCUT_DEFS, so a changed default can alter the results expected here.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { displayCombo, findComboOwner, type KeyPress, resolveAction } from './shortcuts.ts'

/**
 * An empty code names no place on the keyboard, so the key itself decides unless a case gives a
 * code.
 */
const press = (key: string, held: Partial<KeyPress> = {}): KeyPress => ({
  key,
  code: '',
  ctrlKey: false,
  metaKey: false,
  shiftKey: false,
  altKey: false,
  ...held,
})

// Columns: title, key press, custom bindings, whether on a Mac, expected shortcut. The Tab rows
// belong together: a binding to Tab is passed over, so Tab does nothing and save keeps its default
// Ctrl+S. In the last row goHome wins Ctrl+1 because it stands before goBlocks in the list.
for (const [what, event, custom, onMac, expected] of [
  ['a default', press('A', { ctrlKey: true, shiftKey: true }), {}, false, 'aiAssist'],
  ['Command counts as Ctrl', press('s', { metaKey: true }), {}, true, 'save'],
  ["the Mac's delete key", press('Backspace'), {}, true, 'deleteItem'],
  ['Backspace elsewhere', press('Backspace'), {}, false, null],
  ['a modifier alone', press('Shift', { shiftKey: true }), {}, false, null],
  ['the fixed alias', press('y', { ctrlKey: true }), {}, false, 'redo'],
  ['a binding beats the alias', press('y', { ctrlKey: true }), { save: 'Ctrl+Y' }, false, 'save'],
  ['a replaced default is free', press('s', { ctrlKey: true }), { save: 'Ctrl+Y' }, false, null],
  ['a Russian keyboard', press('ы', { ctrlKey: true, code: 'KeyS' }), {}, false, 'save'],
  ['a French 1', press('&', { ctrlKey: true, code: 'Digit1' }), {}, false, 'goBlocks'],
  ['a letter alone types', press('ы', { code: 'KeyS' }), { save: 'S' }, false, null],
  ['Tab moves on', press('Tab'), { save: 'Tab' }, false, null],
  ['Tab had replaced a shortcut', press('s', { ctrlKey: true }), { save: 'Tab' }, false, 'save'],
  ['the earlier of two', press('1', { ctrlKey: true }), { goHome: 'Ctrl+1' }, false, 'goHome'],
] as const) {
  test(`resolveAction: ${what}`, () => {
    assert.equal(resolveAction(event, custom, onMac), expected)
  })
}

// Ctrl+1 is the default of goBlocks itself, so it is free while that one is being changed. Ctrl+Y
// is no default; its owner comes from the fixed aliases.
test('a combination in use names its owner, but for the shortcut being changed', () => {
  assert.equal(findComboOwner('Ctrl+2', {}, 'goBlocks')?.id, 'goCanvas')
  assert.equal(findComboOwner('Ctrl+1', {}, 'goBlocks'), null)
  assert.equal(findComboOwner('Ctrl+Y', {}, 'goBlocks')?.id, 'redo')
  assert.equal(findComboOwner('Ctrl+Y', {}, 'redo'), null)
})

test('a Mac shows its own modifier names', () => {
  assert.equal(displayCombo('Ctrl+Alt+A', true), '⌘+Option+A')
  assert.equal(displayCombo('Ctrl+Alt+A', false), 'Ctrl+Alt+A')
})
