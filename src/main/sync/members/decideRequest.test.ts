/*
 * Puts signed requests through `decideRequest` against a member list with some history and
 * compares the whole decision, reason included. `makeTeam` founds a library, carries its list
 * through three more versions and hands back helpers bound to the last one, so each test that
 * calls it starts from fresh keys. `forge` signs altered requests anew, which lets them get past
 * the signature check to the later ones. The last test also sends requests as JSON bytes through
 * `parseRequest`, which has to give null for what it doesn't accept. Sodium has to be ready before
 * the first keys are made.
 */
import assert from 'node:assert/strict'
import { before, test } from 'node:test'
import { b64, initSodium, signValue } from '../format/crypto.ts'
import { type DeviceKeys, devicePublic, identityPublic, type PersonKeys } from '../format/ids.ts'
import { newPersonKeys } from '../format/keys.ts'
import { type DeviceVoucher, makeCertificate, makeVoucher } from '../format/proofs.ts'
import {
  type FolderRequest,
  type JoinRequest,
  makeLeaveRequest,
  makeRequest,
  parseRequest,
} from '../format/requests.ts'
import { decideRequest } from './decideRequest.ts'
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
  type TestPerson,
} from './testTeam.ts'

before(initSodium)

/** Ana owns the library. Dan has a second computer, and new keys since; Eva was removed. */
function makeTeam() {
  // Finn needs a second computer so that one can be revoked while he remains a member. Eva is
  // removed as a whole, so one is enough for her.
  const [ana, dan, eva, finn] = [newPerson(2), newPerson(2), newPerson(), newPerson(2)]
  const { lib, first } = foundLibrary(ana)
  const [dansOldKeys, dansNewKeys] = [dan.keys, newPersonKeys()]
  // Each inner array becomes one version of the list. Dan's second computer is attached before his
  // keys are replaced, so the list knows him by the new keys and still remembers the old ones.
  const steps: MemberListOp[][] = [
    [
      attachPc(lib, ana, ana.pcs[1], ana.pcs[0]),
      addMember(lib, dan, 'editor'),
      attachPc(lib, dan, dan.pcs[1], dan.pcs[0]),
      addMember(lib, eva, 'editor'),
      addMember(lib, finn, 'editor'),
      attachPc(lib, finn, finn.pcs[1]),
    ],
    [resetIdentity(lib, dan, dansNewKeys, dan.pcs[0])],
    [
      { type: 'remove-member', memberId: eva.memberId },
      { type: 'revoke-device', deviceId: finn.pcs[1].deviceId },
    ],
  ]
  let version = first
  // Every version builds on the one before, so the steps can't be reordered: Dan has to be a
  // member before his identity can be reset, and Finn's computer has to be listed before it can be
  // revoked.
  for (const ops of steps) version = nextVersion(lib, version, byPc(ana.pcs[0]), ops)
  const head = version.record
  const syncId = lib.libraryId

  type Asking = { identity?: PersonKeys | null; kind?: 'identity-reset'; claims?: TestPerson }
  // Without an identity there is no certificate either, and the request can only be settled by the
  // list itself or by a voucher. With one, the certificate is made for this very device and
  // library.
  function ask(device: DeviceKeys, { identity = null, kind, claims }: Asking = {}): JoinRequest {
    return makeRequest({
      device,
      kind: kind ?? 'join',
      syncId,
      identity: identity && identityPublic(identity),
      certificate: identity && makeCertificate(identity, devicePublic(device), syncId),
      claimsMember: claims?.memberId ?? null,
    })
  }
  // The member named and the computer that signs are given apart, so that a test can let one
  // person's computer vouch in another's name.
  const vouch = (person: TestPerson, writer: DeviceKeys, device: DeviceKeys) =>
    makeVoucher(writer, person.memberId, devicePublic(device), syncId)
  const decide = (request: FolderRequest, vouchers: DeviceVoucher[] = []) =>
    decideRequest(head, syncId, request, vouchers)
  return { ana, dan, eva, finn, dansOldKeys, dansNewKeys, syncId, ask, vouch, decide }
}

/** As a modified application could write it, with a true signature. */
function forge<Request extends FolderRequest>(
  { signature: _signature, ...request }: Request,
  device: DeviceKeys,
  changes: object,
): FolderRequest {
  // The old signature is taken out first and a new one made over the changed fields. Signed with
  // the asking computer's own key, the request passes `isSignedBy`; with another's, it doesn't.
  // The cast is needed since the changes may break the type.
  return signValue({ ...request, ...changes }, device.signPrivateKey) as unknown as FolderRequest
}

test('who asks to join is known by their keys, by a voucher, or not at all', () => {
  const { ana, dan, eva, finn, dansOldKeys, ask, vouch, decide } = makeTeam()
  const pc = newPc()
  const attach = (person: TestPerson, voucher: DeviceVoucher | null = null) => ({
    outcome: 'attach',
    memberId: person.memberId,
    voucher,
  })
  const invalid = (reason: string) => ({ outcome: 'invalid', reason })

  assert.deepEqual(decide(ask(pc, { identity: newPersonKeys() })), { outcome: 'new-member' })
  assert.deepEqual(decide(ask(pc, { identity: ana.keys })), attach(ana))
  // Three ways of being known and still refused: Eva is found but no longer active, Finn is active
  // but his keys are retired, and Dan's old keys belong to no current identity, only to a former
  // one.
  for (const [identity, reason] of [
    [eva.keys, 'removed member'],
    [finn.keys, 'retired identity'],
    [dansOldKeys, 'former identity'],
  ] as const) {
    assert.deepEqual(decide(ask(pc, { identity })), invalid(reason))
  }
  const { memberId } = dan
  // A listed computer is answered from the list before certificates or vouchers are looked at. So
  // Dan's needs no proof here, and Finn's below is a revoked device although his keys alone would
  // give "retired identity".
  assert.deepEqual(decide(ask(dan.pcs[1])), { outcome: 'already-approved', memberId })
  assert.deepEqual(decide(ask(eva.pcs[0])), invalid('revoked device'))
  assert.deepEqual(decide(ask(finn.pcs[1], { identity: finn.keys })), invalid('revoked device'))

  const waiting = { outcome: 'waiting-for-voucher' }
  const byDan = vouch(dan, dan.pcs[1], pc)
  assert.deepEqual(decide(ask(pc)), waiting)
  // Two vouchers for the same member don't conflict; the first valid one goes into the answer.
  assert.deepEqual(decide(ask(pc), [byDan, vouch(dan, dan.pcs[0], pc)]), attach(dan, byDan))
  assert.deepEqual(
    decide(ask(pc), [byDan, vouch(ana, ana.pcs[0], pc)]),
    invalid('vouched by two members'),
  )
  // A voucher that doesn't hold is filtered out, not held against the asker. None is left in these
  // cases, so the computer goes on waiting and a good voucher can still arrive.
  for (const [why, voucher] of [
    ['by a computer that was removed', vouch(finn, finn.pcs[1], pc)],
    ['by somebody who was removed', vouch(eva, eva.pcs[0], pc)],
    ['for another computer', vouch(dan, dan.pcs[0], newPc())],
    ['in another member’s name', vouch(ana, dan.pcs[0], pc)],
    ['by nobody in the library', vouch(dan, newPc(), pc)],
    ['under another’s signature', { ...byDan, signature: vouch(dan, newPc(), pc).signature }],
  ] as const) {
    assert.deepEqual(decide(ask(pc), [voucher]), waiting, why)
  }
})

test('new keys are taken for a member’s only from somebody who could be them', () => {
  const { ana, dan, eva, finn, dansOldKeys, dansNewKeys, syncId, ask, decide } = makeTeam()
  const reset = (device: DeviceKeys, identity: PersonKeys | null, claims?: TestPerson) =>
    decide(ask(device, { identity, kind: 'identity-reset', ...(claims && { claims }) }))
  const [pc, keys] = [newPc(), newPersonKeys()]
  const isReset = (memberId: string | null, fromApprovedDevice: boolean) => ({
    outcome: 'reset',
    memberId,
    fromApprovedDevice,
  })
  assert.deepEqual(reset(pc, keys), isReset(null, false))
  assert.deepEqual(reset(pc, keys, dan), isReset(dan.memberId, false))
  // The computer is on Dan's list entry, active and certified, which is what turns
  // `fromApprovedDevice` to true. The unlisted one above makes the same claim and gets false.
  assert.deepEqual(reset(dan.pcs[1], keys, dan), isReset(dan.memberId, true))
  const { memberId } = dan
  // These keys are Dan's current ones already. That is noticed before `decideReset`, which would
  // call them a known identity and refuse.
  assert.deepEqual(reset(dan.pcs[0], dansNewKeys, dan), { outcome: 'already-approved', memberId })
  // Asked for before the newer ones, or replaced by them: there is nothing left to answer.
  const asked = ask(dan.pcs[1], { identity: keys, kind: 'identity-reset', claims: dan })
  // A certificate from 1970 is older than the keys Dan has now, so `isOvertaken` applies. The
  // other case below gets the same answer because its keys are among his former identities.
  const madeBefore = makeCertificate(keys, devicePublic(dan.pcs[1]), syncId, new Date(0))
  for (const done of [
    decide(forge(asked, dan.pcs[1], { certificate: madeBefore })),
    reset(dan.pcs[1], dansOldKeys, dan),
  ]) {
    assert.deepEqual(done, { outcome: 'already-approved', memberId })
  }
  // A listed computer that claims nobody is refused as well: only an unlisted one may leave open
  // whose it is. Finn's revoked computer fails although it names its own member, since it has to
  // be active too.
  const reasons: [string, ReturnType<typeof reset>][] = [
    ['reset without certificate', reset(pc, null)],
    ['reset to a known identity', reset(pc, dansOldKeys)],
    ['reset to a known identity', reset(pc, ana.keys)],
    ['no such active member', reset(dan.pcs[1], keys)],
    ['no such active member', reset(pc, keys, eva)],
    ['device of another member', reset(dan.pcs[1], keys, ana)],
    // Lost, it would get everything back that it had.
    ['device of another member', reset(finn.pcs[1], keys, finn)],
  ]
  for (const [reason, decision] of reasons) {
    assert.deepEqual(decision, { outcome: 'invalid', reason })
  }
})

test('a computer leaves with its own keys, and never the one that approves', () => {
  const { ana, dan, finn, syncId, decide } = makeTeam()
  const leave = (device: DeviceKeys, throughSeq: number) =>
    decide(makeLeaveRequest(device, syncId, throughSeq))
  const { memberId } = dan
  assert.deepEqual(leave(dan.pcs[1], 7), { outcome: 'leave', memberId, throughSeq: 7 })
  // Finn's computer is off the list already, so it is told so before `throughSeq` is looked at,
  // and the answer carries no number.
  assert.deepEqual(leave(finn.pcs[1], 7), { outcome: 'left', memberId: finn.memberId })
  const request = makeLeaveRequest(dan.pcs[1], syncId, 7)
  const otherKey = { deviceEncryptionPublicKey: b64(newPc().boxPublicKey) }
  const withKeys = { identity: identityPublic(dan.keys) }
  // 2 ** 53 is one more than the largest safe integer. The swapped encryption key gets as far as
  // the comparison with the record because the device id is bound to the signing key alone.
  for (const [reason, decision] of [
    ['not in the member list', leave(newPc(), 0)],
    ['the approving computer', leave(ana.pcs[0], 0)],
    ['bad throughSeq', leave(dan.pcs[1], 1.5)],
    ['bad throughSeq', leave(dan.pcs[1], -1)],
    ['bad throughSeq', leave(dan.pcs[1], 2 ** 53)],
    ['device key differs from the record', decide(forge(request, dan.pcs[1], otherKey))],
    ['leave with an identity', decide(forge(request, dan.pcs[1], withKeys))],
  ] as const) {
    assert.deepEqual(decision, { outcome: 'invalid', reason })
  }
})

test('whatever else a request holds, nobody is taken in by it', () => {
  const { ana, syncId, ask, decide } = makeTeam()
  const [pc, keys] = [newPc(), newPersonKeys()]
  const request = ask(pc, { identity: keys })
  const bytes = (value: object) => Buffer.from(JSON.stringify(value))
  assert.deepEqual(parseRequest(bytes(request), syncId), request)
  // Most of these carry a true signature over the changed fields, so it is the content that has to
  // be turned down.
  for (const [why, file] of [
    ['another library', { ...request, libraryId: 'x' }],
    ['another name', forge(request, pc, { deviceId: newPc().deviceId })],
    ['another kind', forge(request, pc, { kind: 'visit' })],
    ['another signature', forge(request, newPc(), {})],
    [
      'no key to seal to',
      forge(request, pc, { deviceEncryptionPublicKey: b64(new Uint8Array(32)) }),
    ],
    ['no request', [request]],
  ] as const) {
    assert.equal(parseRequest(bytes(file), syncId), null, why)
  }

  const noSealing = { ...identityPublic(keys), encryptionPublicKey: '' }
  const { signature: _signature, ...certificate } = request.certificate!
  // Signed by the person's own key, but the 5000 added characters alone exceed the 4096 that
  // `decideRequest` allows a certificate.
  const blownUp = signValue({ ...certificate, more: 'x'.repeat(5000) }, keys.signPrivateKey)
  // Changed without signing again, unlike the forged ones below, so the old signature no longer
  // fits.
  const altered = { ...request, createdAt: 'later' }
  assert.deepEqual(decide(altered), { outcome: 'invalid', reason: 'request signature' })
  // An undefined certificate is not null, so it doesn't count as a join that waits for a voucher
  // but fails as a certificate. Ana's identity is sound in itself; it fails because the
  // certificate names another person.
  for (const [reason, changes] of [
    ['another library', { libraryId: 'x' }],
    ['deviceId does not bind to key', { deviceId: newPc().deviceId }],
    ['certificate without identity', { identity: null }],
    ['certificate without identity', { identity: 'x' }],
    ['personId does not bind', { identity: identityPublic(ana.keys) }],
    ['personId does not bind', { identity: noSealing }],
    ['certificate does not check out', { certificate: undefined }],
    ['certificate does not check out', { certificate: blownUp }],
    ['certificate does not check out', { certificate: { ...request.certificate, deviceId: 'x' } }],
  ] as const) {
    const decision = decide(forge(request, pc, changes))
    assert.deepEqual(decision, { outcome: 'invalid', reason })
  }
})
