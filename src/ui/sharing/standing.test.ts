/*
 * Runs two pure functions on small made-up inputs, with no window or back end. The first test
 * sends a table of library entries through standingIn and compares three fields of each result;
 * the second looks up members through suggestedMember and compares only their names.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { LibraryOverviewEntry } from '../../shared/schemas/libraries.ts'
import type { LibraryMember } from '../../shared/schemas/sharing.ts'
import { suggestedMember } from './requests/suggestedMember.ts'
import { standingIn } from './standing.ts'

test('where this computer stands: from the sync status, or from the role while there is none', () => {
  // Holds just what standingIn reads, so the cast has to go through unknown.
  const entry = (location: string | null, role: string, sync: object | null) =>
    ({ library: { location, role }, sync }) as unknown as LibraryOverviewEntry
  // The rows below spread this and change one flag each. Its approvingPc stays set throughout, so
  // the null rows show that the name is told only for a primary that isn't approving.
  const primary = { primary: true, approving: false, approvingPc: 'A1 - Desk' }
  for (const [given, isPrimary, isApproving, elsewhere] of [
    [entry(null, 'owner', null), true, true, null],
    [entry(null, 'editor', null), false, false, null],
    [entry('/x', 'owner', { ...primary, primary: false }), false, false, null],
    [entry('/x', 'owner', { ...primary, approving: true }), true, true, null],
    [entry('/x', 'owner', primary), true, false, 'A1 - Desk'],
  ] as const) {
    const standing = standingIn(given)
    assert.deepEqual(
      [standing.isPrimary, standing.isApproving, standing.elsewhere],
      [isPrimary, isApproving, elsewhere],
    )
  }
})

test('who lost every computer is suggested by id, else by the name they typed if nobody else has it', () => {
  const members = [
    { memberId: '1', name: 'Tomas' },
    { memberId: '2', name: 'Ines' },
    { memberId: '3', name: 'Dan' },
    { memberId: '4', name: 'dan', removed: true },
  ] as LibraryMember[]
  const suggested = (memberId: string | null, givenName: string | null) =>
    suggestedMember(members, { memberId, givenName })?.name
  // The id wins over the typed name: '2' is Ines, though 'Tomas' was typed.
  assert.equal(suggested('2', 'Tomas'), 'Ines')
  assert.equal(suggested(null, ' tomas '), 'Tomas')
  assert.equal(suggested('3', 'Dan'), 'Dan')
  // 'Dan' and 'dan' read the same, so two members match and nobody is suggested. Being removed
  // doesn't take member 4 out of the count.
  assert.equal(suggested(null, 'Dan'), undefined)
  assert.equal(suggested(null, ''), undefined)
  assert.equal(suggested(null, 'Mara'), undefined)
})
