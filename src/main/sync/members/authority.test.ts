/*
 * Checks which version of the member list governs a line from Ben's computer, and where a record
 * stands towards the chain a computer follows. One chain of five versions is built at the top,
 * each noting how far Ben's lines were read. The tests pass its first few versions to play a
 * computer that has got only that far. The last test adds side branches to it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { initSodium } from '../format/crypto.ts'
import { type MemberListRecord, versionHash } from '../format/records.ts'
import { type AuthorizedOp, authorize, boundaryFor, standingOf } from './authority.ts'
import type { MemberListOp } from './operations.ts'
import { addMember, byPc, byPerson, foundLibrary, newPerson, nextVersion } from './testTeam.ts'

await initSodium()

/**
 * Ben's role and how far his lines were read change with each version: he comes in as an editor,
 * then reads only, then owns, then is gone.
 */
const [ana, ben] = [newPerson(), newPerson()]
const { lib, first } = foundLibrary(ana)
const benPc = ben.pcs[0].deviceId
const role = (role: 'reader' | 'owner'): MemberListOp => ({
  type: 'set-role',
  memberId: ben.memberId,
  role,
})
const versions = [first]
// The number is the last of Ben's lines that Ana had read when she signed. Versions 2 to 5 thus
// pin his lines up to 0, 5, 9 and 12.
for (const [seq, op] of [
  [0, addMember(lib, ben, 'editor')],
  [5, role('reader')],
  [9, role('owner')],
  [12, { type: 'remove-member', memberId: ben.memberId }],
] as const) {
  // The hash only needs the usual length of 64 digits; the tests go by the numbers.
  const seen = new Map([[benPc, { seq, hash: String(seq).padStart(64, '0') }]])
  versions.push(nextVersion(lib, versions.at(-1)!, byPc(ana.pcs[0]), [op], seen))
}
const chain = versions.map(({ record }) => record)

for (const [versionCount, seq, op, expected] of [
  [2, 1, 'upsert', 'ok'], // live, as an editor
  [2, 1, 'restore', 'not allowed'],
  [3, 5, 'upsert', 'ok'], // pinned by version 3: judged as before it
  [3, 6, 'upsert', 'not allowed'], // live, as a reader
  [3, 6, 'rate', 'ok'],
  [4, 6, 'upsert', 'not allowed'], // an owner now, but these were pinned as a reader's
  [4, 10, 'restore', 'ok'],
  [5, 12, 'restore', 'ok'], // the last that was read before he was removed
  [5, 13, 'ack', 'cut off'],
  [1, 1, 'ack', 'cut off'], // not yet in
] as const) {
  test(`line ${seq} under version ${versionCount}: ${op} is ${expected}`, () => {
    const change = { deviceId: benPc, seq, op: op as AuthorizedOp, attachmentBytes: 10 }
    // Exactly as much as the attachment has, so the limit never decides in these rows.
    const limit = () => 10
    assert.equal(authorize(chain.slice(0, versionCount), change, limit), expected)
  })
}

test('attachments count against the limit of the version that governs', () => {
  const limit = (record: MemberListRecord) => (record.version === 2 ? 10 : 0)
  const change = { deviceId: benPc, seq: 5, op: 'upsert' as const }
  assert.equal(authorize(chain, { ...change, attachmentBytes: 10 }, limit), 'ok')
  assert.equal(authorize(chain, { ...change, attachmentBytes: 11 }, limit), 'not allowed')
})

test('the first version that reaches a line pins it', () => {
  const pins = [1, 5, 6, 9, 10, 13].map((seq) => boundaryFor(chain, benPc, seq)?.seq)
  assert.deepEqual(pins, [5, 5, 9, 9, 12, undefined])
  // A plain object inherits a property of this name, which must not be taken for a boundary.
  assert.equal(boundaryFor(chain, 'constructor', 1), null)
})

test('a record’s standing towards the chain', () => {
  const [, second, third] = versions
  const rename = (name: string): MemberListOp[] => [{ type: 'rename', name }]
  // Two rivals of version 3, both following version 2: one signed by a computer, one with Ana's
  // own key. The next record continues the second rival, the last one continues the chain.
  const byDevice = nextVersion(lib, second, byPc(ana.pcs[0]), rename('A'))
  const byOwner = nextVersion(lib, second, byPerson(ana), rename('B'))
  const onTop = nextVersion(lib, byOwner, byPerson(ana), rename('C'))
  const ahead = nextVersion(lib, third, byPerson(ana), rename('D'))
  const others = [byDevice, byOwner, onTop, ahead].map(({ record }) => record)
  const held = new Map([...chain, ...others].map((record) => [versionHash(record), record]))
  const standing = (record: MemberListRecord, followed = chain.slice(0, 3)) =>
    standingOf(followed, held, versionHash(record))

  assert.deepEqual(standing(third.record), { standing: 'chain', forkEpoch: 1 })
  assert.deepEqual(standing(ahead.record), { standing: 'ahead', forkEpoch: 1 })
  assert.deepEqual(standing(onTop.record), { standing: 'winning', forkEpoch: 1 })
  assert.deepEqual(standing(byDevice.record), { standing: 'losing', forkEpoch: 1 })
  // Version 5 removes Ben and so begins a new key, but the epoch comes from version 3, where its
  // line of records meets the chain.
  assert.deepEqual(standing(chain[4]), { standing: 'ahead', forkEpoch: 1 })
  // Without this record the way back from `onTop` to the chain is broken, so nothing can be said
  // about it.
  held.delete(versionHash(byOwner.record))
  assert.deepEqual(standing(onTop.record), { standing: 'unknown', forkEpoch: 0 })
})
