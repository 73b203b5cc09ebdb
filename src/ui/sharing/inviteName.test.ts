import assert from 'node:assert/strict'
import { test } from 'node:test'
import { inviteName } from './inviteName.ts'

test('a name in an invite stays whole, whatever it holds', () => {
  for (const [invite, name] of [
    ['brindlewick-library: 1 AB "Harbour Bikes"  ', 'Harbour Bikes'],
    ['brindlewick-library: 1 AB "The "big" one"', 'The "big" one'],
    ['brindlewick-library: 1 AB', null],
    ['brindlewick-library: 1 AB "Bikes" hello', null],
    ['a "first\nline"', null],
  ] as const) {
    assert.equal(inviteName(invite), name)
  }
})
