import assert from 'node:assert/strict'
import {
  cpSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { dataFolder } from '../../dataFolder.ts'
import {
  createBlock,
  getBlocks,
  getBlockVersions,
  updateBlock,
} from '../../library/blocks/blocks.ts'
import { removeLibraryFromThisPc } from '../../library/removeLibrary.ts'
import { getIdentityStatus } from '../../storage/identity.ts'
import { createLibrary, getLibrary } from '../../storage/libraries.ts'
import { getSyncStatus } from '../answers/syncStatus.ts'
import { SharedFolder } from '../folder/sharedFolder.ts'
import { newPersonKeys } from '../format/keys.ts'
import { makeRecoveryKit } from '../format/kits.ts'
import { LocationError } from '../host.ts'
import { syncLibrary } from '../pass.ts'
import { heldDeviceId, loadDeviceKeys } from '../store/deviceKeys.ts'
import { takePendingKit } from '../store/pendingKit.ts'
import { loadChain } from '../store/records.ts'
import { getSyncRow } from '../store/syncRow.ts'
import { connectLibrary } from './connect.ts'
import { finishResync, resyncLibrary } from './folders.ts'
import { inviteLine, parseInvite } from './invite.ts'
import { joinLibrary } from './join.ts'
import { makeNewRecoveryKit } from './kits.ts'
import { stopSyncingHere } from './leave.ts'
import { removeMember, revokeDevices } from './memberActions.ts'
import { approveRequest } from './requests.ts'
import { restoreFromRecoveryKit } from './restore.ts'
import { openTestFolders } from './testLibraries.ts'

const SYNC_ID = '0b1c2d3e-4f50-4617-8293-a4b5c6d7e8f9'
const CODE = 'AAAA 1111 BBBB 2222 CCCC 3333 DDDD 4444'

test('an invite is read however a letter has broken it, and refused when it isn’t one', () => {
  const line = `brindlewick-library: ${SYNC_ID} ${CODE} "The "new" one"`
  const invite = { libraryId: SYNC_ID, code: CODE, name: 'The "new" one' }
  assert.deepEqual(parseInvite(line), invite)
  assert.deepEqual(parseInvite(`\n  ${line} \n`), invite)
  for (const code of [CODE.replace(' ', '\t'), CODE.replaceAll(' ', '')]) {
    assert.equal(parseInvite(line.replace(CODE, code)).name, invite.name)
  }
  for (const wrong of [
    line.replace(' ', '').replace('-library', ''),
    line.replace(CODE, CODE.toLowerCase()),
    line.replace('1111 ', '1111  '),
    line.replace(SYNC_ID, SYNC_ID.slice(1)),
    line.replaceAll('"', ''),
  ]) {
    assert.throws(() => parseInvite(wrong), { code: 'BAD_INVITE' }, wrong)
  }
})

test('a computer that takes a library off and joins it again goes on as the one it was', async (t) => {
  const { share, newFolder } = await openTestFolders(t)
  const { id, root } = await share('Team')
  const write = (content: string) => createBlock({ type: 'Task', name: content, content }, id)
  const { id: blockId } = write('one')
  await syncLibrary(id)
  updateBlock(blockId, { content: 'two' }, id)
  await syncLibrary(id)
  const { seq } = getSyncRow(id)!
  const invite = inviteLine(id)
  await removeLibraryFromThisPc(id)

  // Its own pages haven't come down yet. Until they have, it writes nothing.
  const deviceId = loadDeviceKeys()!.deviceId
  const [pages, elsewhere] = [join(root, 'pages', deviceId), join(newFolder('late'), 'pages')]
  renameSync(pages, elsewhere)
  await joinLibrary({ location: root, invite, alreadyMember: true })
  const issues = () => getSyncStatus(id).issues.map(({ code }) => code)
  assert.deepEqual([issues(), getSyncRow(id)!.seq, getBlocks([id])], [['gap'], 0, []])
  write('three')
  await syncLibrary(id)
  assert.equal(getSyncRow(id)!.seq, 0)

  renameSync(elsewhere, pages)
  await syncLibrary(id)
  assert.deepEqual(
    getBlocks([id])
      .map(({ content }) => content)
      .sort(),
    ['three', 'two'],
  )
  await syncLibrary(id)
  assert.deepEqual(issues(), [])
  assert.ok(getSyncRow(id)!.seq > seq)
})

test('whoever joins again before their first lines were sent doesn’t wait for them', async (t) => {
  const { newFolder } = await openTestFolders(t)
  const root = newFolder('own')
  await connectLibrary('local', root)
  const { seq } = getSyncRow('local')!
  rmSync(join(root, 'pages'), { recursive: true })
  await joinLibrary({ location: root, alreadyMember: true })
  assert.deepEqual(getSyncStatus('local').issues, [])
  assert.ok(getSyncRow('local')!.seq >= seq)
})

test('the folder above or in a library’s leads to it, and above several to the one of the invite', async (t) => {
  const { newFolder, share } = await openTestFolders(t)
  const above = newFolder('cloud')
  const root = join(above, 'Brindlewick')
  mkdirSync(root)
  await connectLibrary('local', root)
  mkdirSync(join(above, 'Photos'))
  for (const location of [above, join(root, 'pages')]) {
    await joinLibrary({ location, alreadyMember: true })
    assert.equal(getLibrary('local')?.location, root)
    await stopSyncingHere('local')
  }

  const team = await share('Team')
  const invite = inviteLine(team.id)
  const elsewhere = inviteLine((await share('Elsewhere')).id)
  await removeLibraryFromThisPc(team.id)
  const place = join(above, 'Team')
  renameSync(team.root, place)
  mkdirSync(join(above, 'Damaged'))
  writeFileSync(join(above, 'Damaged', 'library.json'), '{')
  const joining = { location: above, alreadyMember: true }
  const several = { code: 'FOLDER_EMPTY', message: /^There are several libraries/ }
  await assert.rejects(joinLibrary(joining), several)
  await assert.rejects(joinLibrary({ ...joining, invite: elsewhere }), /still be bringing it/)
  await joinLibrary({ ...joining, invite })
  assert.equal(getLibrary(team.id)?.location, place)

  cpSync(place, join(above, 'Copy'), { recursive: true })
  await assert.rejects(joinLibrary({ ...joining, invite }), several)
})

test('a folder that can’t be joined leaves everything as it was', async (t) => {
  const { share, newFolder } = await openTestFolders(t)
  const { id, root } = await share('Team')
  const invite = inviteLine(id)
  const others = inviteLine((await share('Other')).id)
  const input = { location: root, invite, alreadyMember: true }
  await assert.rejects(joinLibrary(input), { code: 'ALREADY_SHARED' })
  await removeLibraryFromThisPc(id)
  for (const [code, changes] of [
    ['FOLDER_EMPTY', { location: newFolder('empty') }],
    ['OFFLINE', { location: join(root, 'gone') }],
    ['OFFLINE', { location: 'relative' }],
    ['BAD_INVITE', { invite: 'x' }],
    ['BAD_INVITE', { invite: undefined }],
    [undefined, { invite: others }],
    ['INVITE_MISMATCH', { invite: invite.replace(/ [0-9A-F]{4} /, ' 0000 ') }],
  ] as const) {
    await assert.rejects(joinLibrary({ ...input, ...changes }), (error: { code?: string }) => {
      assert.equal(error.code, code)
      return true
    })
  }
  t.mock.method(SharedFolder.prototype, 'write', async () => {
    throw new LocationError('io', 'The disk is full.')
  })
  await assert.rejects(joinLibrary(input), { code: 'OFFLINE' })
  assert.equal(getLibrary(id), null)
})

test('the kit brings the primary owner back at once, another person’s kit nobody', async (t) => {
  const { share } = await openTestFolders(t)
  const { id, root } = await share('Team')
  const invite = inviteLine(id)
  createBlock({ type: 'Task', name: 'a', content: 'a' }, id)
  await syncLibrary(id)
  const restoring = { location: root, kit: suppliedKit() }

  await openTestFolders(t)
  assert.equal((await restoreFromRecoveryKit(restoring)).approved, true)
  assert.deepEqual([getSyncStatus(id).approving, getBlocks([id]).length], [true, 1])

  await openTestFolders(t)
  createLibrary({ name: 'Own' })
  const wrong = { location: root, kit: suppliedKit() }
  await assert.rejects(restoreFromRecoveryKit(wrong), { code: 'WRONG_KIT' })
  assert.equal(getLibrary(id), null)
  // Who has asked to join meanwhile goes on waiting for the answer.
  await joinLibrary({ location: root, invite, alreadyMember: false })
  await assert.rejects(restoreFromRecoveryKit(wrong), { code: 'WRONG_KIT' })
  assert.equal(getSyncStatus(id).waitingForApproval, true)
})

test('who came back on a member list that the others have dropped asks again', async (t) => {
  const { share, newFolder } = await openTestFolders(t)
  const { id, root } = await share('Team')
  const oldKit = suppliedKit()
  const { file, code } = await makeNewRecoveryKit({ newIdentity: true })
  // The change of the member list hasn't come down yet.
  const record = readdirSync(join(root, 'record')).find((name) => name.startsWith('000002'))!
  const [late, place] = [join(newFolder('late'), record), join(root, 'record', record)]
  renameSync(place, late)

  await openTestFolders(t)
  await restoreFromRecoveryKit({ location: root, kit: oldKit })
  renameSync(late, place)
  const { issues } = (await syncLibrary(id))!
  assert.ok(issues.some(({ code }) => code === 'stranded'))
  // The folder goes in the middle of the re-sync, and comes back.
  const { mock } = t.mock.method(SharedFolder.prototype, 'probe')
  const gone = async () => ({ ok: false, writable: false, message: '' }) as const
  mock.mockImplementationOnce(gone, 1)
  await resyncLibrary(id)
  assert.equal(getSyncStatus(id).waitingForApproval, false)
  await syncLibrary(id)
  await finishResync(id)
  const { member, waitingForApproval } = getSyncStatus(id)
  assert.deepEqual([member, waitingForApproval], [false, true])
  await restoreFromRecoveryKit({ location: root, kit: { file, code } })
  assert.deepEqual([getSyncStatus(id).approving, loadChain(id).length], [true, 3])
})

test('a computer that was revoked while it didn’t have the library gets new keys by itself', async (t) => {
  const { share } = await openTestFolders(t)
  const { id, root } = await share('Team')
  const [invite, kit, old] = [inviteLine(id), suppliedKit(), loadDeviceKeys()!.deviceId]
  const keys = readFileSync(join(dataFolder(), 'device-keys.enc'))
  await openTestFolders(t)
  await restoreFromRecoveryKit({ location: root, kit })
  await revokeDevices(id, [old], { asCopy: true })

  await openTestFolders(t)
  writeFileSync(join(dataFolder(), 'device-keys.enc'), keys)
  await joinLibrary({ location: root, invite, alreadyMember: true })
  assert.notEqual(loadDeviceKeys()!.deviceId, old)
  assert.equal(getSyncStatus(id).waitingForApproval, true)
})

test('a lost computer that is found comes back into all its libraries, with what was written on it', async (t) => {
  const { share, turnBack } = await openTestFolders(t)
  const libraries = [await share('A'), await share('B')]
  const kit = suppliedKit()
  const { deviceId } = loadDeviceKeys()!

  const desk = await openTestFolders(t)
  for (const { root } of libraries) await restoreFromRecoveryKit({ location: root, kit })
  await revokeDevices(libraries[0].id, [deviceId])
  const { file, code } = await makeNewRecoveryKit({ newIdentity: true })
  const syncAll = async () => {
    for (const { id } of libraries) await syncLibrary(id)
  }
  await syncAll()

  turnBack()
  for (const { id } of libraries) createBlock({ type: 'Task', name: 'late', content: 'late' }, id)
  await syncAll()
  for (const { id, root } of libraries) {
    assert.equal(getSyncStatus(id).member, false)
    await restoreFromRecoveryKit({ location: root, kit: { file, code } })
  }
  await syncAll()
  desk.turnBack()
  await syncAll()
  const texts = libraries.map(({ id }) => getBlocks([id]).map(({ content }) => content))
  assert.deepEqual(texts, [['late'], ['late']])
})

test('who has started to sync on two computers can stop on one, and join the other', async (t) => {
  const first = (await openTestFolders(t)).newFolder('first')
  await connectLibrary('local', first)

  const second = (await openTestFolders(t)).newFolder('second')
  await connectLibrary('local', second)
  const { id } = createBlock({ type: 'Task', name: 'A', content: 'one' })
  for (const content of ['two', 'one', 'three']) updateBlock(id, { content })
  await syncLibrary('local')
  const history = getBlockVersions(id)
  const joining = { location: first, alreadyMember: true }
  await assert.rejects(joinLibrary(joining), { status: 409, message: /already syncs/ })
  await stopSyncingHere('local')
  await joinLibrary(joining)
  assert.equal(getSyncStatus('local').waitingForApproval, true)
  await stopSyncingHere('local')
  // Its own folder is still there, too.
  await joinLibrary({ location: second, alreadyMember: true })
  assert.equal(getSyncStatus('local').approving, true)
  assert.deepEqual(getBlockVersions(id), history)
})

test('who asked to join and was never let in can begin a library of their own', async (t) => {
  const root = (await openTestFolders(t)).newFolder('Personal')
  await connectLibrary('local', root)

  const { newFolder } = await openTestFolders(t)
  // With another person's keys, the folder isn't theirs.
  const kit = makeRecoveryKit(newPersonKeys(), 'Eva')
  const joining = { location: root, alreadyMember: true }
  await assert.rejects(joinLibrary({ ...joining, kit }), { code: 'WRONG_KIT' })
  await joinLibrary(joining)
  assert.deepEqual([getIdentityStatus().exists, takePendingKit()], [true, null])
  // Their keys may still come with the answer: none are made meanwhile.
  const { id } = createLibrary({ name: 'Own' })
  const folder = newFolder('Own')
  await assert.rejects(connectLibrary(id, folder), { code: 'KEYS_AWAITED' })
  await stopSyncingHere('local')
  await connectLibrary(id, folder)
  assert.ok(takePendingKit())
})

test('who first gave another answer can say that they are new, unless their keys may still come', async (t) => {
  const desk = await openTestFolders(t)
  const [band, choir] = [await desk.share('Band'), await desk.share('Choir')].map(
    ({ id, root }) => ({ id, asking: { location: root, invite: inviteLine(id) } }),
  )
  const bob = await openTestFolders(t)
  await joinLibrary({ ...band.asking, alreadyMember: true })
  await assert.rejects(joinLibrary({ ...choir.asking, alreadyMember: false }), {
    code: 'KEYS_AWAITED',
    message: /to join Band as another of yours/,
  })
  await joinLibrary({ ...band.asking, alreadyMember: true, lostEveryPc: true })
  await joinLibrary({ ...band.asking, alreadyMember: true })
  await joinLibrary({ ...band.asking, alreadyMember: false })
  await joinLibrary({ ...choir.asking, alreadyMember: false })
  const deviceId = heldDeviceId()!
  desk.turnBack()
  for (const { id } of [band, choir]) {
    await syncLibrary(id)
    await approveRequest(id, deviceId, { displayName: 'Bob', role: 'editor' })
  }
  bob.turnBack()
  for (const { id } of [band, choir]) assert.equal((await syncLibrary(id))!.member, true)
})

function suppliedKit() {
  const { file, code } = takePendingKit()!
  return { file, code }
}

test('who was removed together with their lost computer comes back as somebody new', async (t) => {
  const desk = await openTestFolders(t)
  const { id, root } = await desk.share('Band')
  const invite = inviteLine(id)
  const bob = await openTestFolders(t)
  await joinLibrary({ location: root, invite, alreadyMember: false })
  const lostId = heldDeviceId()!
  desk.turnBack()
  await syncLibrary(id)
  await approveRequest(id, lostId, { displayName: 'Bob', role: 'editor' })
  const { memberId } = loadChain(id).at(-1)!.members[1]
  await revokeDevices(id, [lostId])
  await removeMember(id, memberId)

  bob.turnBack()
  await syncLibrary(id)
  await removeLibraryFromThisPc(id)
  await joinLibrary({ location: root, invite, alreadyMember: true, lostEveryPc: true })
  const newId = heldDeviceId()!
  desk.turnBack()
  await syncLibrary(id)
  await approveRequest(id, newId, { displayName: 'Bob', role: 'editor' })
  bob.turnBack()
  assert.equal((await syncLibrary(id))!.member, true)
})
