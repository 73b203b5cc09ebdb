/*
 * Checks how member operations turn one member list into the next: what is refused and in which
 * words, what counts as no change, where the approving role ends up, and that the input stays as
 * it was. Every test starts from the same `head`, built once at the top by way of `first` and
 * `all`. `apply` runs operations on it and keeps nothing, so the tests can run in any order.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { initSodium } from '../format/crypto.ts'
import { applyOps, OpError } from './applyOps.ts'
import type { MemberListOp } from './operations.ts'
import {
  addMember,
  attachPc,
  byPc,
  foundLibrary,
  newPc,
  newPerson,
  nextVersion,
  resetIdentity,
} from './testTeam.ts'

// Keys and signatures are made while this module loads, so sodium must be ready before the next
// lines and not only once the tests start.
await initSodium()

/** Ana approves on the first of her two computers, Ben edits, Cleo was removed, Dan owns too. */
const [ana, ben, cleo, dan] = [newPerson(2), newPerson(), newPerson(), newPerson()]
const { lib, first } = foundLibrary(ana)
const [approving, second] = ana.pcs.map((pc) => pc.deviceId)
const removal = (memberId: string): MemberListOp => ({ type: 'remove-member', memberId })
const revoke = (deviceId: string): MemberListOp => ({ type: 'revoke-device', deviceId })
const role = (memberId: string, role: 'owner' | 'editor'): MemberListOp => ({
  type: 'set-role',
  memberId,
  role,
})
const people = [
  attachPc(lib, ana, ana.pcs[1]),
  addMember(lib, ben, 'editor'),
  addMember(lib, cleo, 'reader'),
  addMember(lib, dan, 'owner'),
]
/**
 * Cleo has to come in with one version and go with the next. She then stays on the list as a
 * removed member, which the rows about removed people depend on.
 */
const all = nextVersion(lib, first, byPc(ana.pcs[0]), people)
const head = nextVersion(lib, all, byPc(ana.pcs[0]), [removal(cleo.memberId)])
const apply = (ops: MemberListOp[], personal = false) =>
  applyOps(head.record, head.private, ops, personal)

const [isntIn, wasRemoved] = [
  'That person isn’t in this library.',
  'That person was removed from this library.',
]
const reinvite = { type: 'reinvite', memberId: cleo.memberId } as const
// Each row gives the expected message, the operations and whether the library is personal. Where a
// row has two operations, the first often sets the scene: Dan's only computer is revoked, so the
// transfer to him finds none that could approve.
for (const [message, ops, personal] of [
  [isntIn, [role('nobody', 'editor')]],
  [isntIn, [{ type: 'display-name', memberId: 'nobody', name: '' }]],
  [wasRemoved, [attachPc(lib, cleo, newPc())]],
  [wasRemoved, [resetIdentity(lib, cleo, newPerson().keys, cleo.pcs[0])]],
  ['That computer isn’t in this library.', [revoke('nothing')]],
  ['Make someone else the primary owner before removing yourself.', [removal(ana.memberId)]],
  ['Make someone else the primary owner first.', [role(ana.memberId, 'editor')]],
  [
    'Only another owner can become the primary owner.',
    [{ type: 'transfer', memberId: ben.memberId }],
  ],
  [
    'They need an approved computer in this library first.',
    [revoke(dan.pcs[0].deviceId), { type: 'transfer', memberId: dan.memberId }],
  ],
  [
    'Only another of the primary owner’s computers can be the approving computer.',
    [{ type: 'hand-approving', deviceId: dan.pcs[0].deviceId }],
  ],
  ['Make another of your computers the approving computer first.', [revoke(approving)]],
  [
    'That computer belongs to someone else.',
    [resetIdentity(lib, ben, newPerson().keys, dan.pcs[0])],
  ],
  [
    'That computer is already in this library.',
    [{ ...reinvite, device: cleo.pcs[0], certificate: null } as unknown as MemberListOp],
  ],
  ['Deleting a library is a change of its own.', [{ type: 'close' }, role(ben.memberId, 'owner')]],
  ['Your personal library can’t be deleted.', [{ type: 'close' }], true],
  ['Your personal library can’t be shared.', [addMember(lib, newPerson(), 'editor')], true],
] as [string, MemberListOp[], boolean?][]) {
  test(`refused: ${message} (${ops.map(({ type }) => type).join(', ')})`, () => {
    // Given an error object, assert.throws compares its message as well, so a row fails when
    // another refusal comes first.
    assert.throws(() => apply(ops, personal), new OpError(message))
  })
}

test('what is so already changes nothing, nor does a change of a newer version', () => {
  // Even adding Cleo again changes nothing, though she was removed: her id is still on the list,
  // and only a reinvite brings her back.
  const { applied, approvingDevice } = apply([
    ...people,
    removal(cleo.memberId),
    role(ben.memberId, 'editor'),
    { type: 'transfer', memberId: ana.memberId },
    { type: 'hand-approving', deviceId: approving },
    { type: 'settings', settings: { aiAppAccess: 'read-only' } },
    { type: 'rename', name: 'Team' },
    { type: 'display-name', memberId: ben.memberId, name: 'Ben' },
    { type: 'something-new' } as unknown as MemberListOp,
  ])
  assert.deepEqual(applied, [])
  assert.equal(approvingDevice, approving)
})

test('the approving role follows what happens to its computer', () => {
  const hand: MemberListOp = { type: 'hand-approving', deviceId: second }
  // Losing the approving computer is fine once the role has gone to the second one. With both of
  // Ana's computers revoked there is nobody left to hand it to, so null is accepted.
  assert.equal(apply([hand, revoke(approving)]).approvingDevice, second)
  assert.equal(apply([revoke(second), revoke(approving)]).approvingDevice, null)
  const { primaryOwner, approvingDevice } = apply([{ type: 'transfer', memberId: dan.memberId }])
  assert.deepEqual([primaryOwner, approvingDevice], [dan.memberId, dan.pcs[0].deviceId])
})

test('nothing of the version before is touched', () => {
  // The three operations below write to nested places: removal and revocation marks, former
  // identities and display names. A shallow copy in applyOps would show up here.
  const [record, privatePart] = [structuredClone(head.record), structuredClone(head.private)]
  apply([
    removal(dan.memberId),
    resetIdentity(lib, ben, newPerson().keys, ben.pcs[0]),
    { type: 'display-name', memberId: ben.memberId, name: 'Benjamin' },
  ])
  assert.deepEqual([head.record, head.private], [record, privatePart])
})
