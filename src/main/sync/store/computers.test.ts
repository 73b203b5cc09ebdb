/*
 * Checks what a library tells of its computers: the name that each goes by, and which of them run
 * an older or a newer version. Cleaning a name or a version needs no database. The other tests
 * open one, build member lists for made-up people, store what their computers reported and then
 * ask for the result. Reports carry a time, so an earlier one that comes in late changes nothing.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { getDb } from '../../storage/database.ts'
import { updateProfile } from '../../storage/identity.ts'
import {
  addMember,
  attachPc,
  byPc,
  foundLibrary,
  newPc,
  newPerson,
  nextVersion,
} from '../members/testTeam.ts'
import { openTestSync } from '../testHost.ts'
import { cleanAppVersion, rememberAppVersion, versionStanding } from './appVersions.ts'
import { cleanPcName, pcNamer, rememberPcName } from './pcNames.ts'
import { insertSyncRow, updateSyncRow } from './syncRow.ts'

// A name keeps at most 80 UTF-16 units. In the last case the emoji takes units 80 and 81, so it is
// dropped whole rather than cut in half, which leaves 79.
for (const [value, name] of [
  ['  Ana’s\t\u0007 laptop ', 'Ana’s laptop'],
  [' \n\u0000', null],
  ['Ana\u202E 1234\u2066', 'Ana 1234'],
  [7, null],
  ['x'.repeat(100), 'x'.repeat(80)],
  [`${'x'.repeat(79)}\u{1F600}`, 'x'.repeat(79)],
] as const) {
  test(`the name of a computer: ${JSON.stringify(value).slice(0, 30)}`, () => {
    assert.equal(cleanPcName(value), name)
  })
}

test('computers are called as their people named them, else after the person', async (t) => {
  await openTestSync(t)
  const [ana, ben] = [newPerson(2), newPerson()]
  const { lib, first } = foundLibrary(ana)
  const [here, there] = ana.pcs.map((pc) => pc.deviceId)
  const { record, private: privatePart } = nextVersion(lib, first, byPc(ana.pcs[0]), [
    attachPc(lib, ana, ana.pcs[1]),
    addMember(lib, ben, 'reader'),
  ])
  const [benPc] = ben.pcs
  const name = (id: string, known: typeof privatePart | null = privatePart) =>
    pcNamer('L', record, known, here).name(id)
  assert.deepEqual([name(here), name(there)], ['Ana’s computer', 'Ana’s computer 2'])
  // People's names come from the private part, so without it the owner can't be named.
  assert.equal(name(benPc.deviceId, null), 'Someone’s computer')
  assert.equal(name(newPc().deviceId), 'A new computer')

  // Has no effect: this computer goes by the name in its own profile, which is set further down.
  rememberPcName('L', here, 'Not mine to say', '2031-01-02')
  rememberPcName('L', there, 'Study', '2031-01-02')
  rememberPcName('L', there, 'Older', '2031-01-01')
  assert.deepEqual([name(here), name(there)], ['Ana’s computer', 'Study'])
  updateProfile({ deviceName: 'Desk' })
  // Null takes a name back. Its time equals that of Study, which is enough to replace it, so the
  // fallback returns, still numbered 2 though the first computer is now called Desk.
  rememberPcName('L', there, null, '2031-01-02')
  assert.deepEqual([name(here), name(there)], ['Desk', 'Ana’s computer 2'])
  const { label } = pcNamer('L', record, privatePart, here)
  assert.equal(label(here), `${here.slice(0, 4).toUpperCase()} - Desk`)
})

test('only versions in their usual form are kept', () => {
  for (const version of ['1.2.3', '1.2.3-beta.1+build.5', '0.0.0-01', '999999999.0.0']) {
    assert.equal(cleanAppVersion(version), version)
  }
  // A number has at most nine digits, so 1000000000 fails. The longest one here has 6 + 60 = 66
  // characters, over the limit of 64.
  for (const odd of [
    '01.2.3',
    '1.2',
    '1.2.3.4',
    '1.2.3-',
    '1000000000.0.0',
    '1.2.3\n',
    `1.2.3-${'a'.repeat(60)}`,
    1,
  ]) {
    assert.equal(cleanAppVersion(odd), null)
  }
})

test('which computers run another version is told by what they report, or don’t', async (t) => {
  await openTestSync(t)
  process.env.BRINDLEWICK_TEST_APP_VERSION = '1.9.0'
  t.after(() => delete process.env.BRINDLEWICK_TEST_APP_VERSION)
  const ana = newPerson()
  const { lib, first } = foundLibrary(ana)
  // Version, day of the report, day of the last line read. Thirty days before 02-15 is 01-16:
  // unused last gave a sign on 01-02 and isn't in use, while back wrote on 01-30 and is.
  const others = {
    newer: ['2.0.0', '01-30', null],
    beta: ['2.0.0-beta.1', '01-30', null],
    equal: ['1.9.0', '01-30', null],
    older: ['1.8.0', '01-30', null],
    unused: ['1.8.0', '01-01', '01-02'],
    back: ['1.8.0', '01-01', '01-30'],
    silent: [null, null, '01-30'],
    before: [null, null, '01-05'],
    revoked: ['1.8.0', '01-30', null],
  } as const
  const pcs = Object.fromEntries(Object.keys(others).map((name) => [name, newPc()]))
  const joined = nextVersion(
    lib,
    first,
    byPc(ana.pcs[0]),
    Object.values(pcs).map((pc) => attachPc(lib, ana, pc)),
  )
  const { record } = nextVersion(lib, joined, byPc(ana.pcs[0]), [
    { type: 'revoke-device', deviceId: pcs.revoked.deviceId, asCopy: true },
  ])
  const time = (day: string) => `2031-${day}T00:00:00.000Z`
  const read = getDb().prepare(
    "INSERT INTO sync_applied (library_id, device_id, last_seq, last_ts) VALUES ('L', ?, 1, ?)",
  )
  for (const [name, [version, reported, written]] of Object.entries(others)) {
    if (version) rememberAppVersion('L', pcs[name].deviceId, version, time(reported))
    if (written) read.run(pcs[name].deviceId, time(written))
  }
  // An old report that arrives late says nothing new.
  rememberAppVersion('L', pcs.newer.deviceId, '1.0.0', time('01-01'))
  insertSyncRow('L', 'S', null)
  // From here on silence counts. The computer called silent wrote on 01-30, after 01-10, without
  // telling a version, so it is taken for older; the one called before last wrote on 01-05, which
  // settles nothing.
  updateSyncRow('L', { reporting_since: time('01-10') })

  const names = (ids: Iterable<string>) =>
    Array.from(ids, (id) => Object.keys(pcs).find((name) => pcs[name].deviceId === id))
  const standing = versionStanding('L', record, ana.pcs[0].deviceId, new Date(time('02-15')))
  // 2.0.0-beta.1 is above 1.9.0 as well, but a pre-release is left out unless this computer takes
  // them.
  assert.deepEqual(names(standing.newer), ['newer'])
  assert.deepEqual(names(standing.older), ['older', 'unused', 'back', 'silent'])
  assert.deepEqual(names(standing.olderInUse), ['older', 'back', 'silent'])
})
