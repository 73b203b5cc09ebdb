import assert from 'node:assert/strict'
import { before, test } from 'node:test'
import { initSodium } from '../format/crypto.ts'
import type { DeviceKeys } from '../format/ids.ts'
import { newPersonKeys } from '../format/keys.ts'
import type { MemberListOp } from './operations.ts'
import { findDevice } from './record.ts'
import { areKeysLost, mayShareKeys, type Viewpoint } from './sharedKeys.ts'
import {
  addMember,
  attachPc,
  byPc,
  foundLibrary,
  newPc,
  newPerson,
  nextVersion,
  resetIdentity,
} from './testTeam.ts'

before(initSodium)

/**
 * Ana is in Bob's library with her desk, and with a laptop that she loses. Her desk has let in the office; with
 * her keys came the study, and the thief. The thief's computer and the laptop have each let in another one.
 */
function makeTheft() {
  const [bob, ana] = [newPerson(), newPerson()]
  const { lib, first } = foundLibrary(bob)
  const [desk] = ana.pcs
  const [laptop, office, study, thief, byThief, byLaptop] = Array.from({ length: 6 }, newPc)
  let version = first
  const chain = [first.record]
  const sign = (...ops: MemberListOp[]) => {
    version = nextVersion(lib, version, byPc(bob.pcs[0]), ops)
    chain.push(version.record)
  }
  sign(addMember(lib, ana, 'editor'))
  sign(attachPc(lib, ana, laptop), attachPc(lib, ana, office, desk), attachPc(lib, ana, study))
  sign(attachPc(lib, ana, thief))
  sign(attachPc(lib, ana, byThief, thief), attachPc(lib, ana, byLaptop, laptop))
  const replaceKeys = (pc: DeviceKeys) => sign(resetIdentity(lib, ana, newPersonKeys(), pc))
  const seenFrom = (pc: DeviceKeys): Viewpoint => {
    const { member, device } = findDevice(chain.at(-1)!, pc.deviceId)!
    return {
      chain,
      member,
      device,
      lost: new Set([laptop.deviceId]),
      known: new Set(),
      own: new Set(member.devices.map(({ deviceId }) => deviceId)),
    }
  }
  return { desk, laptop, office, study, thief, byThief, byLaptop, replaceKeys, seenFrom }
}

test('new keys pass only between computers that no stolen ones could have brought in', () => {
  const { desk, office, seenFrom, replaceKeys, ...others } = makeTheft()
  const { laptop, study, thief, byThief, byLaptop } = others
  const pcs = { desk, laptop, office, study, thief, byThief, byLaptop }
  const partnersOf = (pc: DeviceKeys) => {
    const view = seenFrom(pc)
    const isPartner = ({ deviceId }: DeviceKeys) =>
      mayShareKeys(view, findDevice(view.chain.at(-1)!, deviceId)!.device)
    return Object.entries(pcs).flatMap(([name, other]) =>
      other !== pc && isPartner(other) ? name : [],
    )
  }
  // Twice: by then the desk's certificate is no longer the one with which it came.
  for (const keysFrom of [desk, office]) {
    replaceKeys(keysFrom)
    assert.deepEqual(partnersOf(desk), ['office'])
    assert.deepEqual(partnersOf(office), ['desk'])
    assert.deepEqual(partnersOf(study), ['desk', 'office'])
  }
  // The person's word counts in a friend's library, too.
  const view = { ...seenFrom(desk), known: new Set([study.deviceId, laptop.deviceId]) }
  const isPartner = ({ deviceId }: DeviceKeys) =>
    mayShareKeys(view, findDevice(view.chain.at(-1)!, deviceId)!.device)
  assert.deepEqual([study, laptop].map(isPartner), [true, false])
})

test('keys that a lost computer has made, or one that it let in, are nobody’s', () => {
  const { desk, laptop, office, byLaptop, replaceKeys, seenFrom } = makeTheft()
  for (const [maker, areLost] of [
    [office, false],
    [laptop, true],
    [desk, false],
    [byLaptop, true],
  ] as const) {
    replaceKeys(maker)
    assert.equal(areKeysLost(seenFrom(desk)), areLost)
  }
})
