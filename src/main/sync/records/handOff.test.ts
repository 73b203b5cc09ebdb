/*
 * Runs sync passes over test folders to check how a person's keys travel between computers in
 * sealed files. Some tests put a hand-off in the folder and look at which keys are held after the
 * pass; another looks at the files that a pass has written and for whom. Further libraries are
 * saved straight to the store, because what they say of a computer decides whether keys may go to
 * it or come from it.
 */
import assert from 'node:assert/strict'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { writeSetting } from '../../storage/settingRows.ts'
import { inviteLine } from '../flows/invite.ts'
import { joinLibrary } from '../flows/join.ts'
import { approveRequest } from '../flows/requests.ts'
import { openTestFolders } from '../flows/testLibraries.ts'
import { canonicalBytes } from '../format/canonical.ts'
import { sealTo, signValue } from '../format/crypto.ts'
import { type DeviceKeys, FORMAT, type PersonKeys } from '../format/ids.ts'
import { newPersonKeys, personKeysText } from '../format/keys.ts'
import { handoffPath } from '../format/layout.ts'
import {
  attachPc,
  byPc,
  foundLibrary,
  newPc,
  nextVersion,
  resetIdentity,
  type TestPerson,
} from '../members/testTeam.ts'
import { onRead, openTestFolder } from '../pages/testFolder.ts'
import { syncLibrary } from '../pass.ts'
import { heldDeviceId } from '../store/deviceKeys.ts'
import { heldKeysMade } from '../store/newKeys.ts'
import { heldPersonId, loadPersonKeys, savePersonKeys } from '../store/personKeys.ts'
import { saveChain } from '../store/records.ts'
import { deleteSyncState, insertSyncRow } from '../store/syncRow.ts'
import { noteJoined, teamsOfOthers } from '../store/viewpoints.ts'

type HandOff = {
  lib: { libraryId: string }
  ana: TestPerson
  pc: DeviceKeys
  from: DeviceKeys
  keys: PersonKeys
  personId: string
}

/**
 * `personId` is given apart from `keys`, and `signer` apart from `from`, so that a file can claim
 * an identity that its sealed keys don't have, or name a sender who hasn't signed it.
 */
function handOff({ lib, ana, pc, from, keys, personId }: HandOff, signer = from): Uint8Array {
  const value = {
    format: FORMAT,
    kind: 'identity-handoff',
    libraryId: lib.libraryId,
    memberId: ana.memberId,
    voucherDeviceId: from.deviceId,
    deviceId: pc.deviceId,
    personId,
    sealed: sealTo(Buffer.from(personKeysText(keys)), pc.boxPublicKey),
    createdAt: '',
  }
  return canonicalBytes(signValue(value, signer.signPrivateKey))
}

test('a person’s keys are taken from their own computers alone, and no others for them', async (t) => {
  const { lib, ana, dan, pc, sign, put, sync } = await openTestFolder(t)
  const [own, copied] = [newPc(), newPc()]
  // Both computers enter the list alike, and then one is revoked, so the two differ in nothing but
  // being active.
  sign([attachPc(lib, ana, own), attachPc(lib, ana, copied)])
  sign([{ type: 'revoke-device', deviceId: copied.deviceId, asCopy: true }])

  // The file claims the listed identity in each case, so what gets it refused is its sender, its
  // signature or the sealed keys.
  async function taken(from: DeviceKeys, keys: PersonKeys, signer = from) {
    const { personId } = ana.keys
    put(
      handoffPath(from.deviceId, pc.deviceId),
      handOff({ lib, ana, pc, from, keys, personId }, signer),
    )
    await sync()
    return loadPersonKeys()
  }

  // Her name, and boxes that somebody else can open.
  const { boxPublicKey, boxPrivateKey } = newPersonKeys()
  const forged = { ...ana.keys, boxPublicKey, boxPrivateKey }
  // In turn: a sender who isn't among her computers, one that has been revoked, and an active one
  // whose file somebody else signed.
  assert.equal(await taken(dan.pcs[0], forged), null)
  assert.equal(await taken(copied, forged), null)
  assert.equal(await taken(own, forged, dan.pcs[0]), null)
  // Sender and signature are right here, but the opened keys have another `personId` than the
  // member's entry. The good file comes last, because once keys are held, a null result could no
  // longer show a refusal.
  assert.equal(await taken(own, newPersonKeys()), null)
  assert.equal(personKeysText((await taken(own, ana.keys))!), personKeysText(ana.keys))
})

test('with the keys, a computer hears which teams aren’t its person’s own', async (t) => {
  const desk = await openTestFolders(t)
  const { id, root } = await desk.share('Letters')
  const invite = inviteLine(id)
  // Noted while the desk's store is in use, before the office has one, so the office can learn of
  // the choir only from the desk.
  noteJoined('choir', true)
  const office = await openTestFolders(t)
  await joinLibrary({ location: root, invite, alreadyMember: true })
  // Read before turning back to the desk, whose own id would be returned afterwards.
  const deviceId = heldDeviceId()!
  desk.turnBack()
  await syncLibrary(id)
  await approveRequest(id, deviceId, { asMine: true })
  office.turnBack()
  await syncLibrary(id)
  assert.deepEqual(teamsOfOthers(), ['choir'])
})

test('nobody gets the keys who is in a library together with a lost computer', async (t) => {
  const { root, lib, ana, pc, sign, sync } = await openTestFolder(t)
  savePersonKeys(ana.keys)
  const [office, laptop] = [newPc(), newPc()]
  // Runs a pass first, since that both writes missing files and removes those whose receiver is no
  // longer wanted. The answer is for office and laptop, in this order.
  const handedTo = async () => {
    await sync()
    const files = readdirSync(join(root, 'vouchers')).filter((name) => name.includes('.identity.'))
    return [office, laptop].map(({ deviceId }) =>
      files.some((name) => name.includes(`-${deviceId}`)),
    )
  }
  sign([attachPc(lib, ana, office, pc)])
  assert.deepEqual(await handedTo(), [true, false])

  // In another library, the office stands beside the laptop, which has been lost.
  const other = foundLibrary(ana)
  const ops = [attachPc(other.lib, ana, office), attachPc(other.lib, ana, laptop)]
  const { record } = nextVersion(other.lib, other.first, byPc(pc), ops)
  insertSyncRow('other', other.lib.libraryId, null)
  saveChain('other', [other.first.record, record])
  // Standing beside the laptop changes nothing as long as it isn't marked as lost.
  assert.deepEqual(await handedTo(), [true, false])
  writeSetting('internal:lostComputers', { [laptop.deviceId]: 'others' })
  // The file written earlier has to go too, not just stay unwritten from now on.
  assert.deepEqual(await handedTo(), [false, false])

  deleteSyncState('other', null)
  assert.deepEqual(await handedTo(), [true, false])
  // Now the lost laptop is in this library itself, not revoked, so it gets nothing and the office
  // is held back again.
  sign([attachPc(lib, ana, laptop, pc)])
  assert.deepEqual(await handedTo(), [false, false])
})

test('new keys come through somebody else’s library only from who is in none of the person’s own', async (t) => {
  const { lib, ana, dan, pc, put, sign, sync } = await openTestFolder(t)
  savePersonKeys(ana.keys)
  const [from, keys] = [newPc(), newPersonKeys()]
  const { memberId } = dan
  sign([attachPc(lib, ana, from, pc)])
  sign([resetIdentity(lib, ana, keys, from)])
  // With the ownership passed to Dan, the library is no longer the person's own, which is when a
  // sender has to be looked up in their own libraries.
  sign([
    { type: 'set-role', memberId, role: 'owner' },
    { type: 'transfer', memberId },
  ])
  const { personId } = keys
  put(handoffPath(from.deviceId, pc.deviceId), handOff({ lib, ana, pc, from, keys, personId }))

  // There, this one hears as soon as the other is lost.
  const own = foundLibrary(ana)
  // Puts sender and receiver together in a library of the person's own, whose list still has the
  // former keys.
  const { record } = nextVersion(own.lib, own.first, byPc(pc), [attachPc(own.lib, ana, from)])
  insertSyncRow('own', own.lib.libraryId, null)
  saveChain('own', [own.first.record, record])
  await sync()
  assert.equal(heldPersonId(), ana.keys.personId)
  // The same file still lies in the folder: the next pass takes it once no library of the person's
  // own has the sender.
  deleteSyncState('own', null)
  await sync()
  assert.equal(heldPersonId(), personId)
  // Of these and others that a further library brings, the newer ones count.
  assert.notEqual(heldKeysMade(personId), null)
})

test('keys that another library brings meanwhile stay', async (t) => {
  const { lib, ana, pc, put, sign, sync } = await openTestFolder(t)
  const [from, others] = [newPc(), newPersonKeys()]
  sign([attachPc(lib, ana, from, pc)])
  const path = handoffPath(from.deviceId, pc.deviceId)
  const { keys } = ana
  const file = Buffer.from(handOff({ lib, ana, pc, from, keys, personId: keys.personId }))
  put(path, file)
  // Saves other keys in the middle of the pass, after it has noted that none are held and before
  // it opens the file. The file itself is good, so only the second look at the held keys, just
  // before saving, keeps it from replacing them.
  onRead(t, path, async () => {
    savePersonKeys(others)
    return file
  })
  await sync()
  assert.equal(heldPersonId(), others.personId)
})
