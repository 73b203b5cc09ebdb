import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { DeviceKeys } from '../format/ids.ts'
import type { MemberListOp } from '../members/operations.ts'
import { addMember, attachPc, byPc, foundLibrary, newPc, nextVersion } from '../members/testTeam.ts'
import { openTestFolder } from '../pages/testFolder.ts'
import { lostByOwnWord, lostComputers } from './lostComputers.ts'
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
  sign(dan.pcs[0], revoke(laptop), { type: 'transfer', memberId: ana.memberId })
  sign(pc, revoke(office))
  insertSyncRow('choir', lib.libraryId, null)
  saveChain(
    'choir',
    versions.map(({ record }) => record),
  )
  assert.deepEqual(lostComputers(), new Set([laptop.deviceId, office.deviceId]))
  assert.deepEqual(lostByOwnWord({ onlyHere: false }), new Set([office.deviceId]))
})
