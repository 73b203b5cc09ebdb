import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { adoptTeamLibrary } from '../../storage/libraries.ts'
import { deleteSetting } from '../../storage/settingRows.ts'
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
import { noteKnown } from './knownComputers.ts'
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
  noteJoined(lib.libraryId, true)
  sign(addMember(lib, ana, 'owner'), attachPc(lib, ana, office, pc))
  // Dan's second computer takes Ana's place there, and confirms one that she brings later.
  sign(resetIdentity(lib, ana, newPersonKeys(), posing))
  sign(attachPc(lib, ana, study, posing))

  assert.deepEqual(partnersOf(pc), ['office'])
  assert.deepEqual(partnersOf(study), ['pc', 'office'])
  sign({ type: 'transfer', memberId: ana.memberId })
  assert.deepEqual(partnersOf(study), ['pc', 'office'])
  // Her personal library tells as much as how she joined.
  deleteSetting('internal:amongStrangers')
  const home = foundLibrary(ana, true)
  insertSyncRow(PERSONAL_LIBRARY_ID, home.lib.libraryId, null)
  const { record } = nextVersion(home.lib, home.first, byPc(pc), [attachPc(home.lib, ana, newPc())])
  saveChain(PERSONAL_LIBRARY_ID, [home.first.record, record])
  assert.deepEqual(partnersOf(pc), ['office'])
  assert.deepEqual(partnersOf(study), ['pc', 'office'])
})

test('who lets a computer in may be a stranger once its keys work elsewhere', async (t) => {
  const { ana: laptop, pc } = await openTestFolder(t)
  deleteSyncState(TEAM, null)
  savePersonKeys(laptop.keys)
  const home = foundLibrary(laptop, true)
  insertSyncRow(PERSONAL_LIBRARY_ID, home.lib.libraryId, null)
  saveChain(PERSONAL_LIBRARY_ID, [home.first.record])
  const desk = newPerson()
  const { lib, first } = foundLibrary(desk)
  const { record } = nextVersion(lib, first, byPc(desk.pcs[0]), [
    attachPc(lib, desk, pc, desk.pcs[0]),
  ])
  const sharesKeys = (isNew: boolean) => {
    noteJoined(lib.libraryId, isNew)
    const view = viewpoint([first.record, record], findDevice(record, pc.deviceId)!)
    return mayShareKeys(view, view.member.devices[0])
  }
  // So far, they were for its backups alone.
  assert.equal(sharesKeys(false), true)
  assert.equal(sharesKeys(true), false)
  const other = foundLibrary(laptop)
  const ops = [attachPc(other.lib, laptop, newPc())]
  insertSyncRow('other', other.lib.libraryId, null)
  saveChain('other', [
    other.first.record,
    nextVersion(other.lib, other.first, byPc(pc), ops).record,
  ])
  assert.equal(sharesKeys(false), false)
  deleteSyncState('other', null)
  assert.equal(sharesKeys(false), true)
  // Nobody else is in this one, but it lies in a folder.
  const songs = foundLibrary(laptop)
  adoptTeamLibrary('songs', 'Songs', '/songs')
  insertSyncRow('songs', songs.lib.libraryId, null)
  saveChain('songs', [songs.first.record])
  assert.equal(sharesKeys(false), false)
  // What she has let in there is no stranger.
  const withDesk = [attachPc(songs.lib, laptop, desk.pcs[0], pc)]
  saveChain('songs', [
    songs.first.record,
    nextVersion(songs.lib, songs.first, byPc(pc), withDesk).record,
  ])
  assert.equal(sharesKeys(false), true)
})

test('in a team that knew somebody by their keys, others are theirs only by their own word', async (t) => {
  const { ana, dan, pc } = await openTestFolder(t)
  deleteSyncState(TEAM, null)
  savePersonKeys(ana.keys)
  const { lib, first } = foundLibrary(dan)
  const [posing, keys] = [newPc(), newPersonKeys()]
  const chain = [first.record]
  let version = first
  for (const op of [
    addMember(lib, ana, 'editor'),
    resetIdentity(lib, ana, keys, posing),
    attachPc(lib, { ...ana, keys }, pc, posing),
  ]) {
    version = nextVersion(lib, version, byPc(dan.pcs[0]), [op])
    chain.push(version.record)
  }
  insertSyncRow('choir', lib.libraryId, null)
  saveChain('choir', chain)
  const [me, other] = [pc, posing].map(({ deviceId }) => findDevice(version.record, deviceId)!)
  assert.equal(mayShareKeys(viewpoint(chain, me), other.device), false)
  noteKnown([posing.deviceId])
  assert.equal(mayShareKeys(viewpoint(chain, me), other.device), true)
})

test('a team isn’t somebody’s own because its list says so', async (t) => {
  const { ana, pc } = await openTestFolder(t)
  savePersonKeys(ana.keys)
  const owner = newPerson()
  const { lib, first } = foundLibrary(owner)
  // An altered program has let her in as its own person, with the keys that she came with.
  const byOwner = byPc(owner.pcs[0])
  const laptop = newPc()
  const reset = nextVersion(lib, first, byOwner, [resetIdentity(lib, owner, ana.keys, laptop)])
  const { record } = nextVersion(lib, reset, byOwner, [
    attachPc(lib, { ...owner, keys: ana.keys }, pc),
  ])
  const chain = [first.record, reset.record, record]
  insertSyncRow('choir', lib.libraryId, null)
  saveChain('choir', chain)
  const shares = () => {
    const view = viewpoint(chain, findDevice(record, pc.deviceId)!)
    return view.member.devices.map((other) => mayShareKeys(view, other))
  }
  noteJoined(lib.libraryId, false)
  assert.deepEqual(shares(), [false, true, true])
  // With her kit, she didn't join it, and she has no library of her own here.
  deleteSetting('internal:amongStrangers')
  deleteSyncState(TEAM, null)
  assert.deepEqual(shares(), [false, true, true])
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
