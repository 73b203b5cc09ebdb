/*
 * Runs recovery kits and key replacement against real temporary folders, with computers and
 * members played by helpers. Some cases go through whole flows with openTestFolders, where
 * turnBack switches to the computer that a setup belongs to. Others use openTestFolder and sign
 * changes to the member list themselves, to reach states that the flows would hardly produce.
 * State is shared through the database and the folder, so the order of syncs matters: what one
 * computer signed counts for another only after its next pass. Results are mostly read from the
 * newest member list stored here and from the issues that a pass returns.
 */
import assert from 'node:assert/strict'
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createFolder } from '../../library/folders.ts'
import { getDb } from '../../storage/database.ts'
import { getIdentityStatus, markIdentityKnown } from '../../storage/identity.ts'
import { writeSetting } from '../../storage/settingRows.ts'
import { waitingCount } from '../changes/items/outbox.ts'
import { SharedFolder } from '../folder/sharedFolder.ts'
import { newPersonKeys } from '../format/keys.ts'
import { makeRecoveryKit } from '../format/kits.ts'
import { requestPath } from '../format/layout.ts'
import { recordFileBytes, recordPath } from '../format/records.ts'
import { LocationError } from '../host.ts'
import { approvingDeviceOf, identityRetired } from '../members/record.ts'
import { attachPc, byPc, newPc, nextVersion, resetIdentity } from '../members/testTeam.ts'
import { openTestFolder, TEAM } from '../pages/testFolder.ts'
import { syncLibrary } from '../pass.ts'
import { heldDeviceId, loadDeviceKeys } from '../store/deviceKeys.ts'
import { listIssues } from '../store/issues.ts'
import { noteRemovedHere } from '../store/lostComputers.ts'
import { noteKeysMade } from '../store/newKeys.ts'
import { hasPendingKit, takePendingKit } from '../store/pendingKit.ts'
import { heldPersonId, savePersonKeys } from '../store/personKeys.ts'
import { loadChain } from '../store/records.ts'
import { getSyncRow, updateSyncRow } from '../store/syncRow.ts'
import { dismissIssue } from './folders.ts'
import { makeNewRecoveryKit, takeApprovingRoleWithKit } from './kits.ts'
import { handApprovingRole } from './memberActions.ts'
import { rejoinWithNewKeys } from './rejoin.ts'
import { restoreFromRecoveryKit } from './restore.ts'
import { openTestFolders } from './testLibraries.ts'

/** The folder takes nothing until it is told to. */
function failWrites(t: TestContext, root: string) {
  // Fetched before the mock is in place, because a lookup inside the replacement would find the
  // replacement itself and recurse without end.
  const { write } = SharedFolder.prototype
  const { mock } = t.mock.method(
    SharedFolder.prototype,
    'write',
    function (this: SharedFolder, ...args: Parameters<typeof write>) {
      // The prototype is patched, so every SharedFolder instance comes through here; the root
      // decides which library fails, and the others go on writing.
      if (this.root === root) throw new LocationError('io', 'The disk is full.')
      return write.apply(this, args)
    },
  )
  // Restoring in the middle of a test lets the same folder work again, as if the disk had room
  // once more.
  return () => mock.restore()
}

/**
 * Reads the list as this computer has stored it, not what lies in the folder. It counts on a chain
 * with at least one record, and on the owner being its first member.
 */
const ownerOf = (libraryId: string) => loadChain(libraryId).at(-1)!.members[0]

test('another kit opens the same keys, a new identity goes into every library', async (t) => {
  const { share } = await openTestFolders(t)
  const { id } = await share('A')
  const first = takePendingKit()!
  // Without newIdentity and with no replacement begun, the kit is built from the keys held here:
  // the same person, under a freshly made code.
  const copy = await makeNewRecoveryKit()
  assert.equal(copy.file.personId, first.file.personId)
  assert.notEqual(copy.code, first.code)

  const { file } = await makeNewRecoveryKit({ newIdentity: true })
  assert.notEqual(file.personId, first.file.personId)
  assert.deepEqual([ownerOf(id).identity.personId, heldPersonId()], [file.personId, file.personId])
  // Replacing goes through every sync row, so this library is told as well, not just the one
  // shared above.
  assert.equal(ownerOf('local').identity.personId, file.personId)
  // The kit is pending only while the keys are being replaced; once it is returned with the
  // answer, nothing is left to hand over.
  assert.equal(hasPendingKit(), false)
})

test('a library that is out of reach gets the new keys with its next pass', async (t) => {
  const { share } = await openTestFolders(t)
  const [a, b] = [await share('A'), await share('B')]
  const before = heldPersonId()
  // tellLibrary catches and logs an error for each library on its own, so B's failure neither
  // rejects the call nor keeps A from being told.
  const repair = failWrites(t, b.root)
  const { file } = await makeNewRecoveryKit({ newIdentity: true })
  assert.deepEqual(
    [ownerOf(a.id).identity.personId, heldPersonId()],
    [file.personId, file.personId],
  )
  // B's list still names the old keys although this computer already holds the new ones.
  assert.equal(ownerOf(b.id).identity.personId, before)
  // It still waits to be saved, and further ones are for the same keys.
  assert.ok(getIdentityStatus().needsKitConfirmation)
  // The first replacement is complete here, B or not, so this call copies the held keys and
  // doesn't make a third set.
  assert.equal((await makeNewRecoveryKit()).file.personId, file.personId)

  repair()
  await syncLibrary(b.id)
  assert.equal(ownerOf(b.id).identity.personId, file.personId)
})

test('who was removed from a library whose folder has gone can replace their keys', async (t) => {
  const { root, ana, dan, danPc, lib, put, sign, sync } = await openTestFolder(t)
  savePersonKeys(ana.keys)
  markIdentityKnown('team-library')
  const { memberId } = dan
  // Dan has to own the library first, so that his computer can sign Ana's removal in the next
  // version.
  const handedOver = sign([
    { type: 'set-role', memberId, role: 'owner' },
    { type: 'transfer', memberId },
  ])
  const remove = { type: 'remove-member', memberId: ana.memberId } as const
  const { record } = nextVersion(lib, handedOver, byPc(danPc.keys), [remove])
  put(recordPath(record), recordFileBytes(record))
  assert.deepEqual(await sync(), ['removed'])
  // The folder goes after the removal was read, so this computer knows that it is out. Replacing
  // the keys must not fail over a folder that can no longer be opened.
  rmSync(root, { recursive: true })
  const { file } = await makeNewRecoveryKit({ newIdentity: true })
  assert.equal(heldPersonId(), file.personId)
})

test('former keys sign for new ones where a lost computer approves, and put it out', async (t) => {
  const { ana, lib, pc, sign, sync } = await openTestFolder(t)
  savePersonKeys(ana.keys)
  markIdentityKnown('team-library')
  const desk = newPc()
  sign([attachPc(lib, ana, desk), { type: 'hand-approving', deviceId: desk.deviceId }])
  await sync()
  // The desk holds the approving role and is now noted as lost here, which the next pass reports
  // but doesn't resolve by itself.
  noteRemovedHere([desk.deviceId])
  assert.deepEqual(await sync(), ['lost-pc'])

  const { file, newKitFor, oldKitFor } = await makeNewRecoveryKit({ newIdentity: true })
  const head = loadChain(TEAM).at(-1)!
  const [owner] = head.members
  // Making new keys did two more things: the role came back to this computer, and the desk, second
  // in the owner's devices, was revoked as lost.
  assert.deepEqual([approvingDeviceOf(head), owner.identity.personId], [pc.deviceId, file.personId])
  assert.equal(owner.devices[1].revokedAsLost, true)
  // The list now names the new keys, which the lost desk never had, so they aren't retired and no
  // library needs the old kit.
  assert.deepEqual([identityRetired(owner), newKitFor, oldKitFor], [false, ['Team'], []])
})

test('a computer that only somebody else calls lost keeps its role until the kit takes it, or it is found', async (t) => {
  const { ana, lib, sign, sync } = await openTestFolder(t)
  const desk = newPc()
  sign([attachPc(lib, ana, desk), { type: 'hand-approving', deviceId: desk.deviceId }])
  // Written directly, since noteRemovedHere would record a loss noted on this computer, and here
  // the word comes from others.
  writeSetting('internal:lostComputers', { [desk.deviceId]: 'others' })
  assert.deepEqual(await sync(), ['lost-pc'])
  const [{ message, detail }] = listIssues(TEAM).filter(({ code }) => code === 'lost-pc')
  assert.match(message, /Make this computer the approving computer there with your kit/)
  assert.equal(detail, 'others')
  // Dismissing the issue for this device says that it was found, so the next pass has nothing to
  // report.
  dismissIssue(TEAM, 'lost-pc', desk.deviceId)
  assert.deepEqual(await sync(), [])
})

for (const here of [true, false]) {
  test(`the approving computer tells a library that knows only older keys again: made ${here ? 'here' : 'elsewhere'}`, async (t) => {
    const { ana, lib, pc, sign, sync } = await openTestFolder(t)
    const [office, older, newer] = [newPc(), newPersonKeys(), newPersonKeys()]
    sign([attachPc(lib, ana, office, pc)])
    sign([resetIdentity(lib, ana, older, office)])
    savePersonKeys(newer)
    // A second ahead, so that these keys count as later than the older ones signed into the list
    // just before.
    const madeAt = new Date(Date.now() + 1000).toISOString()
    noteKeysMade({ personId: newer.personId, madeAt, here })
    await sync()
    assert.equal(ownerOf(TEAM).identity.personId, newer.personId)
  })
}

test('who came in with a kit that was stolen since gets and gives no new keys unasked', async (t) => {
  const desk = await openTestFolders(t)
  const { id, root } = await desk.share('A')
  const deskId = heldDeviceId()!
  const stolen = takePendingKit()!
  const other = await openTestFolders(t)
  // From here two computers hold the same person keys: the desk that made the kit, and the one
  // that came in with it.
  await restoreFromRecoveryKit({ location: root, kit: stolen })
  await handApprovingRole(id, deskId)
  const otherId = heldDeviceId()!

  // The desk replaces the keys. The other computer must still hold the old ones after its own
  // pass, and then makes different new ones.
  desk.turnBack()
  const { file } = await makeNewRecoveryKit({ newIdentity: true })
  await syncLibrary(id)
  other.turnBack()
  await syncLibrary(id)
  assert.equal(heldPersonId(), stolen.file.personId)
  const others = await makeNewRecoveryKit({ newIdentity: true })

  desk.turnBack()
  const codes = (await syncLibrary(id))!.issues.map(({ code }) => code)
  assert.ok(codes.includes('doubtful-pc') && codes.includes('join-request'))
  assert.deepEqual([ownerOf(id).identity.personId, heldPersonId()], [file.personId, file.personId])
  // Dismissing the doubt is the person's word that the other computer is theirs. Until then its
  // keys stay out of the list; the pass after it takes them in.
  dismissIssue(id, 'doubtful-pc', otherId)
  await syncLibrary(id)
  assert.equal(ownerOf(id).identity.personId, others.file.personId)
})

test('somebody else’s library hears of new keys once a lost computer is out', async (t) => {
  const { root, ana, dan, danPc, lib, put, sign, sync } = await openTestFolder(t)
  savePersonKeys(ana.keys)
  markIdentityKnown('team-library')
  const [laptop, { memberId }] = [newPc(), dan]
  const handedOver = sign([
    attachPc(lib, ana, laptop),
    { type: 'set-role', memberId, role: 'owner' },
    { type: 'transfer', memberId },
  ])
  await sync()
  noteRemovedHere([laptop.deviceId])
  await makeNewRecoveryKit({ newIdentity: true })
  // A request lies under the id of the computer that asks. The id is looked up at each call.
  const hasAsked = () => existsSync(join(root, requestPath(heldDeviceId()!)))
  assert.equal(hasAsked(), false)

  // While the laptop is in the list, whoever has it could ask with the same old keys. Dan's
  // revoking it is what lets the request go out.
  const remove = { type: 'revoke-device', deviceId: laptop.deviceId } as const
  const { record } = nextVersion(lib, handedOver, byPc(danPc.keys), [remove])
  put(recordPath(record), recordFileBytes(record))
  assert.deepEqual(await sync(), [])
  assert.equal(hasAsked(), true)
})

test('without the keys that a library knows, only their kit helps there', async (t) => {
  const { ana, lib, sign, sync } = await openTestFolder(t)
  markIdentityKnown('team-library')
  const desk = newPc()
  sign([attachPc(lib, ana, desk), { type: 'hand-approving', deviceId: desk.deviceId }])
  await sync()
  const { newKitFor, oldKitFor } = await makeNewRecoveryKit({ newIdentity: true })
  // Ana's keys were never saved here and the desk approves, so nothing on this computer can sign
  // for her: the library is listed under the old kit.
  assert.deepEqual([newKitFor, oldKitFor], [[], ['Team']])
  await takeApprovingRoleWithKit(TEAM, makeRecoveryKit(ana.keys, 'Ana'))
  assert.equal(ownerOf(TEAM).identity.personId, heldPersonId())
})

test('whoever has said that a new kit is theirs isn’t asked in another library', async (t) => {
  const desk = await openTestFolders(t)
  const libraries = [await desk.share('A'), await desk.share('B'), await desk.share('C')]
  const kit = takePendingKit()!
  await openTestFolders(t)
  for (const { root } of libraries) await restoreFromRecoveryKit({ location: root, kit })
  const { file } = await makeNewRecoveryKit({ newIdentity: true })
  desk.turnBack()
  const isAsked = async ({ id }: { id: string }) =>
    (await syncLibrary(id))!.issues.some(({ code }) => code === 'new-kit-elsewhere')
  const [a, b, c] = libraries
  assert.deepEqual([await isAsked(a), await isAsked(b)], [true, true])
  // One answer covers these keys everywhere: B stops asking, and C, which had no pass before,
  // never starts.
  dismissIssue(a.id, 'new-kit-elsewhere', file.personId)
  assert.deepEqual([await isAsked(a), await isAsked(b), await isAsked(c)], [false, false, false])
})

test('a copied computer comes back with new keys, also when that stops half-way', async (t) => {
  const { share } = await openTestFolders(t)
  const [a, b] = [await share('A'), await share('B')]
  const kit = takePendingKit()!
  const old = loadDeviceKeys()!.deviceId
  for (const { id } of [a, b]) updateSyncRow(id, { stopped: 'clone' })

  // Nothing is lost by a kit that is missing, wrong or doesn't open.
  await assert.rejects(rejoinWithNewKeys(), { code: 'KIT_NEEDED' })
  // Changes the first character whatever it is: a code starting with A gets B, one starting with K
  // gets A. The kit is well formed but doesn't open.
  const mistyped = {
    ...kit,
    code: kit.code.replace(/^./, (letter) => (letter === 'A' ? 'B' : 'A')),
  }
  await assert.rejects(rejoinWithNewKeys(mistyped), { code: 'BAD_KIT' })
  assert.equal(loadDeviceKeys()!.deviceId, old)

  const repair = failWrites(t, b.root)
  await assert.rejects(rejoinWithNewKeys(kit), { code: 'OFFLINE' })
  repair()
  const now = loadDeviceKeys()!.deviceId
  const answers = await rejoinWithNewKeys(kit)
  // A was finished in the first attempt, so the second has just B left, and it goes on with the
  // device keys made then instead of making more.
  assert.deepEqual(
    answers.map(({ libraryId }) => libraryId),
    [b.id],
  )
  assert.equal(loadDeviceKeys()!.deviceId, now)
  for (const { id } of [a, b]) {
    // Each list shows the old computer revoked in version 2 and the new one active, so the
    // repeated attempt added no third device.
    const devices = ownerOf(id).devices.map(({ deviceId, revokedIn }) => [deviceId, revokedIn])
    assert.deepEqual(devices, [
      [old, 2],
      [now, null],
    ])
    assert.deepEqual((await syncLibrary(id))!.issues, [])
    assert.equal(getSyncRow(id)!.stopped, null)
  }
})

for (const [role, waiting] of [
  ['editor', 1],
  ['reader', 0],
] as const) {
  test(`a computer whose lines never came back sends what it may under new keys: ${role}`, async (t) => {
    const { root, ana, dan, sign, sync } = await openTestFolder(t)
    createFolder({ name: 'a', parentId: null }, TEAM)
    await sync()
    const { memberId } = dan
    sign([
      { type: 'set-role', memberId, role: 'owner' },
      { type: 'transfer', memberId },
      { type: 'set-role', memberId: ana.memberId, role },
    ])
    await sync()
    rmSync(join(root, 'pages'), { recursive: true })
    // With the pages and the notes of what was sent gone, the folder made above survives just in
    // the library itself and has to be queued anew: one change for an editor, none for a reader,
    // who may not send.
    getDb().exec('DELETE FROM sync_signed; DELETE FROM sync_own_pages')
    updateSyncRow(TEAM, { seq: 0, stopped: 'clone' })
    await rejoinWithNewKeys()
    assert.equal(waitingCount(getDb(), TEAM), waiting)
  })
}

test('a copied computer gets on when a lost one has retired its kit', async (t) => {
  const { ana, lib, pc, sign, sync } = await openTestFolder(t)
  savePersonKeys(ana.keys)
  const lost = newPc()
  sign([attachPc(lib, ana, lost)])
  await sync()
  updateSyncRow(TEAM, { stopped: 'clone' })
  // While the kit serves, it is the way back.
  await assert.rejects(makeNewRecoveryKit({ newIdentity: true }), { code: 'STOPPED' })

  // Revoking the lost computer retires the keys it shares with this one, so assertNoKitServes no
  // longer refuses.
  sign([{ type: 'revoke-device', deviceId: lost.deviceId }])
  await sync()
  // No newIdentity is needed: a plain request for a copy finds the keys retired and replaces them.
  const kit = await makeNewRecoveryKit()
  await rejoinWithNewKeys(kit)
  const { deviceId } = loadDeviceKeys()!
  assert.notEqual(deviceId, pc.deviceId)
  assert.equal(approvingDeviceOf(loadChain(TEAM).at(-1)!), deviceId)
})
