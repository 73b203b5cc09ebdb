/*
 * Checks that `findInvite` picks the invite out of surrounding mail text, and gives null for a
 * text with no complete one.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { findInvite } from './findInvite.ts'

const START =
  'brindlewick-library: 0b8e6d1c-5a0f-4d3e-9c55-0d6f3f0f9a11 0A1B 2C3D 4E5F 6071 8293 A4B5 C6D7 E8F9'

test('an invite is found in the mail around it, with its whole name', () => {
  for (const [text, name] of [
    [`${START} "Harbour Bikes"  `, 'Harbour Bikes'],
    [`${START.replace(' 4E5F', '  4E5F')} "The "big" one"`, 'The "big" one'],
    [`${START} ""Harbour" Bikes"`, '"Harbour" Bikes'],
    [`${START} "Harbour Bikes" and choose "No, I’m new here".`, 'Harbour Bikes'],
    [`${START} "5" pipes", then "Next"`, '5" pipes'],
    [`${START} ""`, ''],
    [
      `Hi Ben,\n\nuse the "new" one:\n  ${START} "Harbour Bikes"\n\nSee you "soon"`,
      'Harbour Bikes',
    ],
    [
      `> ${START.replace(' 4E5F', '\r\n> 4E5F')}\r\n> "Harbour\r\n> Bikes"\r\n> Bye`,
      'Harbour Bikes',
    ],
  ] as const) {
    // Line breaks, quote marks and doubled spaces inside the invite must be gone from the line
    // too, not just from the name.
    assert.deepEqual(findInvite(text), { line: `${START} "${name}"`, name })
  }
  // In turn: no text, no name, a name left unclosed, and an id and code that are too short.
  for (const text of ['', START, `${START} "Harb`, 'brindlewick-library: 1 AB "Bikes"']) {
    assert.equal(findInvite(text), null)
  }
})
