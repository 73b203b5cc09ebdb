/*
 * Plays through small histories of a member list and checks which chain a computer ends up with,
 * what it gives up and what it reports. The tests share a beginning of two versions and a pair of
 * rival third ones, and sign further versions on top as they need them. Each passes some versions
 * as held and others as files, whose bytes come from memory instead of a folder. Most then compare
 * the resulting chain, and the notices where these matter.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { initSodium } from '../format/crypto.ts'
import {
  type MemberListRecord,
  recordFileBytes,
  recordPath,
  versionHash,
} from '../format/records.ts'
import { advanceChain, type ChainAdvance } from './chain.ts'
import type { MemberListOp } from './operations.ts'
import {
  addMember,
  attachPc,
  byPc,
  byPerson,
  foundLibrary,
  newPc,
  newPerson,
  nextVersion,
  patchRecord,
  resetIdentity,
  type TestVersion,
} from './testTeam.ts'

await initSodium()

/** Ana approves on the first of her two computers; Ben came in with version 2. */
const [ana, ben] = [newPerson(2), newPerson()]
const { lib, first } = foundLibrary(ana)
const [approving, second] = ana.pcs
/**
 * `previous` alone decides where a version stands: two calls with the same one make a fork.
 */
const sign = (previous: TestVersion, signer: ReturnType<typeof byPc>, ...ops: MemberListOp[]) =>
  nextVersion(lib, previous, signer, ops)
const head = sign(first, byPc(approving), attachPc(lib, ana, second), addMember(lib, ben, 'editor'))
const rename = (name: string): MemberListOp => ({ type: 'rename', name })
/**
 * Both stand on `head`, so they are rival versions 3: one signed with the approving computer's
 * key, the other with Ana's own.
 */
const [byDevice, byOwner] = [
  sign(head, byPc(approving), rename('A')),
  sign(head, byPerson(ana), rename('B')),
]

const records = (versions: TestVersion[]) => versions.map(({ record }) => record)
const fileOf = (record: MemberListRecord) => ({
  path: recordPath(record),
  read: async () => recordFileBytes(record),
})

/** A computer that holds some versions and finds some others in the folder, beside its own. */
function advance(
  held: TestVersion[],
  found: TestVersion[],
  more: Partial<Parameters<typeof advanceChain>[0]> = {},
): Promise<ChainAdvance> {
  // Unless a test says otherwise, this is Ana's second computer, which is in the list since
  // `head`, and the files of all held versions count as present. `more` comes last, so it can
  // replace any of these.
  return advanceChain({
    lib,
    deviceId: second.deviceId,
    held: records(held),
    files: records(found).map(fileOf),
    present: records(held).map(versionHash),
    ...more,
  })
}
const noticesOf = ({ notices }: ChainAdvance) => notices.map(({ code, key }) => `${code} ${key}`)

test('nothing held and nothing there', async () => {
  const advanced = await advance([], [])
  // Compares the whole result, so a field added to it has to be given its empty value here.
  assert.deepEqual(advanced, {
    chain: [],
    appended: [],
    abandoned: null,
    dropped: [],
    stranded: null,
    isDisputed: false,
    isCopied: false,
    rePut: [],
    decoys: [],
    seen: new Map(),
    notices: [],
    waiting: new Map(),
  })
})

test('a new computer follows the whole chain, in whatever order its files are listed', async () => {
  // The newest comes first on purpose: files are sorted by path before reading, so that each
  // predecessor has been judged before the version on it.
  const advanced = await advance([], [byDevice, first, head])
  assert.deepEqual(
    advanced.chain.map(versionHash),
    records([first, head, byDevice]).map(versionHash),
  )
  assert.equal(advanced.appended.length, 3)
  assert.deepEqual(noticesOf(advanced), [])
})

test('a version whose predecessor is missing is waited for; one on a refused version is not', async () => {
  const file = { ...fileOf(byDevice.record), waitsFor: byDevice.record.prev }
  const { waiting } = await advance([first], [byDevice])
  assert.deepEqual([...waiting], [[file.path, file.waitsFor]])
  // It isn't read again before that is there.
  const read = async () => assert.fail()
  // The file goes straight back to waiting while `head` is unknown; a call of `read` would make
  // the whole advance fail.
  assert.equal((await advance([first], [], { files: [{ ...file, read }] })).waiting.size, 1)
  // Now `head` is among the files and sorts before the one that waits for it, so a single pass
  // takes in both.
  assert.equal(
    (await advance([first], [head], { files: [file, fileOf(head.record)] })).chain.length,
    3,
  )

  const refused = patchRecord(head.record, {}, byPc(ben.pcs[0]))
  // Its predecessor was read and refused, which is different from not having arrived. It is
  // dropped without waiting and without a notice of its own.
  const onIt = patchRecord(byDevice.record, { prev: versionHash(refused) }, byPc(approving))
  const advanced = await advance([first], [], { files: [refused, onIt].map(fileOf) })
  assert.equal(advanced.waiting.size, 0)
  assert.equal(advanced.chain.length, 1)
  assert.deepEqual(advanced.notices, [
    {
      code: 'record-unauthorised',
      key: recordPath(refused),
      detail: 'not signed by the primary owner',
    },
  ])
})

test('what is missing from the folder or posing there is put right', async () => {
  const held = [first, head, byDevice]
  const decoy = { path: recordPath(head.record), read: async () => Buffer.from('{}') }
  const stray = { path: 'record/000009-00000000.json', read: async () => Buffer.from('{}') }
  // Only the first version counts as present. The decoy occupies the path of `head`, so that one
  // is listed as a decoy and not as missing, which leaves `byDevice` alone to be put back.
  const advanced = await advance(held, [], {
    deviceId: approving.deviceId,
    files: [decoy, stray],
    present: [versionHash(first.record)],
  })
  assert.deepEqual(advanced.rePut, [byDevice.record])
  assert.deepEqual(advanced.decoys, [{ path: decoy.path, record: head.record }])
  assert.deepEqual(noticesOf(advanced), [
    `record-decoy ${decoy.path}`,
    `record-invalid ${stray.path}`,
    `record-own-missing ${recordPath(byDevice.record)}`,
  ])
  // This computer signed none of the held versions, so the notice is the general one and not
  // `record-own-missing`.
  const elsewhere = await advance(held, [], { present: [] })
  assert.equal(noticesOf(elsewhere)[0], `record-missing ${recordPath(first.record)}`)
})

test('the person’s own key wins over the computer that usually signs', async () => {
  const advanced = await advance([first, head], [byDevice, byOwner])
  assert.equal(advanced.chain.at(-1)!.signature, byOwner.record.signature)
  assert.deepEqual(advanced.notices, [
    { code: 'record-fork', key: recordPath(byDevice.record), detail: null },
  ])
})

test('who takes away the other’s authority wins', async () => {
  const revoked = sign(head, byPc(approving), resetIdentity(lib, ana, newPerson().keys, approving))
  // Ben becomes owner and takes over the primary role before Ana steps down, all within one
  // version. Like the reset above, this beats Ana's own key, which wins against a mere renaming.
  const demoted = sign(
    head,
    byPc(approving),
    { type: 'set-role', memberId: ben.memberId, role: 'owner' },
    { type: 'transfer', memberId: ben.memberId },
    { type: 'set-role', memberId: ana.memberId, role: 'editor' },
  )
  for (const winner of [revoked, demoted]) {
    const { chain } = await advance([first, head], [winner, byOwner])
    assert.equal(chain[2].signature, winner.record.signature)
  }
})

test('where both do, a computer stays on its side, and a new one follows who knows its kit', async () => {
  const keys = newPerson().keys
  const byDesk = sign(head, byPc(approving), resetIdentity(lib, ana, keys, approving))
  // Each side shuts out the signer of the other: `byDesk` replaces the keys that signed `byKit`,
  // and `byKit` revokes the computer that signed `byDesk`.
  const byKit = sign(
    head,
    byPerson(ana),
    { type: 'hand-approving', deviceId: second.deviceId },
    { type: 'revoke-device', deviceId: approving.deviceId },
  )
  const both = [byDesk, byKit]
  const off = await advance([first, head], both)
  // The chain stops at `head`, and no version is reported as a losing fork, since none has lost
  // yet.
  assert.deepEqual([off.chain.length, off.isDisputed, off.notices], [2, true, []])
  for (const [side, personId] of [
    [byDesk, keys.personId],
    [byKit, ana.keys.personId],
  ] as const) {
    const stayed = await advance([first, head, side], both)
    assert.deepEqual([stayed.chain[2], stayed.stranded], [side.record, null])
    // A computer that is in no list has no side of its own; the kit it was opened with decides, by
    // whose keys the primary owner has at the end of each side.
    const newcomer = { deviceId: newPc().deviceId, kitOf: personId }
    const { chain, isDisputed } = await advance([first, head], both, newcomer)
    assert.deepEqual([chain[2].signature, isDisputed], [side.record.signature, false])
  }

  // Whoever had made keys on one side, and follows the other now, has told it of them last.
  const told = sign(byKit, byPc(second), resetIdentity(lib, ana, keys, second))
  // Both sides now end with the same keys, so the date of the version that brought them decides.
  // The far date makes this side the later one.
  const later = patchRecord(told.record, { createdAt: '2100-01-01' }, byPc(second))
  const newcomer = { deviceId: newPc().deviceId, kitOf: keys.personId }
  const known = await advance([first, head], [...both, { ...told, record: later }], newcomer)
  assert.deepEqual(known.chain.slice(2), [byKit.record, later])

  // Who waits to be let in goes where that happens, whichever side it has read first.
  const phone = newPc()
  const letIn = sign(byKit, byPc(second), attachPc(lib, ana, phone, second))
  const { deviceId } = phone
  // The phone holds `byDesk`, which doesn't list it, so it swaps that version for `byKit` and goes
  // on to the one that lets it in.
  const { chain } = await advance([first, head, byDesk], [byKit, letIn], { deviceId })
  assert.deepEqual(chain.slice(2), records([byKit, letIn]))
})

test('the approving role is given up for a side that has the keys which this computer holds', async () => {
  const { deviceId } = second
  const taken = sign(head, byPerson(ana), { type: 'hand-approving', deviceId })
  const phone = newPc()
  const attached = sign(head, byPc(approving), attachPc(lib, ana, phone))
  const removed = sign(attached, byPc(approving), {
    type: 'revoke-device',
    deviceId: phone.deviceId,
  })
  const replaced = sign(head, byPc(approving), resetIdentity(lib, ana, newPerson().keys, approving))
  const { personId } = ana.keys
  // `taken` bears the person's signature and not this computer's, so it counts as its own only
  // because it made this computer the approving one. It is given up since the winning side still
  // has the keys held here.
  const given = await advance([first, head, taken], [attached, removed], { personId })
  assert.deepEqual([given.abandoned, given.chain.length], [taken.record, 4])
  // Here the winning side has replaced those keys, so the computer stays where it is and names the
  // one that replaced them.
  const kept = await advance([first, head, taken], [replaced], { personId })
  const newKeysOf = approving.deviceId
  assert.deepEqual([kept.abandoned, kept.stranded], [null, { version: 3, resync: true, newKeysOf }])
})

test('two versions by the same key leave everybody where they were', async () => {
  for (const [once, signer] of [
    [byDevice, byPc(approving)],
    [byOwner, byPerson(ana)],
  ] as const) {
    const twice = sign(head, signer, rename('C'))
    // Neither version wins, so both are reported as forks and the chain ends at version 2. The
    // paths contain hashes, so their order differs from run to run and both lists are sorted.
    const advanced = await advance([first, head], [once, twice])
    assert.equal(advanced.chain.length, 2)
    assert.deepEqual(noticesOf(advanced).sort(), [
      ...[once, twice].map(({ record }) => `record-fork ${recordPath(record)}`).sort(),
      'record-own-fork version 3',
    ])
  }
})

test('a computer gives up its own version for the winner, and what it had signed on that', async () => {
  const onTop = sign(byDevice, byPc(approving), rename('D'))
  const after = sign(byOwner, byPc(approving), rename('E'))
  const advanced = await advance([first, head, byDevice, onTop], [byOwner, after], {
    deviceId: approving.deviceId,
  })
  assert.deepEqual(
    advanced.chain.slice(2).map(versionHash),
    records([byOwner, after]).map(versionHash),
  )
  // Four versions were held and two dropped, so everything from index 2 on is new, including the
  // winner that took the place of `byDevice`.
  assert.deepEqual(advanced.appended, advanced.chain.slice(2))
  assert.equal(advanced.abandoned, byDevice.record)
  assert.deepEqual(advanced.dropped, [byDevice.record, onTop.record])
  assert.equal(advanced.stranded, null)
})

test('a computer stays with another’s version that the others drop, and says so', async () => {
  const held = [first, head, byDevice]
  const advanced = await advance(held, [byOwner])
  assert.deepEqual(advanced.chain, records(held))
  // The held version was signed by another computer, so it isn't given up. Re-syncing would work,
  // since `head` lists this computer already.
  assert.deepEqual(advanced.stranded, { version: 3, resync: true })
  assert.deepEqual(advanced.notices, [
    { code: 'record-fork', key: recordPath(byOwner.record), detail: `person ${ana.keys.personId}` },
  ])

  // Let in by the version that the others drop, it isn't a member elsewhere.
  const pc = newPc()
  const lettingIn = sign(head, byPc(approving), attachPc(lib, ben, pc))
  const anchored = await advance([first, head, lettingIn], [byOwner], { deviceId: pc.deviceId })
  // Neither `head` nor anything on the winning side lists this computer, so after re-syncing it
  // would no longer be a member.
  assert.deepEqual(anchored.stranded, { version: 3, resync: false })
  assert.equal(noticesOf(anchored)[0], 'record-anchored version 3')

  const later = sign(byOwner, byPc(approving), attachPc(lib, ben, pc))
  const listed = await advance([first, head, lettingIn], [byOwner, later], {
    deviceId: pc.deviceId,
  })
  // A listing further up the winning side is enough: the whole branch is searched, not just the
  // version that won.
  assert.deepEqual(listed.stranded, { version: 3, resync: true })
})

test('a computer that waits to be let in follows those who did, but not against the winner', async () => {
  const pc = newPc()
  const waiting = { deviceId: pc.deviceId }
  const twice = sign(head, byPc(approving), rename('C'))
  const lettingIn = sign(twice, byPc(approving), attachPc(lib, ben, pc))
  // Two versions by the same key decide nothing, but only the branch of `twice` lists this
  // computer, so it follows that one.
  const followed = await advance([first, head], [byDevice, twice, lettingIn], waiting)
  assert.deepEqual(
    followed.chain.slice(2).map(versionHash),
    records([twice, lettingIn]).map(versionHash),
  )

  // The same content under Ben's signature is refused, so no branch lists the computer any more
  // and it stays at `head`.
  const forged = patchRecord(lettingIn.record, {}, byPc(ben.pcs[0]))
  const files = [byDevice.record, twice.record, forged].map(fileOf)
  const undeceived = await advance([first, head], [], { ...waiting, files })
  assert.equal(undeceived.chain.length, 2)

  // Ana's own key settles this fork, so who lets the computer in is no longer asked.
  const dropped = await advance([first, head], [byOwner, twice, lettingIn], waiting)
  assert.equal(dropped.chain.at(-1)!.signature, byOwner.record.signature)
})

test('of two libraries’ beginnings, a computer follows the one that lists it', async () => {
  const again = patchRecord(first.record, { createdAt: 'later' }, byPc(approving))
  const files = [first.record, again].map(fileOf)
  // Nothing tells the two beginnings apart yet, so none is followed. Once `head` arrives, the
  // branch of `first` lists this computer and is chosen.
  const unclear = await advance([], [], { files })
  assert.deepEqual([unclear.chain, noticesOf(unclear)], [[], ['record-own-fork version 1']])
  const clear = await advance([], [head], { files: [...files, fileOf(head.record)] })
  assert.deepEqual(clear.chain.map(versionHash), records([first, head]).map(versionHash))
})
