/*
 * Builds member lists version by version, stores them as this computer's chains and reads back
 * which computers count as lost, and on whose word. The sync row and the saved chain carry each
 * list to the code under test. Settings keep what earlier reads noted, so the order of calls
 * within a test matters.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { DeviceKeys } from '../format/ids.ts'
import type { MemberListOp } from '../members/operations.ts'
import {
  addMember,
  attachPc,
  byPc,
  foundLibrary,
  newPc,
  nextVersion,
  type TestVersion,
} from '../members/testTeam.ts'
import { openTestFolder } from '../pages/testFolder.ts'
import { lostByOwnWord, lostComputers, noteFound, noteRemovedHere } from './lostComputers.ts'
import { saveChain } from './records.ts'
import { insertSyncRow } from './syncRow.ts'

test('who hands a library over says nothing about the new owner’s computers elsewhere', async (t) => {
  const { ana, dan, pc } = await openTestFolder(t)
  const { lib, first } = foundLibrary(dan)
  const [laptop, office] = [newPc(), newPc()]
  const versions = [first]
  const sign = (signer: DeviceKeys, ...ops: MemberListOp[]) =>
    versions.push(nextVersion(lib, versions.at(-1)!, byPc(signer), ops))
  const revoke = ({ deviceId }: DeviceKeys) => ({ type: 'revoke-device', deviceId }) as const
  sign(dan.pcs[0], addMember(lib, ana, 'owner'))
  sign(dan.pcs[0], attachPc(lib, ana, laptop), attachPc(lib, ana, office))
  // Version 4. The owner in version 3 decides whose word it is: still Dan, though this same
  // version hands the library to Ana. So the laptop gets 'others'.
  sign(dan.pcs[0], revoke(laptop), { type: 'transfer', memberId: ana.memberId })
  // Version 5 follows one that Ana owns, so the office computer gets 'own'.
  sign(pc, revoke(office))
  // The row comes first: `saveChain` only updates it, and without a head hash `loadChain` returns
  // nothing.
  insertSyncRow('choir', lib.libraryId, null)
  saveChain(
    'choir',
    versions.map(({ record }) => record),
  )
  assert.deepEqual(lostComputers(), new Set([laptop.deviceId, office.deviceId]))
  assert.deepEqual(lostByOwnWord({ onlyHere: false }), new Set([office.deviceId]))
})

test('a computer that isn’t lost is so again once somebody else removes it, or its person', async (t) => {
  const { ana, dan } = await openTestFolder(t)
  const laptop = newPc()
  const { deviceId } = laptop
  const removeFrom = (libraryId: string) => {
    const { lib, first } = foundLibrary(dan)
    const sign = (before: TestVersion, ...ops: MemberListOp[]) =>
      nextVersion(lib, before, byPc(dan.pcs[0]), ops)
    const joined = sign(first, addMember(lib, ana, 'editor'))
    const added = sign(joined, attachPc(lib, ana, laptop))
    const removed = sign(added, { type: 'revoke-device', deviceId })
    insertSyncRow(libraryId, lib.libraryId, null)
    saveChain(
      libraryId,
      [first, joined, added, removed].map(({ record }) => record),
    )
  }
  const isLost = () => lostComputers().has(deviceId)
  removeFrom('choir')
  assert.ok(isLost())
  noteFound(deviceId)
  assert.ok(!isLost())
  // `noteFound` listed only 'choir' for the laptop, so the word of a second library still counts.
  removeFrom('orchestra')
  assert.ok(isLost())
  // 'here' outranks the 'others' of both lists, and `noteFound` drops only 'others'.
  noteRemovedHere([deviceId])
  noteFound(deviceId)
  assert.ok(isLost())
})

test('whoever puts this computer out of its person’s library doesn’t speak for them', async (t) => {
  const { ana, pc } = await openTestFolder(t)
  const { lib, first } = foundLibrary(ana)
  const [desk, office] = [newPc(), newPc()]
  const versions = [first]
  const sign = (signer: DeviceKeys, ...ops: MemberListOp[]) => {
    versions.push(nextVersion(lib, versions.at(-1)!, byPc(signer), ops))
    saveChain(
      'band',
      versions.map(({ record }) => record),
    )
    return lostByOwnWord({ onlyHere: false }).has(office.deviceId)
  }
  insertSyncRow('band', lib.libraryId, null)
  sign(pc, attachPc(lib, ana, desk), attachPc(lib, ana, office))
  sign(pc, { type: 'hand-approving', deviceId: desk.deviceId })
  // This read also stores 'own' for the office computer, which the next step must take back.
  assert.ok(sign(desk, { type: 'revoke-device', deviceId: office.deviceId }))
  // Now `putOutBy` names the desk computer, so the stored 'own' sinks to 'others', and the list
  // adds no more than that.
  assert.ok(!sign(desk, { type: 'revoke-device', deviceId: pc.deviceId }))
  assert.ok(lostComputers().has(office.deviceId))
})
