import assert from 'node:assert/strict'
import { test } from 'node:test'
import { kitCheckMatches } from './kitCheckMatches.ts'

test('the last group of the code is enough, however it is typed', () => {
  for (const [typed, matches] of [
    ['U2GS', true],
    [' u2 gs', true],
    ['ｕ２　ＧＳ', true],
    ['BY7F', false],
    ['', false],
  ] as const) {
    assert.equal(kitCheckMatches('K7QD BY7F U2GS', typed), matches, typed)
  }
  assert.equal(kitCheckMatches('', ''), false)
})
