/*
 * Checks how a device id leads to an author, when that author counts as a colleague, and which
 * identity reset applies to a version. All cases read the same small directory, where device "a"
 * is in one team and has a reset in two libraries.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AuthorDirectory } from '../../shared/schemas/sharing.ts'
import { authorOf, colleagueBehind, identityResetBefore } from './authors.ts'

const person = (name: string) => ({ name, verified: true, thisDevice: false, pc: '' })
const directory: AuthorDirectory = {
  thisDevice: { ...person('Me'), deviceId: 'here' },
  libraries: { team: { a: person('Ann') } },
  resets: [
    { libraryId: 'team', memberId: 'm', name: 'Ann', at: '2026-05-01', deviceIds: ['a'] },
    { libraryId: 'other', memberId: 'm', name: 'Ann', at: '2026-01-01', deviceIds: ['a'] },
  ],
}

for (const [deviceId, name] of [
  ['a', 'Ann'],
  ['here', 'Me'],
  ['unknown', 'Someone'],
  ['constructor', 'Someone'],
  [null, undefined],
] as const) {
  test(`the author behind ${deviceId} is ${name}`, () => {
    assert.equal(authorOf(directory, 'team', deviceId)?.name, name)
  })
}

test('only a colleague is named as the one who was quicker', () => {
  const behind = (updatedBy: string | null) =>
    colleagueBehind(directory, { libraryId: 'team', updatedBy })
  // "here" is the person's own computer and "unknown" has no known name, so neither gives a
  // colleague.
  assert.deepEqual(['a', 'here', 'unknown', null].map(behind), ['Ann', null, null, null])
})

test('only versions since a reset carry its mark', () => {
  const resetAt = (createdAt: string) =>
    identityResetBefore(directory, 'team', { authorId: 'a', createdAt })?.at
  // The reset of January belongs to another library, so it must not count here.
  assert.equal(resetAt('2026-04-30'), undefined)
  assert.equal(resetAt('2026-05-01'), '2026-05-01')
})
