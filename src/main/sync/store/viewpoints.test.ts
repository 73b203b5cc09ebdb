import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { DeviceKeys } from '../format/ids.ts'
import { newPersonKeys } from '../format/keys.ts'
import type { MemberListOp } from '../members/operations.ts'
import { findDevice } from '../members/record.ts'
import { mayShareKeys } from '../members/sharedKeys.ts'
import {
  addMember,
  attachPc,
  byPc,
  foundLibrary,
  newPc,
  newPerson,
  nextVersion,
  resetIdentity,
} from '../members/testTeam.ts'
import { openTestFolder, TEAM } from '../pages/testFolder.ts'
import { savePersonKeys } from './personKeys.ts'
import { saveChain } from './records.ts'
import { deleteSyncState, insertSyncRow } from './syncRow.ts'
import { noteJoined, viewpoint } from './viewpoints.ts'

test('whoever owns a team can’t make a computer of theirs one of a member’s', async (t) => {
  const { ana, dan, pc } = await openTestFolder(t)
  savePersonKeys(ana.keys)
  const { lib, first } = foundLibrary(dan)
  const [office, posing, study] = [newPc(), newPc(), newPc()]
  const versions = [first]
  const sign = (...ops: MemberListOp[]) =>
    versions.push(nextVersion(lib, versions.at(-1)!, byPc(dan.pcs[0]), ops))
  const partnersOf = ({ deviceId }: DeviceKeys) => {
    const chain = versions.map(({ record }) => record)
    saveChain('choir', chain)
    const view = viewpoint(chain, findDevice(chain.at(-1)!, deviceId)!)
    return Object.entries({ pc, office, posing, study }).flatMap(([name, other]) =>
      other.deviceId !== deviceId &&
      mayShareKeys(view, findDevice(chain.at(-1)!, other.deviceId)!.device)
        ? name
        : [],
    )
  }
  insertSyncRow('choir', lib.libraryId, null)
  sign(addMember(lib, ana, 'owner'), attachPc(lib, ana, office, pc))
  // Dan's second computer takes Ana's place there, and confirms one that she brings later.
  sign(resetIdentity(lib, ana, newPersonKeys(), posing))
  sign(attachPc(lib, ana, study, posing))

  assert.deepEqual(partnersOf(pc), ['office'])
  assert.deepEqual(partnersOf(study), ['pc', 'office'])
  sign({ type: 'transfer', memberId: ana.memberId })
  assert.deepEqual(partnersOf(study), ['pc', 'office'])
  // Without a library of her own, the keys tell that were here when she joined.
  deleteSyncState(TEAM, null)
  noteJoined(lib.libraryId, false)
  assert.deepEqual(partnersOf(pc), ['office'])
  assert.deepEqual(partnersOf(study), ['pc', 'office'])
})

test('a team that somebody joins as new isn’t theirs, whatever its list says', async (t) => {
  const { ana, pc } = await openTestFolder(t)
  savePersonKeys(ana.keys)
  const owner = newPerson()
  const { lib, first } = foundLibrary(owner)
  // An altered program has let her in as its own person, with the keys that she came with.
  const reset = resetIdentity(lib, owner, ana.keys, pc)
  const { record } = nextVersion(lib, first, byPc(owner.pcs[0]), [reset])
  const chain = [first.record, record]
  insertSyncRow('choir', lib.libraryId, null)
  saveChain('choir', chain)
  const getsKeys = () => {
    const { member, device } = findDevice(record, pc.deviceId)!
    return mayShareKeys(viewpoint(chain, { member, device }), member.devices[0])
  }
  noteJoined(lib.libraryId, true)
  assert.equal(getsKeys(), false)
  noteJoined(lib.libraryId, false)
  assert.equal(getsKeys(), true)
})

test('a computer that has had keys of the person’s is theirs, by whatever it came in', async (t) => {
  const { ana, dan, pc } = await openTestFolder(t)
  deleteSyncState(TEAM, null)
  const { lib, first } = foundLibrary(dan)
  const [laptop, newer] = [newPc(), newPersonKeys()]
  const chain = [first.record]
  let version = first
  for (const op of [
    addMember(lib, ana, 'editor'),
    resetIdentity(lib, ana, newer, pc),
    attachPc(lib, { ...ana, keys: newer }, laptop),
    resetIdentity(lib, ana, newPersonKeys(), pc),
  ]) {
    version = nextVersion(lib, version, byPc(dan.pcs[0]), [op])
    chain.push(version.record)
  }
  // The laptop has come with a kit for the second ones, and never had the first.
  savePersonKeys(newer)
  const [me, other] = [laptop, pc].map(({ deviceId }) => findDevice(version.record, deviceId)!)
  assert.equal(mayShareKeys(viewpoint(chain, me), other.device), true)
})
