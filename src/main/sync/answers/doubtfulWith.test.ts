import assert from 'node:assert/strict'
import { test } from 'node:test'
import { revokeDevices } from '../flows/memberActions.ts'
import { vouchedBy } from '../flows/requests.ts'
import type { DeviceKeys } from '../format/ids.ts'
import { attachPc, newPc } from '../members/testTeam.ts'
import { openTestFolder, TEAM } from '../pages/testFolder.ts'
import { knownComputers, noteKnown } from '../store/knownComputers.ts'
import { rememberPcName } from '../store/pcNames.ts'
import { doubtfulWith } from './doubtfulWith.ts'

const askedWith = ({ deviceId }: DeviceKeys) =>
  doubtfulWith(TEAM, deviceId, vouchedBy(TEAM, deviceId))

const idsOf = (pcs: readonly { deviceId: string }[]) => pcs.map(({ deviceId }) => deviceId).sort()

test('the person is asked about each computer that a removed one could have let in', async (t) => {
  const { ana, lib, pc, sign } = await openTestFolder(t)
  const [desk, office, study, byPc] = Array.from({ length: 4 }, newPc)
  sign([attachPc(lib, ana, desk, pc), attachPc(lib, ana, byPc, pc)])
  sign([attachPc(lib, ana, office, desk), attachPc(lib, ana, study)])
  assert.deepEqual(idsOf(askedWith(desk)), idsOf([office, study]))
  // Also about one that was theirs after another theft.
  noteKnown([office.deviceId, study.deviceId])
  assert.deepEqual(idsOf(askedWith(desk)), idsOf([office]))
})

test('who removes a friend’s first computer keeps the other, and doesn’t take it for their own', async (t) => {
  const { dan, lib, sign } = await openTestFolder(t)
  const [first] = dan.pcs
  const second = newPc()
  sign([attachPc(lib, dan, second, first)])
  assert.deepEqual(idsOf(askedWith(first)), [second.deviceId])
  await revokeDevices(TEAM, [first.deviceId], { known: [second.deviceId] })
  assert.deepEqual(knownComputers(), new Set())
})

test('where two computers have one name, the question tells them apart', async (t) => {
  const { ana, lib, sign } = await openTestFolder(t)
  const [desk, office, thief] = Array.from({ length: 3 }, newPc)
  sign([attachPc(lib, ana, desk), attachPc(lib, ana, office, desk), attachPc(lib, ana, thief)])
  const names = [
    [desk, 'Desk'],
    [office, 'Office'],
    [thief, 'office'],
  ] as const
  for (const [{ deviceId }, name] of names) rememberPcName(TEAM, deviceId, name, '')
  const codes = [office, thief].map(({ deviceId }) => deviceId.slice(0, 4).toUpperCase()).sort()
  const notes = askedWith(desk).map(({ note }) => note)
  assert.equal(notes.length, 2)
  for (const note of notes) {
    assert.match(note!, new RegExp(`^${codes[0]} - Office and ${codes[1]} - Office have`, 'i'))
  }
})
