/*
 * Checks how a member list that was changed in two ways at once gets back to one version. The
 * tests have this computer change the list through the real flows, or leave it as it is, then put
 * rival versions into the folder by hand and sync. A recovery kit, new person keys or the sync
 * itself then has to settle the fork. The rival has to be built on the version from before the
 * fork, or it would be a successor and no fork would arise. Most outcomes are checked twice: in
 * the chain stored here, and in what a newcomer works out from the files alone.
 */
import assert from 'node:assert/strict'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { makeNewRecoveryKit, takeApprovingRoleWithKit } from '../flows/kits.ts'
import { revokeDevices, setMemberRole, updateRecord } from '../flows/memberActions.ts'
import { rejoinWithNewKeys } from '../flows/rejoin.ts'
import { newPersonKeys } from '../format/keys.ts'
import type { LibraryContext } from '../format/libraryFile.ts'
import { recordFileBytes, recordPath, versionHash } from '../format/records.ts'
import { advanceChain } from '../members/chain.ts'
import type { MemberListOp } from '../members/operations.ts'
import { activeDeviceIds, approvingDeviceOf, findDevice, memberById } from '../members/record.ts'
import { attachPc, byPc, byPerson, newPc, nextVersion, resetIdentity } from '../members/testTeam.ts'
import { openTestFolder, TEAM } from '../pages/testFolder.ts'
import { loadDeviceKeys } from '../store/deviceKeys.ts'
import { savePersonKeys } from '../store/personKeys.ts'
import { loadChain } from '../store/records.ts'

test('where two copies of the approving computer have changed the list, the kit settles it', async (t) => {
  const { root, lib, ana, dan, pc, head, sync, put } = await openTestFolder(t)
  savePersonKeys(ana.keys)
  await sync()
  const before = head()
  // Only the keys from before all of these can sign in place of both.
  await makeNewRecoveryKit({ newIdentity: true })
  // The second new identity makes the keys that the list knew at `before` two generations old, so
  // the signer has to be found among the former keys and not in the kit itself.
  const kit = await makeNewRecoveryKit({ newIdentity: true })
  await setMemberRole(TEAM, dan.memberId, 'reader')
  // Signed by the same computer on top of `before`, which this copy has left behind by several
  // versions. One computer with two versions at the same place in the chain is what shows that it
  // exists twice.
  const { record } = nextVersion(lib, before, byPc(pc), [{ type: 'rename', name: 'Copy' }])
  put(recordPath(record), recordFileBytes(record))
  assert.ok((await sync()).includes('clone'))
  await assert.rejects(setMemberRole(TEAM, dan.memberId, 'owner'), { code: 'STOPPED' })

  await rejoinWithNewKeys(kit)
  const list = loadChain(TEAM).at(-1)!
  // The settling version replaces this copy's own changes, and they are then signed again on top
  // of it. So the kit's identity and Dan's role both have to come back, while the rival's rename
  // is dropped.
  assert.equal(memberById(list, ana.memberId)!.identity.personId, kit.file.personId)
  assert.equal(memberById(list, dan.memberId)!.role, 'reader')
  assert.equal(await headOfNewcomer(root, lib), versionHash(list))
})

for (const isRemovedHere of [true, false]) {
  const where = isRemovedHere ? 'this copy' : 'the other copy'
  test(`a lost computer that ${where} has removed stays out, and its owner gets on`, async (t) => {
    const { root, lib, ana, pc, head, sign, sync, put } = await openTestFolder(t)
    savePersonKeys(ana.keys)
    const lost = newPc()
    sign([attachPc(lib, ana, lost)])
    await sync()
    const kit = await makeNewRecoveryKit()
    const { deviceId } = lost
    const remove: MemberListOp = { type: 'revoke-device', deviceId }
    const rename: MemberListOp = { type: 'rename', name: 'New' }
    const before = head()
    // Each side gets the change that the other doesn't: with `isRemovedHere` the rival only
    // renames and this copy removes the computer, otherwise the other way round.
    const { record } = nextVersion(lib, before, byPc(pc), [isRemovedHere ? rename : remove])
    if (isRemovedHere) await revokeDevices(TEAM, [deviceId])
    else await updateRecord(TEAM, { name: 'New' })
    put(recordPath(record), recordFileBytes(record))
    assert.ok((await sync()).includes('clone'))

    await rejoinWithNewKeys(kit)
    const list = loadChain(TEAM).at(-1)!
    // Holds in both rounds, since removals are gathered from either side of the fork. They are
    // signed in a later version than the settling one: removing a lost computer retires the
    // owner's keys, which still have to sign first.
    assert.equal(findDevice(list, deviceId)!.device.revokedAsLost, true)
    assert.equal(await headOfNewcomer(root, lib), versionHash(list))
    assert.ok((await sync()).includes('replace-keys'))
    await makeNewRecoveryKit()
    assert.ok(!(await sync()).includes('replace-keys'))
    // The kit from before the keys were replaced no longer opens the role.
    await assert.rejects(takeApprovingRoleWithKit(TEAM, kit), { code: 'WRONG_KIT' })

    // The other copy has done the same meanwhile, but for the new keys.
    const other = newPc()
    // Built on `before` again, so it competes with the version that has settled the fork here. It
    // is signed by the owner's key and does the same kind of thing: the copy goes, and a new
    // computer is attached and approves.
    const inPlace = nextVersion(lib, before, byPerson(ana), [
      { type: 'revoke-device', deviceId: pc.deviceId, asCopy: true },
      attachPc(lib, ana, other),
      { type: 'hand-approving', deviceId: other.deviceId },
    ])
    put(recordPath(inPlace.record), recordFileBytes(inPlace.record))
    assert.ok(!(await sync()).includes('replace-keys'))
    const { file } = await makeNewRecoveryKit({ newIdentity: true })
    const settled = loadChain(TEAM).at(-1)!
    assert.equal(await headOfNewcomer(root, lib), versionHash(settled))
    const owner = memberById(settled, ana.memberId)!
    assert.equal(owner.identity.personId, file.personId)
    // Only the owner is passed in, so computers of other members don't count. The device keys are
    // loaded at this point because rejoining has replaced those of `pc`.
    assert.deepEqual(activeDeviceIds({ members: [owner] }), [loadDeviceKeys()!.deviceId])
  })
}

test('where both copies have replaced keys that were lost, one of them settles it', async (t) => {
  const { root, lib, ana, pc, sign, sync, put } = await openTestFolder(t)
  savePersonKeys(ana.keys)
  const lost = newPc()
  sign([attachPc(lib, ana, lost)])
  // The removal comes before the fork, so the owner's keys are already retired in the version that
  // both sides follow, and can't sign in its place. That sets this case apart from the ones above.
  const before = sign([{ type: 'revoke-device', deviceId: lost.deviceId }])
  await sync()
  const kit = await makeNewRecoveryKit()
  const reset = resetIdentity(lib, ana, newPersonKeys(), pc)
  const { record } = nextVersion(lib, before, byPc(pc), [reset])
  put(recordPath(record), recordFileBytes(record))
  assert.ok((await sync()).includes('clone'))

  await rejoinWithNewKeys(kit)
  const list = loadChain(TEAM).at(-1)!
  assert.equal(memberById(list, ana.memberId)!.identity.personId, kit.file.personId)
  assert.equal(approvingDeviceOf(list), loadDeviceKeys()!.deviceId)
  assert.equal(await headOfNewcomer(root, lib), versionHash(list))
})

test('where the kit was opened on two computers at once, new keys settle it', async (t) => {
  const { root, lib, ana, pc, head, sync, put } = await openTestFolder(t)
  savePersonKeys(ana.keys)
  await sync()
  for (const name of ['A', 'B']) {
    // A and B follow the same head and are signed by the same person key, not by a computer, so
    // neither outweighs the other.
    const { record } = nextVersion(lib, head(), byPerson(ana), [{ type: 'rename', name }])
    put(recordPath(record), recordFileBytes(record))
  }
  assert.ok((await sync()).includes('replace-keys'))
  const { file } = await makeNewRecoveryKit({ newIdentity: true })
  const list = loadChain(TEAM).at(-1)!
  assert.equal(memberById(list, ana.memberId)!.identity.personId, file.personId)
  assert.equal(await headOfNewcomer(root, lib), versionHash(list))
  assert.ok(!(await sync()).includes('replace-keys'))

  // The other computer got new keys at the same moment: more of them would settle nothing, but this one
  // approves.
  const reset = resetIdentity(lib, ana, newPersonKeys(), pc)
  // Also signed by the owner's earlier key, as a rival to the new keys made above. The identity
  // checked below is still the one from this computer's kit.
  const { record } = nextVersion(lib, head(), byPerson(ana), [reset])
  put(recordPath(record), recordFileBytes(record))
  assert.ok(!(await sync()).includes('replace-keys'))
  const settled = loadChain(TEAM).at(-1)!
  assert.equal(await headOfNewcomer(root, lib), versionHash(settled))
  assert.equal(memberById(settled, ana.memberId)!.identity.personId, file.personId)
})

test('where a thief replaced the keys at the same moment, the approving computer keeps the owner’s', async (t) => {
  const { lib, ana, head, sign, sync, put } = await openTestFolder(t)
  const [stolen, office, phone] = [newPc(), newPc(), newPc()]
  sign([stolen, office, phone].map((pc) => attachPc(lib, ana, pc)))
  await sync()
  const keys = newPersonKeys()
  // `as const` keeps the type a literal, so that the result fits the union of list operations.
  const remove = ({ deviceId }: { deviceId: string }) =>
    ({ type: 'revoke-device', deviceId }) as const
  for (const ops of [
    [resetIdentity(lib, ana, newPersonKeys(), stolen), remove(phone)],
    [resetIdentity(lib, ana, keys, office), remove(stolen)],
  ]) {
    const { record } = nextVersion(lib, head(), byPerson(ana), ops)
    put(recordPath(record), recordFileBytes(record))
  }
  await sync()
  // No kit is opened here: the sync alone has to choose between the two resets.
  const owner = memberById(loadChain(TEAM).at(-1)!, ana.memberId)!
  assert.equal(owner.identity.personId, keys.personId)
  // Had the thief's version left a trace, the phone would be listed here as well.
  const removed = owner.devices.filter(({ revokedIn }) => revokedIn !== null)
  assert.deepEqual(
    removed.map(({ deviceId }) => deviceId),
    [stolen.deviceId],
  )
})

/** The list that somebody comes to who sees the folder for the first time. */
async function headOfNewcomer(root: string, lib: LibraryContext): Promise<string> {
  const files = readdirSync(join(root, 'record')).map((name) => ({
    path: `record/${name}`,
    read: async () => readFileSync(join(root, 'record', name)),
  }))
  // With no device and no held chain, nothing remembered on this computer can sway the result. A
  // fork settled only in the local database would give another hash here.
  const { chain } = await advanceChain({ lib, deviceId: null, held: [], files })
  return versionHash(chain.at(-1)!)
}
