/*
 * Checks what goes into a newly signed version: when the library key changes and who can open it,
 * how far boundaries move, and which names and private parts can be read back. Most tests build on
 * `both`, the second version, in which Ben and Ana's second computer have come in. Each makes its
 * own successors with nextVersion and reads them through openEpochKeys or decryptPrivate, as a
 * member's computer would.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { b64, initSodium, sealTo } from '../format/crypto.ts'
import { ZERO64 } from '../format/layout.ts'
import { openEpochKeys } from './epochKeys.ts'
import type { MemberListOp } from './operations.ts'
import { decryptPrivate, displayName } from './privatePart.ts'
import {
  addMember,
  attachPc,
  byPc,
  byPerson,
  foundLibrary,
  newPerson,
  nextVersion,
  patchRecord,
  resetIdentity,
} from './testTeam.ts'

await initSodium()

const [ana, ben] = [newPerson(2), newPerson()]
const { lib, first } = foundLibrary(ana)
const [approving, second] = ana.pcs
const [benPc] = ben.pcs
const both = nextVersion(lib, first, byPc(approving), [
  addMember(lib, ben, 'editor'),
  attachPc(lib, ana, second),
])

test('a new key begins exactly when somebody loses access, and opens all earlier ones', () => {
  const lost: MemberListOp = { type: 'revoke-device', deviceId: benPc.deviceId }
  // The number is the expected epoch. `both` is still at 1, as newcomers take nobody's copy away.
  // In the last row Ben stays, but the copy for his old person id goes, and that is enough for a
  // new key.
  for (const [what, ops, epoch] of [
    ['a name', [{ type: 'rename', name: 'X' }], 1],
    ['a role', [{ type: 'set-role', memberId: ben.memberId, role: 'reader' }], 1],
    ['a lost computer', [lost], 2],
    ['a removed person', [{ type: 'remove-member', memberId: ben.memberId }], 2],
    ['new keys of a person', [resetIdentity(lib, ben, newPerson().keys, benPc)], 2],
  ] as [string, MemberListOp[], number][]) {
    const next = nextVersion(lib, both, byPc(approving), ops)
    assert.equal(next.record.keyring.epoch, epoch, what)
    // Opened with the computer that didn't sign, so the keys must come from the keyring itself and
    // match those the signer holds.
    const opened = openEpochKeys(next.record, second.deviceId, second)
    assert.deepEqual(texts(opened), texts(next.epochKeys), what)
    assert.equal(texts(next.epochKeys)[1], texts(first.epochKeys)[1], what)
  }
  const without = nextVersion(lib, both, byPc(approving), [lost]).record
  // A lost computer has the person's keys on it, so neither it nor Ben's own key may still open
  // the keyring.
  assert.equal(openEpochKeys(without, benPc.deviceId, benPc), null)
  assert.equal(openEpochKeys(without, ben.keys.personId, ben.keys), null)
  // The keys of the person open it on whatever computer they come to.
  assert.ok(openEpochKeys(without, ana.keys.personId, ana.keys))
})

test('a damaged keyring opens nothing at all', () => {
  // Removing Ben begins epoch 2, which gives the chain one link that can be damaged.
  const { record } = nextVersion(lib, both, byPc(approving), [
    { type: 'remove-member', memberId: ben.memberId },
  ])
  const copy = `keyring.copies.${second.deviceId}`
  // First the computer's own copy is missing, unreadable or a sealed key of only 16 bytes; then
  // the link to the earlier key is broken. Even there the result is null, though the newest key
  // could still be opened.
  for (const patch of [
    { [copy]: undefined },
    { [copy]: 'AAAA' },
    { [copy]: sealTo(new Uint8Array(16), second.boxPublicKey), 'keyring.epoch': 1 },
    { 'keyring.chain.0.nonce': '-' },
    { 'keyring.chain.0.wrappedPrevious': 'AAAA' },
  ]) {
    const damaged = patchRecord(record, patch, byPc(approving))
    assert.equal(openEpochKeys(damaged, second.deviceId, second), null)
  }
})

test('who lacks the newest key can’t sign, and nobody signs version 1,000,000', () => {
  // The key is filed under epoch 2 while the keyring is at 1, so the signer finds none for the
  // current epoch.
  const epochKeys = new Map([[2, first.epochKeys.get(1)!]])
  const sign = () => nextVersion(lib, { ...both, epochKeys }, byPerson(ana), [])
  assert.throws(sign, new Error('The signer does not hold the current library key.'))

  // Its file would have a name that no reader knows.
  const last = { ...both, record: { ...both.record, version: 999_999 } }
  assert.throws(() => nextVersion(lib, last, byPerson(ana), []), /takes no more versions/)
})

test('boundaries only go up, and end with their computer', () => {
  const line = (seq: number, digit: string) => ({ seq, hash: digit.repeat(64) })
  // Makes a version whose signer has read Ben's lines up to `seq`. The digit fills the hash and so
  // shows which reading was kept.
  const read = (previous: typeof both, seq: number, digit: string, ops: MemberListOp[] = []) => {
    const seen = new Map([[benPc.deviceId, line(seq, digit)]])
    return nextVersion(lib, previous, byPc(approving), ops, seen)
  }
  const boundary = ({ record }: typeof both) => record.verified[benPc.deviceId]
  const seven = read(both, 7, 'a')
  const lost = read(seven, 8, 'c', [{ type: 'revoke-device', deviceId: benPc.deviceId }])
  assert.deepEqual(boundary(both), { seq: 0, hash: ZERO64 })
  // The same number with another hash doesn't replace what was pinned, nor does a lower number;
  // only reading further does.
  assert.deepEqual(boundary(read(seven, 7, 'b')), line(7, 'a'))
  assert.deepEqual(boundary(read(seven, 6, 'b')), line(7, 'a'))
  // Ben's computer was still active in the version before, so the version that revokes it records
  // its last boundary. The one after has no entry for it, whatever was read since.
  assert.deepEqual(boundary(lost), line(8, 'c'))
  assert.equal(boundary(read(lost, 9, 'd')), undefined)
})

test('names are kept for whatever ids and texts people come with', () => {
  // An id that plain assignment would lose, together with a name that ends in half a surrogate
  // pair.
  const odd = { ...newPerson(), memberId: '__proto__' }
  const { record, epochKeys } = nextVersion(lib, both, byPc(approving), [
    { ...addMember(lib, odd, 'reader'), displayName: 'half \ud83d' } as MemberListOp,
  ])
  const privatePart = decryptPrivate(record, epochKeys.get(1)!)
  assert.equal(displayName(privatePart, '__proto__'), 'half \ufffd')
  // Nobody has this id, so the fallback must come and not what objects inherit under that name.
  assert.equal(displayName(privatePart, 'constructor'), 'Someone')
})

test('a private part that isn’t one doesn’t open', () => {
  const { private: privatePart } = both
  const odds = [{ libraryName: 7 }, { displayNames: { a: 7 } }, { settings: null }]
  // Null and an empty object are wrong as a whole; the other three are valid but for one field.
  for (const odd of [null, {}, ...odds.map((part) => ({ ...privatePart, ...part }))]) {
    const previous = { ...both, private: odd as typeof privatePart }
    const { record, epochKeys } = nextVersion(lib, previous, byPc(approving), [])
    // The key is the right one, so it is the shape of the decrypted content that makes the result
    // null.
    assert.equal(decryptPrivate(record, epochKeys.get(1)!), null)
  }
})

/**
 * Turns keys into text by epoch for comparing, so `[1]` means epoch 1 and not a position. Null
 * becomes an empty object, which equals no real set of keys.
 */
function texts(keys: ReadonlyMap<number, Uint8Array> | null): Record<number, string> {
  return Object.fromEntries(Array.from(keys ?? [], ([epoch, key]) => [epoch, b64(key)]))
}
