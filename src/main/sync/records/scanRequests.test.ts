/*
 * Checks which issues a pass raises for the requests in a shared folder, and how answers, vouchers
 * and changes to the member list alter them. Each test opens a folder through one helper, puts
 * encoded request files into it, syncs and reads back the issues of TEAM. A file that was put
 * there counts only from the next sync on, so the order of these steps matters.
 */
import assert from 'node:assert/strict'
import { readdirSync, readFileSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { approveRequest, declineRequest } from '../flows/requests.ts'
import { SharedFolder } from '../folder/sharedFolder.ts'
import { canonicalBytes } from '../format/canonical.ts'
import { type DeviceKeys, devicePublic, identityPublic, type PersonKeys } from '../format/ids.ts'
import { newPersonKeys } from '../format/keys.ts'
import { handoffPath, requestPath, voucherPath } from '../format/layout.ts'
import { makeCertificate, makeVoucher } from '../format/proofs.ts'
import { makeRequest } from '../format/requests.ts'
import { attachPc, newPc, type TestPerson } from '../members/testTeam.ts'
import { openTestFolder, TEAM } from '../pages/testFolder.ts'
import { listIssues, raiseIssue } from '../store/issues.ts'

async function openFolder(t: TestContext) {
  const folder = await openTestFolder(t)
  const syncId = folder.lib.libraryId
  /** Another computer asks: of a new person, or of somebody who is there already. */
  function ask(device: DeviceKeys, isNew: boolean, now?: Date) {
    // Without person keys the request has neither identity nor certificate, and can only wait for
    // a voucher; fresh keys make it a new member's.
    askAs(isNew ? newPersonKeys() : null, device, now)
  }
  function askAs(person: PersonKeys | null, device: DeviceKeys, now?: Date) {
    const certificate = person && makeCertificate(person, devicePublic(device), syncId)
    const identity = person && identityPublic(person)
    const request = makeRequest({
      device,
      kind: 'join',
      syncId,
      identity,
      certificate,
      ...(now && { now }),
    })
    // The path depends on the device alone, so asking again from the same computer replaces its
    // earlier request.
    folder.put(requestPath(device.deviceId), canonicalBytes(request))
  }
  /** Somebody has made new keys on a computer that is in the library. */
  function askForNewKit({ memberId, pcs: [device] }: TestPerson) {
    // The new keys certify a device that is already in the list, which is why this shows as
    // 'new-kit' and not as a plain reset.
    const person = newPersonKeys()
    const request = makeRequest({
      device,
      kind: 'identity-reset',
      syncId,
      identity: identityPublic(person),
      certificate: makeCertificate(person, devicePublic(device), syncId),
      claimsMember: memberId,
    })
    folder.put(requestPath(device.deviceId), canonicalBytes(request))
  }
  const open = (code: string) =>
    listIssues(TEAM)
      .filter((issue) => issue.code === code)
      .map(({ key, detail }) => [key, detail] as const)
  return { ...folder, syncId, ask, askAs, askForNewKit, open }
}

test('the primary owner hears who asks, until it is answered', async (t) => {
  const { root, syncId, dan, ask, open, put, sync } = await openFolder(t)
  const [stranger, own] = [newPc(), newPc()]
  ask(stranger, true)
  ask(own, false)
  await sync()
  // Reads the issues afresh at each call, and gives undefined once no join request is open for
  // that computer.
  const detailOf = (pc: DeviceKeys) => new Map(open('join-request')).get(pc.deviceId)
  assert.deepEqual([detailOf(stranger), detailOf(own)], ['new-member', 'waiting-for-voucher'])

  const [danPc] = dan.pcs
  const voucher = makeVoucher(danPc, dan.memberId, devicePublic(own), syncId)
  put(voucherPath(danPc.deviceId, own.deviceId), canonicalBytes(voucher))
  put(handoffPath(danPc.deviceId, own.deviceId), '{}')
  await sync()
  assert.equal(detailOf(own), 'attach')

  // Nothing of a declined request stays, also when the cloud brings it back.
  const declined = readFileSync(join(root, requestPath(own.deviceId)))
  // Declining deletes the files, so the bytes had to be read before it to be put back afterwards.
  await declineRequest(TEAM, own.deviceId)
  assert.deepEqual([readdirSync(join(root, 'vouchers')), detailOf(own)], [[], undefined])
  put(requestPath(own.deviceId), declined)
  await sync()
  assert.deepEqual(readdirSync(join(root, 'requests')), [`${stranger.deviceId}.json`])
  assert.equal(detailOf(own), undefined)

  // Whoever was declined by mistake asks again.
  ask(own, false, new Date(Date.now() + 1000))
  // The new request has a later time than the declined one, so it counts as another. The voucher
  // went with the decline, so this one waits for a voucher again.
  await sync()
  assert.equal(detailOf(own), 'waiting-for-voucher')
})

test('a computer that was removed after it had asked for something is nobody’s to answer', async (t) => {
  const { dan, askForNewKit, open, sign, sync } = await openFolder(t)
  const [device] = dan.pcs
  askForNewKit(dan)
  await sync()
  assert.deepEqual(open('join-request'), [[device.deviceId, 'new-kit']])
  sign([{ type: 'revoke-device', deviceId: device.deviceId }])
  // The issue was raised before the device was revoked, so approving has to check the current list
  // and not rely on what was shown.
  await assert.rejects(approveRequest(TEAM, device.deviceId, {}), /removed from the library since/)
  await sync()
  assert.deepEqual(open('join-request'), [])
})

test('who came with the old kit of somebody who has made a new one may be a thief', async (t) => {
  const { dan, askAs, askForNewKit, sync } = await openFolder(t)
  const thief = newPc()
  // Looks only at the issue of the joining computer; the one for the new kit has the member's own
  // device as its key.
  const told = () => listIssues(TEAM).find(({ key }) => key === thief.deviceId)!.message
  askAs(dan.keys, thief)
  await sync()
  assert.match(told(), / own identity, wants to join\.$/)

  // The joining computer's file stays as it was, yet its text must change: requestView looks for
  // an open 'new-kit' issue of the same member. Declining that one takes the warning away again.
  askForNewKit(dan)
  await sync()
  assert.match(told(), /wants to join\. Ben has also made a new recovery kit\. Answer that first/)
  await declineRequest(TEAM, dan.pcs[0].deviceId)
  await sync()
  assert.match(told(), /wants to join\.$/)
})

test('of many requests the oldest are read, and one that isn’t sound only once', async (t) => {
  const { root, ask, open, put, sync } = await openFolder(t)
  const pcs = Array.from({ length: 66 }, newPc)
  for (const [index, pc] of pcs.entries()) {
    ask(pc, false)
    // Files written in quick succession could share a time. Setting them to 0, 1, 2 and so on, in
    // seconds, makes the order of the array the order of age.
    utimesSync(join(root, requestPath(pc.deviceId)), index, index)
  }
  assert.ok((await sync()).includes('too-many-requests'))
  const told = new Set(open('join-request').map(([key]) => key))
  // Of 66 files a pass takes the oldest 64, so exactly the last two, at index 64 and 65, are left
  // untold.
  assert.deepEqual(
    pcs.filter((pc) => !told.has(pc.deviceId)),
    pcs.slice(64),
  )

  // None of these parses as a request, so each is remembered by its tag once it has been read. The
  // first sync refuses 64 and the second the other two, which leaves none for the third.
  for (const { deviceId } of pcs) put(requestPath(deviceId), '{}')
  await sync()
  await sync()
  const { mock } = t.mock.method(SharedFolder.prototype, 'read')
  assert.deepEqual(await sync(), [])
  // Reading the refused files again would add dozens of calls to this count.
  assert.equal(mock.callCount(), 1)
})

test('a computer that comes with the owner’s own keys isn’t called theirs: it may be a thief’s', async (t) => {
  const { ana, askAs, sync } = await openFolder(t)
  // The keys match the reader's own member entry, but the device isn't in the list. The view
  // therefore says 'A new computer' instead of a name made from the owner's.
  askAs(ana.keys, newPc())
  await sync()
  assert.match(listIssues(TEAM)[0]!.message, / wants to join as another computer of yours\.$/)
})

test('a computer that doesn’t approve asks about a few at a time, the same ones as before', async (t) => {
  const { lib, ana, ask, open, sign, sync } = await openFolder(t)
  const other = newPc()
  // Once the approving role is handed over, this computer can't let anybody in by itself, so it
  // raises 'vouch' issues and no join requests.
  sign([attachPc(lib, ana, other), { type: 'hand-approving', deviceId: other.deviceId }])
  const pcs = Array.from({ length: 5 }, newPc)
  for (const [index, pc] of pcs.entries()) ask(pc, false, new Date(index))
  // Stands for an earlier pass that had already asked about the last two of the five.
  for (const { deviceId } of pcs.slice(3)) raiseIssue(TEAM, 'vouch', deviceId, '')
  await sync()
  assert.deepEqual(open('join-request'), [])
  const asked = new Set(open('vouch').map(([key]) => key))
  // The two that were already asked about keep their places though they are the newest, and the
  // oldest, index 0, takes the one that is left. Index 1 and 2 have to wait.
  assert.deepEqual(asked, new Set([pcs[0], pcs[3], pcs[4]].map(({ deviceId }) => deviceId)))
})
