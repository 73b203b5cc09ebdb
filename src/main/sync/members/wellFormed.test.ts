/*
 * Builds a short library history with real keys and checks that wellFormed accepts each step of
 * it, then that it refuses changed versions for the expected reason. The history is made once,
 * while the module loads, and all tests share it. The tables of refusals patch one sound version,
 * sign it again and compare the reason, so a case has to pass every rule that is checked before
 * the one it breaks. Separate tests follow lost and replaced keys and the deletion of a library.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { b64, initSodium } from '../format/crypto.ts'
import { type DeviceKeys, devicePublic, identityPublic, type PersonKeys } from '../format/ids.ts'
import { ZERO64 } from '../format/layout.ts'
import { makeCertificate, makeVoucher } from '../format/proofs.ts'
import type { MemberEntry } from '../format/records.ts'
import { deviceEntry } from './applyOps.ts'
import { identityEntry } from './record.ts'
import {
  addMember,
  attachPc,
  byPc,
  byPerson,
  foundLibrary,
  newPc,
  newPerson,
  nextVersion,
  type Patch,
  patchRecord,
  resetIdentity,
  type TestPerson,
} from './testTeam.ts'
import { wellFormed } from './wellFormed.ts'

// Keys and signatures are made below while the module loads, outside of any test, so the crypto
// library has to be ready before that.
await initSodium()

/**
 * Ana owns the library and approves on the first of her two computers. Ben is an editor who lost
 * his second one, Cleo was removed, and Dan is another owner.
 */
const [ana, ben, cleo, dan] = [newPerson(2), newPerson(2), newPerson(), newPerson()]
const { lib, first } = foundLibrary(ana)
const [approving, second] = ana.pcs
/**
 * Dan's computer was read up to 5. That gives the case "a boundary went down" something to fall
 * below: it sets 4.
 */
const danRead = new Map([[dan.pcs[0].deviceId, { seq: 5, hash: 'ab'.repeat(32) }]])
const versions = [first]
// The members end up in the order in which they came: Ana 0, Ben 1, Cleo 2, Dan 3. The patches
// below address them by these numbers, so another order here would make them change the wrong
// person.
for (const [signer, ops] of [
  [byPc(approving), [attachPc(lib, ana, second, approving), addMember(lib, ben, 'editor')]],
  [byPc(approving), [addMember(lib, cleo, 'reader'), addMember(lib, dan, 'owner')]],
  [
    byPerson(ana),
    [attachPc(lib, ben, ben.pcs[1]), { type: 'remove-member', memberId: cleo.memberId }],
  ],
  [byPc(approving), [{ type: 'abandon-gap', deviceId: ben.pcs[1].deviceId, through: 7 }]],
] as const) {
  // The founding is version 1 and the four rounds make 2 to 5. Cleo's removal in 4 and the loss of
  // Ben's computer in 5 each take keyring copies away, so the epoch goes from 1 to 3. The last
  // round leaves that computer revoked as lost, with its gap abandoned through 7.
  versions.push(nextVersion(lib, versions.at(-1)!, signer, [...ops], danRead))
}
const head = versions.at(-1)!
/**
 * The head is version 5, so this is 6, the number that a sound new entry or reset has to carry.
 */
const VERSION = head.record.version + 1
/**
 * The sound successor that the cases below patch. It changes nothing but the name, so that a
 * refusal comes from the patch or the signer.
 */
const next = nextVersion(lib, head, byPc(approving), [{ type: 'rename', name: 'Team 2' }])

test('every version that the application makes follows the one before', () => {
  // Ben's reset uses keys that nobody in the list has had, because known ones would be refused.
  const reset = resetIdentity(lib, ben, newPerson().keys, ben.pcs[0])
  const transfer = { type: 'transfer' as const, memberId: dan.memberId }
  // Version 6 is the rename. In 7 Ana signs with her own keys, not with a computer, and hands the
  // library to Dan. His computer can then sign 8, which closes it, since a signer is judged by the
  // version before.
  const later = [next, nextVersion(lib, next, byPerson(ana), [reset, transfer])]
  later.push(nextVersion(lib, later[1], byPc(dan.pcs[0]), [{ type: 'close' }]))
  for (const [index, { record }] of [...versions, ...later].entries()) {
    // At index 0 there is nothing before, so the first version is judged with null, as wellFormed
    // expects.
    const previous = [...versions, ...later][index - 1]?.record ?? null
    assert.deepEqual(wellFormed(previous, record, lib), { ok: true })
  }
  // Even the owner's approving computer can't go on after the closing version, whatever it
  // changes.
  const afterwards = nextVersion(lib, later[2], byPc(dan.pcs[0]), [{ type: 'rename', name: 'X' }])
  const verdict = { ok: false, reason: 'the library was deleted' }
  assert.deepEqual(wellFormed(later[2].record, afterwards.record, lib), verdict)
})

/**
 * The keys are a parameter of their own, so a case can have a computer certified by somebody
 * else's. Some cases take just the certificate out of the entry and put it on another computer.
 */
const device = (pc: DeviceKeys, keys: PersonKeys) => {
  const certificate = makeCertificate(keys, devicePublic(pc), lib.libraryId)
  return deviceEntry(devicePublic(pc), VERSION, { certificate, voucher: null })
}
/**
 * By default the person's first computer vouches for a new one under the right member id. Passing
 * another computer or member id makes a voucher that is truly signed but proves the wrong thing.
 */
const vouched = (person: TestPerson, by = person.pcs[0], memberId = person.memberId) => {
  const pc = devicePublic(newPc())
  const voucher = makeVoucher(by, memberId, pc, lib.libraryId)
  return deviceEntry(pc, VERSION, { certificate: null, voucher })
}
/**
 * Nobody in the history knows these keys, so they serve both for a new member and as Ben's new
 * identity.
 */
const stranger = newPerson()
/**
 * A new member that version 6 could take in as it stands. The cases below spoil one field each.
 */
const member: MemberEntry = {
  memberId: stranger.memberId,
  role: 'editor',
  addedIn: VERSION,
  removedIn: null,
  identity: identityEntry(identityPublic(stranger.keys), VERSION),
  formerIdentities: [],
  devices: [device(stranger.pcs[0], stranger.keys)],
}
const identity = (keys: PersonKeys, since = VERSION) => identityEntry(identityPublic(keys), since)
/**
 * Ben came in with version 2 and a reset in 6 ends his old keys with 5, so the former identity
 * runs from 2 through 5.
 */
const benBefore = { ...identityPublic(ben.keys), from: 2, through: VERSION - 1 }
/**
 * A correct reset for Ben. Cases spread it first and add their own path after it, so that a path
 * like "members.1.formerIdentities.0.through" finds the entry that was put there. His computers
 * keep their old certificates, which is allowed.
 */
const benReset = {
  'members.1.identity': identity(stranger.keys),
  'members.1.formerIdentities': [benBefore],
}
const anotherKey = b64(newPc().boxPublicKey)
const benPc = ben.pcs[0].deviceId
/**
 * Used as a patch function: on the members it takes Dan away, on Ben's devices the lost second
 * one.
 */
const drop = (list: unknown[]) => list.slice(0, -1)
/**
 * As a patch value this deletes the field, whereas null would leave it there with null in it.
 */
const gone = undefined

/** Each breaks one rule in a version that is sound otherwise, and truly signed. */
for (const [reason, what, patch, signer = byPc(approving)] of [
  ['primary owner is not an active owner', 'nobody', { primaryOwner: 'nobody' }],
  ['primary owner is not an active owner', 'an editor', { 'members.0.role': 'editor' }],
  [
    'primary owner is not an active owner',
    'somebody removed',
    { primaryOwner: cleo.memberId, approvingDevice: null, 'members.2.role': 'owner' },
  ],
  [
    'the approving computer isn’t an active computer of the primary owner',
    'another owner’s',
    { approvingDevice: dan.pcs[0].deviceId },
  ],
  [
    'the approving computer isn’t an active computer of the primary owner',
    'none',
    { approvingDevice: null },
  ],
  ['does not follow its previous version', 'a number left out', { version: VERSION + 1 }],
  ['does not follow its previous version', 'another one', { prev: ZERO64 }],
  ['not signed by the primary owner', 'an editor’s computer', {}, byPc(ben.pcs[0])],
  ['not signed by the primary owner', 'another owner', {}, byPerson(dan)],
  ['not signed by the primary owner', 'an unknown computer', {}, byPc(newPc())],
  ['not signed by the approving computer', 'the owner’s other one', {}, byPc(second)],
  [
    'signature',
    'of another key',
    {},
    { ...byPc(approving), signPrivateKey: second.signPrivateKey },
  ],
  ['only the approving computer deletes the library', '', { closed: true }, byPerson(ana)],
  [
    'the closing version changes nothing else',
    'a role',
    { closed: true, 'members.1.role': 'reader' },
  ],
  [
    'the closing version changes nothing else',
    'the approving computer',
    { closed: true, approvingDevice: second.deviceId },
  ],
  [
    'the primary owner removed themselves',
    'in favour of Dan',
    {
      primaryOwner: dan.memberId,
      approvingDevice: dan.pcs[0].deviceId,
      'members.0.removedIn': VERSION,
    },
  ],

  ['a member entry disappeared', '', { members: drop }],
  ['addedIn changed', '', { 'members.1.addedIn': 1 }],
  ['bad removedIn', 'in an earlier version', { 'members.1.removedIn': VERSION - 1 }],
  ['bad removedIn', 'a second time', { 'members.2.removedIn': VERSION }],
  ['identity reset to a known identity', '', { 'members.1.identity': identity(dan.keys) }],
  [
    'bad identity reset',
    'without the former one',
    { ...benReset, 'members.1.formerIdentities': [] },
  ],
  [
    'bad identity reset',
    'with another end',
    { ...benReset, 'members.1.formerIdentities.0.through': VERSION },
  ],
  [
    'bad identity reset',
    'from an earlier version on',
    { ...benReset, 'members.1.identity.since': VERSION - 1 },
  ],
  [
    'identity changed without a reset',
    'another key for boxes',
    { 'members.1.identity.encryptionPublicKey': anotherKey },
  ],

  ['a device entry disappeared', '', { 'members.1.devices': drop }],
  [
    'a device entry changed',
    'another key for boxes',
    { 'members.1.devices.0.encryptionPublicKey': anotherKey },
  ],
  ['a device entry changed', 'another approval', { 'members.1.devices.0.approvedIn': 1 }],
  [
    'revocation is final',
    '',
    {
      'members.1.devices.1.revokedIn': null,
      'members.1.devices.1.revokedAsLost': gone,
      'members.1.devices.1.abandonedThrough': null,
    },
  ],
  ['bad revokedIn', '', { 'members.1.devices.0.revokedIn': VERSION - 1 }],
  ['bad revokedAsLost', 'found again', { 'members.1.devices.1.revokedAsLost': gone }],
  ['bad revokedAsLost', 'lost afterwards', { 'members.2.devices.0.revokedAsLost': true }],
  ['abandonedThrough changed', '', { 'members.1.devices.1.abandonedThrough': 8 }],
  ['only a revoked device’s gap is abandoned', '', { 'members.1.devices.0.abandonedThrough': 3 }],
  [
    'a device’s proof changed',
    'without a reset',
    { 'members.1.devices.0.certificate': { ...device(ben.pcs[0], ben.keys).certificate } },
  ],
  [
    'a device’s proof changed',
    'by a reset, to a voucher',
    {
      ...benReset,
      'members.1.devices.0.certificate': null,
      'members.1.devices.0.voucher': vouched(ben).voucher,
    },
  ],
  [
    'device not certified',
    'by a reset, for another computer',
    {
      ...benReset,
      'members.1.devices.0.certificate': device(second, stranger.keys).certificate,
    },
  ],

  [
    'a device moved between members',
    '',
    { 'members.1.devices.2': device(dan.pcs[0], ben.keys), 'members.3.devices': [] },
  ],
  [
    'bad new device',
    'approved earlier',
    { 'members.1.devices.2': { ...vouched(ben), approvedIn: 1 } },
  ],
  [
    'bad new device',
    'revoked at once',
    { 'members.1.devices.2': { ...vouched(ben), revokedIn: VERSION } },
  ],
  [
    'bad new device',
    'with lines that nobody waits for',
    { 'members.1.devices.2': { ...vouched(ben), abandonedThrough: 3 } },
  ],
  [
    'a device attached to a removed member',
    '',
    { 'members.2.devices.1': device(newPc(), cleo.keys) },
  ],
  [
    'device not certified',
    'by keys that a lost computer held',
    { 'members.1.devices.2': device(newPc(), ben.keys) },
  ],
  [
    'device not certified',
    'by a stranger',
    { 'members.3.devices.1': device(newPc(), stranger.keys) },
  ],
  [
    'device not certified',
    'but vouched for by a lost computer',
    { 'members.1.devices.2': vouched(ben, ben.pcs[1]) },
  ],
  [
    'device not certified',
    'but vouched for by another’s computer',
    { 'members.3.devices.1': vouched(dan, ben.pcs[0]) },
  ],
  [
    'device not certified',
    'but vouched for as another member’s',
    { 'members.3.devices.1': vouched(dan, dan.pcs[0], ben.memberId) },
  ],

  ['bad new member', 'added earlier', { 'members.4': { ...member, addedIn: 1 } }],
  ['bad new member', 'removed at once', { 'members.4': { ...member, removedIn: VERSION } }],
  ['bad new member', 'with a past', { 'members.4': { ...member, formerIdentities: [benBefore] } }],
  [
    'a new member with a known identity',
    '',
    { 'members.4': { ...member, identity: identity(cleo.keys) } },
  ],
  [
    'bad new device',
    'of a new member',
    { 'members.4': { ...member, devices: [{ ...member.devices[0], approvedIn: 1 }] } },
  ],
  [
    'device not certified',
    'of a new member',
    { 'members.4': { ...member, devices: [device(newPc(), dan.keys)] } },
  ],

  ['a device’s boundary is missing', '', { [`verified.${benPc}`]: gone }],
  [
    'a device’s boundary is missing',
    'of one that is revoked now',
    { [`verified.${benPc}`]: gone, 'members.1.devices.0.revokedIn': VERSION },
  ],
  ['a boundary went down', '', { [`verified.${dan.pcs[0].deviceId}.seq`]: 4 }],
  ['keyring copies don’t match the members', 'one left out', { [`keyring.copies.${benPc}`]: gone }],
  [
    'keyring copies don’t match the members',
    'one for keys that a lost computer held',
    { [`keyring.copies.${ben.keys.personId}`]: '' },
  ],
  [
    'keyring copies don’t match the members',
    'one for a name that objects know',
    { [`keyring.copies.${benPc}`]: gone, 'keyring.copies.constructor': '' },
  ],
  [
    'the keyring epoch doesn’t follow its changes',
    'while somebody lost access',
    { 'members.1.devices.0.revokedIn': VERSION, [`keyring.copies.${benPc}`]: gone },
  ],
  [
    'the keyring epoch doesn’t follow its changes',
    'while nobody lost access',
    { 'keyring.epoch': 4, 'keyring.chain.2': { epoch: 4, nonce: '', wrappedPrevious: '' } },
  ],
  ['the keyring chain changed', '', { 'keyring.chain.0.nonce': '' }],
] as [reason: string, what: string, patch: Patch, signer?: ReturnType<typeof byPc>][]) {
  test(`refused: ${reason} ${what && `(${what})`}`, () => {
    // The unpatched head is the version before, so the patch and the signer of the new record are
    // all that differs between cases.
    const verdict = wellFormed(head.record, patchRecord(next.record, patch, signer), lib)
    // An accepted record gives true here, which equals no reason, so a rule that no longer refuses
    // makes the test fail with a plain difference.
    assert.equal(verdict.ok || verdict.reason, reason)
    // Three reasons of this table match: the ones about the primary owner and the approving
    // computer, and "signature". For all others the flag has to be absent, even where the rule
    // concerns who may delete the library.
    const isAboutSigner = /signed by|^signature$/.test(reason)
    assert.equal(!verdict.ok && verdict.unauthorisedSigner === true, isAboutSigner)
  })
}

test('keys that a lost computer held sign nothing, until they are replaced for good', () => {
  // Losing Ana's second computer retires her keys, as it may have held them. Her first computer is
  // still active and approving, so it can sign this version.
  const lose = { type: 'revoke-device', deviceId: second.deviceId } as const
  const lost = nextVersion(lib, head, byPc(approving), [lose])
  // The signature itself is genuine. It is refused because signerKey gives no key for a retired
  // identity, and this is reported as a matter of the signer.
  const byThief = nextVersion(lib, lost, byPerson(ana), [{ type: 'rename', name: 'Mine' }])
  assert.deepEqual(wellFormed(lost.record, byThief.record, lib), {
    ok: false,
    reason: 'not signed by the primary owner',
    unauthorisedSigner: true,
  })

  // The same member and computers with other keys, for signing as Ana after the reset.
  const renewed = { ...ana, keys: newPerson().keys }
  const reset = resetIdentity(lib, ana, renewed.keys, approving)
  // Loss and reset go into one version, 6, built on the head and not on the one above. Version 7
  // is then signed by the new keys and needs no other change.
  const replaced = nextVersion(lib, head, byPc(approving), [lose, reset])
  const later = nextVersion(lib, replaced, byPerson(renewed), [])
  assert.deepEqual(wellFormed(replaced.record, later.record, lib), { ok: true })
  // It has no computers, and its numbers fit version 7, so the known identity is the first thing
  // that can be wrong with it.
  const returning = { ...member, addedIn: VERSION + 1, devices: [] }
  for (const [reason, patch] of [
    ['identity reset to a known identity', { 'members.1.identity': identity(ana.keys) }],
    [
      'a new member with a known identity',
      { 'members.4': { ...returning, identity: identity(ana.keys, VERSION + 1) } },
    ],
  ] as [string, Patch][]) {
    // Ana's old keys are now a former identity. Neither Ben, by a reset, nor a newcomer may take
    // them up, although the record is signed as it should be.
    const again = patchRecord(later.record, patch, byPerson(renewed))
    assert.deepEqual(wellFormed(replaced.record, again, lib), { ok: false, reason })
  }
})

/** Of a first version, anybody could make one: the library's creator decides what it says. */
const firstMember = first.record.members[0]
// The fourth value may be undefined to keep Ana's computer as signer while the fifth changes the
// library that the record is judged against. A case may need a second change to get as far as its
// rule: the second computer is also added to Ana's devices, or checkOwner would already refuse it
// as the approving one.
for (const [reason, what, patch, signer = byPc(approving), library = lib] of [
  ['bad first version', 'with another number', { version: 2 }],
  ['bad first version', 'on another one', { prev: 'ab'.repeat(32) }],
  ['bad first version', 'closed', { closed: true }],
  ['first version signed by a device', '', {}, byPerson(ana)],
  ['first version not signed by its primary owner', '', {}, byPc(second)],
  [
    'first primary owner is not the creator',
    '',
    {},
    undefined,
    { ...lib, creator: foundLibrary(dan).lib.creator },
  ],
  ['signature', '', {}, { ...byPc(approving), signPrivateKey: second.signPrivateKey }],
  [
    'the creator’s computer is the first approving computer',
    '',
    { approvingDevice: second.deviceId, 'members.0.devices.1': device(second, ana.keys) },
  ],
  ['bad first version member', '', { 'members.0.identity.since': 2 }],
  ['bad first version device', '', { 'members.0.devices.0.approvedIn': 2 }],
  [
    'device not certified',
    '',
    { 'members.0.devices.0.certificate': device(approving, dan.keys).certificate },
  ],
  [
    'bad keyring',
    'of a later epoch',
    { 'keyring.epoch': 2, 'keyring.chain.0': { epoch: 2, nonce: '', wrappedPrevious: '' } },
  ],
  [
    'a personal library has one member',
    '',
    { 'members.1': { ...firstMember, memberId: 'm', devices: [] } },
    undefined,
    { ...lib, personal: true },
  ],
] as [string, string, Patch, ReturnType<typeof byPc>?, typeof lib?][]) {
  test(`no first version: ${reason} ${what && `(${what})`}`, () => {
    // With null for the version before, the record is compared with the library's creator and not
    // with an earlier list.
    const verdict = wellFormed(null, patchRecord(first.record, patch, signer), library)
    assert.equal(verdict.ok || verdict.reason, reason)
  })
}

test('a personal library can’t be deleted', () => {
  const personal = { ...lib, personal: true }
  // No operations are applied, so apart from the number, the link to version 1 and the signature,
  // closing is all that the second version does.
  const closed = patchRecord(
    nextVersion(lib, first, byPc(approving), []).record,
    { closed: true },
    byPc(approving),
  )
  // The very same record is accepted for a shared library. So the refusal after it can come from
  // nothing but the personal flag.
  assert.deepEqual(wellFormed(first.record, closed, lib), { ok: true })
  const reason = 'the personal library can’t be deleted'
  assert.deepEqual(wellFormed(first.record, closed, personal), { ok: false, reason })
})
