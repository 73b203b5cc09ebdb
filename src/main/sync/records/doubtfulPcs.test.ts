/*
 * Builds one library's member list in three versions, saves it, and looks at it twice from the
 * computer that brought the present keys: before and after the founding computer is noted as
 * known. Each look makes its viewpoint afresh, so that what was noted in between can count.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { findDevice } from '../members/record.ts'
import { mayShareKeys } from '../members/sharedKeys.ts'
import {
  attachPc,
  byPc,
  foundLibrary,
  newPerson,
  nextVersion,
  resetIdentity,
} from '../members/testTeam.ts'
import { openTestFolder, TEAM } from '../pages/testFolder.ts'
import { noteKnown } from '../store/knownComputers.ts'
import { savePersonKeys } from '../store/personKeys.ts'
import { saveChain } from '../store/records.ts'
import { deleteSyncState, insertSyncRow } from '../store/syncRow.ts'
import { noteJoined, viewpoint } from '../store/viewpoints.ts'
import { pcsWithoutKeys } from './doubtfulPcs.ts'

test('the person is asked about a computer that founded a library with other keys, and it gets theirs', async (t) => {
  const { ana: laptop, pc } = await openTestFolder(t)
  deleteSyncState(TEAM, null)
  savePersonKeys(laptop.keys)
  const desk = newPerson()
  const { lib, first } = foundLibrary(desk)
  const [deskPc] = desk.pcs
  const joined = nextVersion(lib, first, byPc(deskPc), [attachPc(lib, desk, pc, deskPc)])
  // The founder's entry now carries the laptop's keys, brought in by `pc`. Without this reset,
  // `pcsWithoutKeys` would return an empty list, since it answers just the computer whose
  // certificate names the member's present keys.
  const reset = resetIdentity(lib, desk, laptop.keys, pc)
  const { record } = nextVersion(lib, joined, byPc(deskPc), [reset])
  const chain = [first.record, joined.record, record]
  noteJoined(lib.libraryId, true)
  insertSyncRow('notes', lib.libraryId, null)
  saveChain('notes', chain)
  const look = () => {
    const view = viewpoint(chain, findDevice(record, pc.deviceId)!)
    const asked = pcsWithoutKeys(view).map(({ deviceId }) => deviceId)
    // The founding computer comes first in the member's list; `pc` was attached after it.
    return { asked, getsKeys: mayShareKeys(view, view.member.devices[0]) }
  }
  assert.deepEqual(look(), { asked: [deskPc.deviceId], getsKeys: false })
  noteKnown([deskPc.deviceId])
  assert.deepEqual(look(), { asked: [], getsKeys: true })
})
