/*
 * Checks which certificates and vouchers prove that a computer belongs to its member. The keys,
 * computers and proofs are made once while the module loads, and every test builds its device
 * entries from them. A table gives one test per way of being proven, from a plain certificate to
 * chains of vouchers that end nowhere. The last test alters proofs that are otherwise good, to
 * show that their content counts as well as their signature.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { b64, initSodium, type Signed, signValue } from '../format/crypto.ts'
import { type DeviceKeys, devicePublic, identityPublic } from '../format/ids.ts'
import { newPersonKeys } from '../format/keys.ts'
import { makeCertificate, makeVoucher } from '../format/proofs.ts'
import type { DeviceEntry, MemberEntry } from '../format/records.ts'
import { deviceEntry } from './applyOps.ts'
import { deviceIsCertified } from './certified.ts'
import { identityEntry } from './record.ts'
import { newPc } from './testTeam.ts'

await initSodium()

const LIBRARY = 'library'
const MEMBER = 'member'
/** The person has had new keys since version 3. */
const [keys, oldKeys] = [newPersonKeys(), newPersonKeys()]
/**
 * `pc` is the computer in question, `other` vouches for it, and `third` stands one step further up
 * the chain.
 */
const [pc, other, third] = [newPc(), newPc(), newPc()]
const certificate = makeCertificate(keys, devicePublic(pc), LIBRARY)
const voucher = makeVoucher(other, MEMBER, devicePublic(pc), LIBRARY)

type Proof = Partial<Pick<DeviceEntry, 'certificate' | 'voucher'>>
/**
 * Version 3 is the first one of the present identity, so an entry belongs to the time of the old
 * keys only if a case passes a lower `approvedIn`.
 */
const entry = (device: DeviceKeys, proof: Proof, approvedIn = 3) =>
  deviceEntry(devicePublic(device), approvedIn, { certificate: null, voucher: null, ...proof })
const certified = (device: DeviceKeys) =>
  entry(device, { certificate: makeCertificate(keys, devicePublic(device), LIBRARY) })
const vouched = (device: DeviceKeys, by: DeviceKeys) =>
  entry(device, { voucher: makeVoucher(by, MEMBER, devicePublic(device), LIBRARY) })

/**
 * The judged device goes into the member's own list together with the others, because a voucher's
 * signer is looked up there by its id. No `proven` set is handed over, so each call starts from
 * nothing.
 */
function isCertified(device: DeviceEntry, ...others: DeviceEntry[]): boolean {
  const member: MemberEntry = {
    memberId: MEMBER,
    role: 'editor',
    addedIn: 1,
    removedIn: null,
    identity: identityEntry(identityPublic(keys), 3),
    formerIdentities: [{ ...identityPublic(oldKeys), from: 1, through: 2 }],
    devices: [device, ...others],
  }
  return deviceIsCertified(LIBRARY, member, device)
}

/**
 * The former identity ends with version 2. Approved in 2, the computer passes, since 2 > 2 is
 * false; approved in 3, the same certificate is refused.
 */
const byOldKeys = { certificate: makeCertificate(oldKeys, devicePublic(pc), LIBRARY) }
const byStranger = { certificate: makeCertificate(newPersonKeys(), devicePublic(pc), LIBRARY) }
// Each row holds the words for the test's name, the expected answer, the judged entry and the
// member's other entries. "By way of two" walks from `pc` to `other` to `third`, whose certificate
// ends the chain; "by each other" comes back to `pc`, which was visited already.
for (const [what, expected, device, ...others] of [
  ['by its person', true, entry(pc, { certificate })],
  ['by keys that its person had then', true, entry(pc, byOldKeys, 2)],
  ['by keys that its person had before', false, entry(pc, byOldKeys)],
  ['by a stranger', false, entry(pc, byStranger)],
  ['by nobody', false, entry(pc, {})],
  ['twice', false, entry(pc, { certificate, voucher }), certified(other)],
  ['by another computer', true, entry(pc, { voucher }), certified(other)],
  ['by way of two', true, entry(pc, { voucher }), vouched(other, third), certified(third)],
  ['by one that nobody knows', false, entry(pc, { voucher })],
  ['by one that nothing proves', false, entry(pc, { voucher }), entry(other, {})],
  ['by each other', false, entry(pc, { voucher }), vouched(other, pc)],
  ['by itself', false, vouched(pc, pc)],
] as [string, boolean, DeviceEntry, ...DeviceEntry[]][]) {
  test(`a computer proven ${what} ${expected ? 'belongs' : 'doesn’t belong'} to its member`, () => {
    assert.equal(isCertified(device, ...others), expected)
  })
}

test('a proof holds for what it says alone, and under its own signature', () => {
  /** With one thing changed, and signed again. */
  const saying = <Value extends object>(
    { signature: _signature, ...proof }: Signed<Value>,
    name: string,
    signer: { signPrivateKey: Uint8Array },
  ) => signValue({ ...proof, [name]: b64(new Uint8Array(32)) }, signer.signPrivateKey) as never
  // Fields that both kinds of proof have. The loops below add those that only one kind has.
  const about = ['format', 'kind', 'libraryId', 'deviceId']
  const keysOf = ['deviceSigningPublicKey', 'deviceEncryptionPublicKey']
  for (const name of [...about, ...keysOf, 'personId']) {
    const proof = { certificate: saying(certificate, name, keys) }
    assert.equal(isCertified(entry(pc, proof)), false, `certificate: ${name}`)
  }
  for (const name of [...about, ...keysOf, 'memberId', 'voucherDeviceId']) {
    const proof = { voucher: saying(voucher, name, other) }
    // `other` is certified here, so the voucher would pass if it weren't for the changed field.
    assert.equal(isCertified(entry(pc, proof), certified(other)), false, `voucher: ${name}`)
  }

  // Here the old signature stays while the content changes, so even a date that no rule compares
  // can't be altered afterwards.
  const later = { createdAt: '2031-01-09T10:11:12.345Z' }
  assert.equal(isCertified(entry(pc, { certificate: { ...certificate, ...later } })), false)
  const forged = entry(pc, { voucher: { ...voucher, ...later } })
  assert.equal(isCertified(forged, certified(other)), false)
})
