import assert from 'node:assert/strict'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { deleteFolder } from '../../library/deleteFolder.ts'
import { createFolder, getFolders } from '../../library/folders.ts'
import { updateProfile } from '../../storage/identity.ts'
import { getLibrary } from '../../storage/libraries.ts'
import { membersOf } from '../answers/members.ts'
import { loadContext } from '../folder/context.ts'
import { canonicalBytes } from '../format/canonical.ts'
import { pagePath, requestPath } from '../format/layout.ts'
import { decodeChange, parsePage, sHash } from '../format/pages.ts'
import { makeLeaveRequest } from '../format/requests.ts'
import { attachPc, newPc } from '../members/testTeam.ts'
import { folderChange, openTestFolder, TEAM } from '../pages/testFolder.ts'
import { syncLibrary } from '../pass.ts'
import { listIssues, raiseIssue } from '../store/issues.ts'
import { loadPersonKeys } from '../store/personKeys.ts'
import { loadChain, loadEpochKeys } from '../store/records.ts'
import { connectLibrary } from './connect.ts'
import { chooseFolderAgain, putInNewFolder, resyncLibrary } from './folders.ts'
import {
  finishSharingName,
  primaryAction,
  revokeAndSkipGap,
  revokeDevices,
  shareOwnName,
} from './memberActions.ts'
import { skipThrough } from './skipThrough.ts'
import { takeLeftOut } from './takeLeftOut.ts'
import { openTestFolders } from './testLibraries.ts'

test('a new folder holds all that the library has, also of computers that are gone', async (t) => {
  const { root, pc, danPc, sync } = await openTestFolder(t)
  const at = '2021-01-01T00:00:00.000Z'
  danPc.add(folderChange('dan', 'by Dan'), { ts: at })
  danPc.send()
  const { id: gone } = createFolder({ name: 'gone', parentId: null }, TEAM)
  createFolder({ name: 'by Ana', parentId: null }, TEAM)
  await sync()
  await deleteFolder(gone, {}, TEAM)
  await sync()
  const place = `${root}-new`
  t.after(() => rmSync(place, { recursive: true }))
  mkdirSync(place)
  writeFileSync(join(place, 'letter.txt'), '')
  await assert.rejects(putInNewFolder(TEAM, place), { code: 'FOLDER_NOT_EMPTY' })
  rmSync(join(place, 'letter.txt'))
  const { state } = await putInNewFolder(TEAM, place)
  assert.deepEqual([state, getLibrary(TEAM)!.location], ['synced', place])

  const folder = join(place, 'pages', pc.deviceId)
  assert.deepEqual(readdirSync(join(place, 'pages')), [pc.deviceId])
  const keys = loadEpochKeys(TEAM)
  const lines = readdirSync(folder).flatMap(
    (page) => parsePage(readFileSync(join(folder, page))).lines,
  )
  const last = new Map(
    lines.map((line) => {
      const { payload } = decodeChange(line, keys.get(line.h.epoch)!) as {
        payload: { id: string; op: string }
      }
      return [payload.id, { op: payload.op, ts: line.h.ts }]
    }),
  )
  // As old as it is: what Dan has changed since, elsewhere, still counts.
  assert.deepEqual(last.get('dan'), { op: 'upsert', ts: '2021-01-01T00:00:00.001Z' })
  assert.equal(last.get(gone)!.op, 'delete')
  assert.equal(last.size, 4)
})

test('what a computer that has left still had to say goes into the new folder, too', async (t) => {
  const { newFolder } = await openTestFolders(t)
  const [old, place] = [newFolder('old'), newFolder('new')]
  await connectLibrary('local', old)
  const { lib, syncId, chain } = loadContext('local')
  const [{ memberId }] = chain[0].members
  const [pcs, keys] = [[newPc()], loadPersonKeys()!]
  await primaryAction('local', () => [attachPc(lib, { memberId, keys, pcs }, pcs[0])])
  // Its only line hasn't come down yet.
  const files = [requestPath(pcs[0].deviceId), pagePath(pcs[0].deviceId, '9031-01-01-0001')]
  for (const path of files) mkdirSync(dirname(join(old, path)), { recursive: true })
  writeFileSync(
    join(old, files[0]),
    canonicalBytes(makeLeaveRequest(pcs[0], syncId, 1, new Date())),
  )
  writeFileSync(join(old, files[1]), '')
  await putInNewFolder('local', place)
  assert.deepEqual(
    files.map((path) => existsSync(join(place, path))),
    [true, true],
  )
})

test('a folder that is made anew in its old place leaves nothing to tell', async (t) => {
  const { share } = await openTestFolders(t)
  const { id, root } = await share('Team')
  rmSync(root, { recursive: true })
  await syncLibrary(id)
  mkdirSync(root)
  const { state, issues } = await putInNewFolder(id, root)
  assert.deepEqual([state, issues], ['synced', []])
})

test('the folder is found again by what it holds, and its troubles are forgotten', async (t) => {
  const { root, sync } = await openTestFolder(t)
  await sync()
  const moved = `${root}-moved`
  renameSync(root, moved)
  t.after(() => renameSync(moved, root))
  assert.ok((await sync()).includes('offline'))
  raiseIssue(TEAM, 'clock', 'x', '')
  mkdirSync(join(moved, 'empty'))
  await assert.rejects(chooseFolderAgain(TEAM, join(moved, 'empty')), { code: 'FOLDER_EMPTY' })
  assert.deepEqual(readdirSync(join(moved, 'empty')), [], 'it is left as it was')
  writeFileSync(join(moved, 'empty', 'library.json'), '{}')
  await assert.rejects(chooseFolderAgain(TEAM, join(moved, 'empty')), { code: 'FOLDER_MISMATCH' })
  await chooseFolderAgain(TEAM, moved)
  const codes = listIssues(TEAM).map(({ code }) => code)
  assert.deepEqual([codes.includes('offline'), codes.includes('clock')], [false, true])
})

test('a re-sync reads everything again, and loses no member list that only this computer has', async (t) => {
  const { danPc, sync, root } = await openTestFolder(t)
  danPc.add(folderChange('dan', 'by Dan'))
  danPc.send()
  await sync()
  renameSync(join(root, 'record'), join(root, 'gone'))
  await resyncLibrary(TEAM)
  assert.equal(readdirSync(join(root, 'record')).length, 2)
  assert.equal(loadContext(TEAM).chain.length, 2)
  assert.equal(getFolders(TEAM).length, 1)
})

test('what a lost computer wrote last is kept if it leads to what the list vouches for', async (t) => {
  const { sync, danPc } = await openTestFolder(t)
  const { deviceId } = danPc.keys
  for (let seq = 1; seq <= 20; seq++) danPc.add(folderChange(`${seq}`, `${seq}`))
  danPc.send()
  await sync()
  await revokeDevices(TEAM, [deviceId])
  const skip = async (missing: number, asked: number) => {
    danPc.send(
      undefined,
      danPc.lines.filter(({ h }) => h.seq !== missing),
    )
    return (await skipThrough(loadContext(TEAM), deviceId, asked)).through
  }
  assert.deepEqual(
    [await skip(15, 10), await skip(15, 18), await skip(15, 25), await skip(0, 3)],
    [15, 18, 20, 3],
  )
})

test('who skips what a lost computer never delivered keeps what has arrived behind it', async (t) => {
  const { sync, danPc } = await openTestFolder(t)
  const { deviceId } = danPc.keys
  const lines = ['1', '2', '3', '4', '5', '6', '7'].map((id) => danPc.add(folderChange(id, id)))
  danPc.send(
    undefined,
    lines.filter(({ h }) => ![2, 3, 6].includes(h.seq)),
  )
  assert.deepEqual(await sync(), ['gap'])
  await revokeAndSkipGap(TEAM, deviceId, 2)
  const names = () => getFolders(TEAM).map(({ name }) => name)
  assert.deepEqual(names(), ['1', '4', '5'])
  assert.deepEqual(await sync(), ['left-out'])
  // Who has every file reads the same, and what was missing here.
  const { seq, hash } = loadChain(TEAM).at(-1)!.verified[deviceId]
  assert.deepEqual([seq, hash], [5, sHash(lines[4].s)])
  const { detail } = listIssues(TEAM).find(({ code }) => code === 'left-out')!
  await takeLeftOut(TEAM, deviceId, detail!)
  assert.deepEqual(names(), ['1', '4', '5', '7'])
})

test('a name that was changed while the folder was away reaches the team once it is back', async (t) => {
  const { share } = await openTestFolders(t)
  const { id, root } = await share('Team')
  const names = () => membersOf(id).map(({ name }) => name)
  renameSync(root, `${root}-away`)
  updateProfile({ displayName: 'Ana' })
  await shareOwnName()
  assert.notDeepEqual(names(), ['Ana'])
  renameSync(`${root}-away`, root)
  await finishSharingName(id)
  assert.deepEqual(names(), ['Ana'])
  const { length } = loadChain(id)
  await shareOwnName()
  assert.equal(loadChain(id).length, length)
})
