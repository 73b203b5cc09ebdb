import assert from 'node:assert/strict'
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createFolder } from '../../library/folders.ts'
import { getLibrary } from '../../storage/libraries.ts'
import { getSyncStatus } from '../answers/syncStatus.ts'
import { removeMember, setMemberRole, updateRecord } from '../flows/memberActions.ts'
import { SharedFolder } from '../folder/sharedFolder.ts'
import { canonicalBytes } from '../format/canonical.ts'
import { hashHex, signValue } from '../format/crypto.ts'
import { devicePublic, FORMAT, identityPublic } from '../format/ids.ts'
import { newPersonKeys } from '../format/keys.ts'
import { LIBRARY_FILE, pagePath, recordFileName, requestPath } from '../format/layout.ts'
import { makeCertificate } from '../format/proofs.ts'
import { recordFileBytes, recordPath, versionHash } from '../format/records.ts'
import { makeRequest } from '../format/requests.ts'
import { LocationError } from '../host.ts'
import { memberById } from '../members/record.ts'
import {
  addMember,
  attachPc,
  byPc,
  byPerson,
  foundLibrary,
  newPc,
  newPerson,
  nextVersion,
} from '../members/testTeam.ts'
import { onRead, openTestFolder, TEAM } from '../pages/testFolder.ts'
import { clearIssue, listIssues } from '../store/issues.ts'
import { loadChain } from '../store/records.ts'
import { updateSyncRow } from '../store/syncRow.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { listDeletedLibraries } from './deletedLibraries.ts'

const filesIn = (root: string) =>
  readdirSync(root, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))

function makeFolderOf(file: string) {
  rmSync(file)
  mkdirSync(file)
}

test('a folder whose files were deleted, changed or replaced gets the right ones again', async (t) => {
  const { root, sync } = await openTestFolder(t)
  assert.deepEqual(await sync(), [])
  const library = join(root, LIBRARY_FILE)
  const record = join(root, recordPath(loadChain(TEAM)[0]))
  const before = [library, record].map((path) => readFileSync(path))
  for (const [issue, spoil] of [
    ['record-own-missing', () => rmSync(record)],
    ['record-decoy', () => writeFileSync(record, '{}')],
    ['record-decoy', () => writeFileSync(record, Buffer.alloc(17 * 1024 * 1024))],
    ['library-decoy', () => writeFileSync(library, '{}')],
    ['record-own-missing', () => [record, library].forEach(makeFolderOf)],
    ['library-decoy', () => writeFileSync(library, Buffer.alloc(100_000))],
  ] as const) {
    spoil()
    assert.ok((await sync()).includes(issue), issue)
    assert.deepEqual(
      [library, record].map((path) => readFileSync(path)),
      before,
    )
  }
  const left = await sync()
  assert.deepEqual(
    left.filter((code) => code.startsWith('record-')),
    [],
    'what was put right is over',
  )
  for (const path of filesIn(root)) rmSync(path)
  assert.ok((await sync()).includes('folder-emptied'))
  assert.deepEqual(readFileSync(library), before[0])
})

function fileOfAnother(): Uint8Array {
  const eva = newPerson()
  const { lib } = foundLibrary(eva)
  const other = { format: FORMAT, kind: 'library', createdAt: '', minReader: 1, ...lib }
  return canonicalBytes(signValue(other, eva.keys.signPrivateKey))
}

test('nobody is told to put somebody out of the folder who may be in the team', async (t) => {
  const { lib, dan, sign, sync } = await openTestFolder(t)
  const told = () =>
    listIssues(TEAM).flatMap(({ code, detail, message }) =>
      code === 'removal-share'
        ? [detail, /^You removed Ben, but somebody called Ben/.test(message)]
        : [],
    )
  const again = newPerson()
  sign([addMember(lib, again, 'reader')])
  await sync()
  await removeMember(TEAM, dan.memberId)
  assert.deepEqual(told(), ['one-name', true])
  await removeMember(TEAM, again.memberId)
  await sync()
  assert.deepEqual(told(), [null, false, null, false])
})

test('two libraries in one folder take turns less and less often, until one has gone', async (t) => {
  let now = Date.now()
  const { root, sync } = await openTestFolder(t, () => new Date(now))
  await sync()
  const path = join(root, LIBRARY_FILE)
  const own = readFileSync(path, 'utf8')
  let puts = 0
  for (let minute = 0; minute < 600; minute += 5) {
    now += 5 * 60 * 1000
    if (readFileSync(path, 'utf8') === own) writeFileSync(path, fileOfAnother())
    assert.deepEqual(await sync(), ['two-libraries'])
    if (readFileSync(path, 'utf8') === own) puts++
  }
  assert.ok(puts >= 3 && puts < 15, `${puts}`)
  writeFileSync(path, own)
  now += 3 * 24 * 60 * 60 * 1000
  assert.deepEqual(await sync(), [])
})

test('where another library lies now, nothing is written', async (t) => {
  const { root, sync, dan } = await openTestFolder(t)
  await sync()
  const otherFile = fileOfAnother()
  // One that was only started in the same folder has to go from there, which its person is told.
  writeFileSync(join(root, LIBRARY_FILE), otherFile)
  await sync()
  const told = listIssues(TEAM).find(({ code }) => code === 'two-libraries')
  assert.equal(told?.message, SYNC_MESSAGES.twoLibraries)
  clearIssue(TEAM, 'two-libraries')

  for (const path of filesIn(root)) rmSync(path)
  writeFileSync(join(root, LIBRARY_FILE), otherFile)
  createFolder({ name: 'a', parentId: null }, TEAM)

  assert.deepEqual(await sync(), ['folder-mismatch'])
  await assert.rejects(setMemberRole(TEAM, dan.memberId, 'reader'), { code: 'FOLDER_MISMATCH' })
  assert.deepEqual(filesIn(root), [join(root, LIBRARY_FILE)])
  assert.equal(loadChain(TEAM).length, 2)
})

test('a folder that nobody changed is only listed, also where something waits in it', async (t) => {
  const { lib, sync, danPc, put } = await openTestFolder(t)
  const pc = newPc()
  const proofs = { identity: null, certificate: null }
  const request = makeRequest({ device: pc, kind: 'join', syncId: lib.libraryId, ...proofs })
  put(requestPath(pc.deviceId), canonicalBytes(request))
  const ack = { kind: 'ack', op: 'upsert', id: '1', row: {}, via: 'app', aiAssist: null }
  const [first, , third] = [danPc.add(ack), danPc.add(ack), danPc.add(ack)]
  danPc.send('9031-01-01-0001', [first])
  danPc.send('9031-01-01-0003', [third])
  put(pagePath(danPc.keys.deviceId, '9031-01-01-0004'), 'still arriv')
  createFolder({ name: 'a', parentId: null }, TEAM)
  await sync()
  await sync()
  const { mock } = t.mock.method(SharedFolder.prototype, 'read')
  await sync()
  assert.deepEqual(
    mock.calls.map(({ arguments: [path] }) => path),
    [LIBRARY_FILE],
  )
})

test('a file of the member list that leads nowhere is read once, until its place is there', async (t) => {
  const { lib, ana, head, sync, put } = await openTestFolder(t)
  await sync()
  const next = nextVersion(lib, head(), byPc(ana.pcs[0]), [{ type: 'rename', name: 'Next' }])
  const last = nextVersion(lib, next, byPc(ana.pcs[0]), [{ type: 'rename', name: 'Last' }])
  const putRecord = (record: object) => {
    const hash = hashHex(canonicalBytes(record))
    put(recordFileName((record as { version: number }).version, hash), canonicalBytes(record))
  }
  putRecord(last.record)
  putRecord({ version: 3 })
  putRecord({ version: 4, prev: versionHash(head().record), lists: Array(300_000).fill([]) })
  for (let version = 5; version < 9; version++) putRecord({ version, prev: 'ab'.repeat(32) })
  const { mock } = t.mock.method(SharedFolder.prototype, 'read')
  const reads = () =>
    mock.calls.filter(({ arguments: [path] }) => path.startsWith('record/')).length
  assert.ok((await sync()).includes('record-waiting'))
  assert.ok((await sync()).includes('record-waiting'))
  assert.equal(reads(), 7)

  putRecord(next.record)
  await sync()
  assert.equal(getLibrary(TEAM)?.name, 'Last')
})

test('a change that lost against another one is made again on top of it', async (t) => {
  const { lib, ana, dan, head, sync, put, written } = await openTestFolder(t)
  await sync()
  const before = head()
  await setMemberRole(TEAM, dan.memberId, 'reader')
  const mine = loadChain(TEAM).at(-1)!
  createFolder({ name: 'a', parentId: null }, TEAM)
  await sync()
  // Ana has opened her kit on another computer at the same moment.
  const eva = newPerson()
  const { record } = nextVersion(lib, before, byPerson(ana), [addMember(lib, eva, 'editor')])
  put(recordPath(record), recordFileBytes(record))
  const { mock } = t.mock.method(SharedFolder.prototype, 'write', async () => {
    throw new LocationError('io', 'The disk is full.')
  })
  assert.ok((await sync()).includes('offline'))
  assert.equal(memberById(loadChain(TEAM).at(-1)!, dan.memberId)!.role, 'editor')

  mock.restore()
  assert.ok((await sync()).includes('record-abandoned'))
  const list = loadChain(TEAM).at(-1)!
  assert.deepEqual([mine.version, list.version], [3, 4])
  assert.equal(memberById(list, dan.memberId)!.role, 'reader')
  assert.ok(memberById(list, eva.memberId))
  const told = listIssues(TEAM).find(({ code }) => code === 'record-abandoned')
  assert.ok(told?.message.endsWith('was made again on top of it.'))
  // Others pass over what was written under the lost version.
  const folders = written()[0].lines.filter(({ payload }) => payload.kind === 'folder')
  assert.deepEqual(
    folders.map((line) => line.record === versionHash(mine)),
    [true, false],
  )
})

test('a library that its owner has deleted goes, and leaves the others’ files to them', async (t) => {
  const { root, lib, ana, dan, head, sync, put, danPc } = await openTestFolder(t)
  createFolder({ name: 'a', parentId: null }, TEAM)
  danPc.send()
  await sync()
  const { record } = nextVersion(lib, head(), byPc(ana.pcs[0]), [{ type: 'close' }])
  put(recordPath(record), recordFileBytes(record))
  await assert.rejects(updateRecord(TEAM, { name: 'New' }), { code: 'LIBRARY_DELETED' })
  assert.equal(getLibrary(TEAM), null)
  const [{ libraryName, deletedBy, byMe }] = listDeletedLibraries()
  assert.deepEqual([libraryName, deletedBy, byMe], ['Team', 'Ana', false])
  assert.deepEqual(readdirSync(join(root, 'pages')), [dan.pcs[0].deviceId])
})

test('a file that the cloud has not brought yet holds up changes of the list alone', async (t) => {
  const { root, lib, ana, dan, put, sign, sync } = await openTestFolder(t)
  const other = newPc()
  sign([attachPc(lib, ana, other)])
  await sync()
  const path = recordPath(loadChain(TEAM)[1])
  const { mock } = onRead(t, path, async () => {
    throw new LocationError('not-available', 'Not yet.')
  })
  // Listed with another time, it has to be read again.
  const file = join(root, path)
  writeFileSync(file, readFileSync(file))
  assert.deepEqual(await sync(), ['waiting-for-cloud'])
  await assert.rejects(setMemberRole(TEAM, dan.memberId, 'reader'), { code: 'WAITING_FOR_CLOUD' })

  // Her new keys are signed without asking anybody.
  const keys = newPersonKeys()
  const request = makeRequest({
    device: other,
    kind: 'identity-reset',
    syncId: lib.libraryId,
    identity: identityPublic(keys),
    certificate: makeCertificate(keys, devicePublic(other), lib.libraryId),
    claimsMember: ana.memberId,
  })
  put(requestPath(other.deviceId), canonicalBytes(request))
  await sync()
  assert.equal(loadChain(TEAM).length, 3)
  mock.restore()
  await sync()
  assert.equal(loadChain(TEAM).length, 4)
})

test('a computer that was removed before it knew it was in asks no longer', async (t) => {
  const { root, lib, dan, danPc, pc, sign, put, sync } = await openTestFolder(t)
  const { memberId } = dan
  const handedOver = sign([
    { type: 'set-role', memberId, role: 'owner' },
    { type: 'transfer', memberId },
  ])
  await sync()
  const { deviceId } = pc
  const request = makeRequest({
    ...{ device: pc, kind: 'join', syncId: lib.libraryId },
    ...{ identity: null, certificate: null },
  })
  updateSyncRow(TEAM, { pending_request: canonicalBytes(request) })
  put(requestPath(deviceId), canonicalBytes(request))
  const { record } = nextVersion(lib, handedOver, byPc(danPc.keys), [
    { type: 'revoke-device', deviceId },
  ])
  put(recordPath(record), recordFileBytes(record))
  assert.ok((await sync()).includes('removed'))
  const { member, waitingForApproval } = getSyncStatus(TEAM)
  assert.deepEqual(
    [member, waitingForApproval, readdirSync(join(root, 'requests'))],
    [false, false, []],
  )
})
