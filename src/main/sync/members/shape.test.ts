/*
 * Takes the first record of a newly founded library as a good one, damages it in a known place,
 * and checks how the damage is judged. The table pairs each reason with patches that must lead
 * `shapeProblem` to exactly that reason. The last test goes by brute force instead: it puts odd
 * values at every place in the record, has `wellFormed` judge the result, and reads the keys and
 * the private part of whatever passes. Both work from the same library and keys, built once while
 * the module loads.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { initSodium } from '../format/crypto.ts'
import { identityPublic } from '../format/ids.ts'
import { openEpochKeys } from './epochKeys.ts'
import { decryptPrivate } from './privatePart.ts'
import { shapeProblem } from './shape.ts'
import { byPc, foundLibrary, newPerson, type Patch, patchRecord } from './testTeam.ts'
import { wellFormed } from './wellFormed.ts'

// Awaited at the top level, because the keys and the library below are made while the module
// loads, before any test runs.
await initSodium()

const ana = newPerson()
const { lib, first } = foundLibrary(ana)
const member = first.record.members[0]
const [pc] = member.devices
const zero = { seq: 0, hash: '0'.repeat(64) }
/**
 * A good entry for epoch 2, so it is wrong only by where it stands: at epoch 1 the chain has to be
 * empty.
 */
const link = { epoch: 2, nonce: '', wrappedPrevious: '' }
const former = { ...identityPublic(newPerson().keys), from: 1, through: 1 }

// Only the first problem is reported, so a patch has to leave everything that is checked earlier
// intact. The same member listed twice is a 'bad member'; under the new id 'm2' it gets past that
// check and fails on its repeated computer, as a 'bad device'.
for (const [problem, patches] of Object.entries({
  'not a record': [{ format: 'bw-sync/2' }, { kind: 'library' }],
  'another library': [{ libraryId: 'L' }, { libraryId: undefined }],
  'bad header': [
    { version: 0 },
    { version: '1' },
    { version: 1.5 },
    { prev: null },
    { createdAt: 7 },
    { primaryOwner: undefined },
    { approvingDevice: 7 },
    { closed: false },
  ],
  'bad signer': [
    { signer: null },
    { signer: {} },
    { signer: { deviceId: 7 } },
    { signer: { deviceId: 'a', personId: 'b' } },
    { signer: { deviceId: 'a', personId: null } },
  ],
  'bad body': [{ members: {} }, { verified: null }, { verified: [] }],
  'bad keyring': [
    { keyring: null },
    { 'keyring.epoch': 0 },
    { 'keyring.copies': null },
    { 'keyring.chain': {} },
    { 'keyring.chain.0': link },
    { 'keyring.epoch': 2 },
    { 'keyring.epoch': 2, 'keyring.chain.0': null },
    { 'keyring.epoch': 2, 'keyring.chain.0': { ...link, epoch: 3 } },
    { 'keyring.epoch': 2, 'keyring.chain.0': { ...link, nonce: 7 } },
    { 'keyring.copies.x': 7 },
  ],
  'bad private': [{ private: null }, { 'private.nonce': 7 }],
  'bad member': [
    { 'members.0': null },
    { 'members.0.memberId': 7 },
    { 'members.1': member },
    { 'members.0.role': 'constructor' },
    { 'members.0.addedIn': 0 },
    { 'members.0.removedIn': undefined },
    { 'members.0.removedIn': 0 },
    { 'members.0.devices': null },
    { 'members.0.formerIdentities': null },
  ],
  'bad identity': [
    { 'members.0.identity': null },
    { 'members.0.identity.since': 0 },
    { 'members.0.identity.encryptionPublicKey': null },
    { 'members.0.formerIdentities.0': { ...former, through: 0 } },
  ],
  'id does not bind': [
    { 'members.0.identity.personId': former.personId },
    { 'members.0.formerIdentities.0': null },
    { 'members.0.formerIdentities.0': { ...former, personId: member.identity.personId } },
    { 'members.0.devices.0.deviceId': 'ab'.repeat(16) },
  ],
  'bad device': [
    { 'members.0.devices.0': null },
    { 'members.0.devices.1': pc },
    { 'members.1': { ...member, memberId: 'm2' } },
    { 'members.0.devices.0.encryptionPublicKey': null },
    { 'members.0.devices.0.approvedIn': null },
    { 'members.0.devices.0.revokedIn': undefined },
    { 'members.0.devices.0.abandonedThrough': undefined },
    { 'members.0.devices.0.revokedAsLost': true },
    { 'members.0.devices.0.revokedAsLost': false, 'members.0.devices.0.revokedIn': 1 },
  ],
  'device not certified': [
    { 'members.0.devices.0.certificate': null },
    { 'members.0.devices.0.voucher': {} },
    { 'members.0.devices.0.voucher': undefined },
  ],
  'bad verified': [
    { 'verified.x': null },
    { 'verified.x': { ...zero, seq: -1 } },
    { 'verified.x': { ...zero, hash: 'AB'.repeat(32) } },
    { verified: { '': zero } },
  ],
} satisfies Record<string, Patch[]>)) {
  for (const patch of patches) {
    // JSON leaves out undefined fields; written as text they stay in the title, which tells
    // `undefined` patches from empty ones.
    test(`${problem}: ${JSON.stringify(patch, (_key, value) => value ?? String(value)).slice(0, 80)}`, () => {
      const record = patchRecord(first.record, patch, byPc(ana.pcs[0]))
      // `patchRecord` is handed a proper signer, so the broken one is put in afterwards.
      if ('signer' in patch) Object.assign(record, patch)
      assert.equal(shapeProblem(record, lib), problem)
    })
  }
}

test('whatever stands in a record, it is judged, and what passes can be worked with', () => {
  const odd: unknown[] = [null, undefined, 7, '', 'x', [], {}, true, [null], { constructor: null }]
  // Lists containers as well as what is in them: `members`, `members.0`, `members.0.memberId`. So
  // whole objects are replaced too, not just single values. Optional fields that the first record
  // lacks are not visited.
  const places = (value: object, path = ''): string[] =>
    Object.entries(value).flatMap(([name, inner]) => {
      const place = path + name
      return inner && typeof inner === 'object' ? [place, ...places(inner, `${place}.`)] : [place]
    })
  for (const place of places(first.record)) {
    for (const value of odd) {
      const record = patchRecord(first.record, { [place]: value }, byPc(ana.pcs[0]))
      const verdict = wellFormed(null, record, lib)
      // The reason for errors that no rule foresaw.
      if (!verdict.ok) assert.notEqual(verdict.reason, 'bad shape', `${place}: ${value}`)
      else {
        // Nothing is asserted about the results: the test fails if either call throws. A null from
        // `decryptPrivate` is fine, since a changed clear field no longer matches what the private
        // part was bound to.
        decryptPrivate(record, first.epochKeys.get(1)!)
        openEpochKeys(record, ana.pcs[0].deviceId, ana.pcs[0])
      }
    }
  }
})
