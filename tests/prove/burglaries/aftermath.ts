/** What follows a burglary once the person has done what the guide says, and what must hold then. */

import assert from 'node:assert/strict'
import { join } from 'node:path'
import { readFileHeader } from '../../../src/main/backup/retention.ts'
import { approvalCode } from '../../../src/shared/approvalCode.ts'
import type { KitInput } from '../../../src/shared/schemas/kits.ts'
import type { Pc } from '../../support/pc.ts'
import { asked, newKeys, restore, sync } from './buttons.ts'
import type { Home } from './home.ts'

export type Outcome = {
  /** Where the person is now. */
  at: Pc
  /** More of their computers. */
  others?: Pc[]
  stolen: Pc[]
  /** What the person was told to keep. */
  kit: KitInput
}

/** The thief first. */
export async function everybodyLooks({ pcs }: Home, { stolen }: Outcome) {
  const everybody = new Set([...stolen, ...pcs])
  for (let round = 0; round < 2; round++) {
    for (const pc of everybody) await sync(pc)
  }
}

/** Where two lists contradict each other, the person knows which computer was stolen. */
export async function chooseLists({ own }: Home, { at, stolen }: Outcome) {
  const codes = await Promise.all(stolen.map(async (pc) => approvalCode(await pc.deviceId())))
  for (const { id } of own) {
    if (!(await at.notices(id)).some(({ code }) => code === 'two-lists')) continue
    const lists = await at.ask('GET /libraries/:id/lists', { id })
    const { id: list } = lists.find(({ removed }) =>
      removed.some((pc) => codes.some((code) => pc.startsWith(code.slice(0, 4)))),
    )!
    await at.ask('POST /libraries/:id/lists/:list/choose', { id, list })
  }
}

/** The friend's library is the friend's to clear: they are told which computer goes, and approve the new keys. */
export async function askFriend(home: Home, outcome: Outcome) {
  const { friend, choir } = home
  const { at, stolen } = outcome
  const { id } = choir
  const libraries = await at.ask('GET /libraries')
  if (!libraries.some((library) => library.id === id)) {
    const asking = { ...asked(choir), alreadyMember: true, lostEveryPc: true }
    await at.ask('POST /libraries/join', {}, asking)
  }
  const approve = async () => {
    await home.approveAll()
    await sync(at)
  }
  await approve()
  // The friend may take a while to remove anything.
  await everybodyLooks(home, outcome)
  await checkKeys(outcome)
  const gone: string[] = []
  for (const { code, data, message } of await at.notices(id)) {
    if (code !== 'lost-pc' && code !== 'doubtful-pc') continue
    assert.match(message, /ask Bob, its primary owner, to remove/i)
    gone.push(...((data.keys ?? [data.key]) as string[]))
  }
  if (gone.length === 0) return
  const thieves = await Promise.all(stolen.map((pc) => pc.deviceId()))
  assert.ok(gone.every((deviceId) => thieves.includes(deviceId)))
  await friend.ask('POST /libraries/:id/devices/revoke', { id }, { deviceIds: gone })
  const told = await at.notices(id)
  if (told.some(({ code }) => code === 'replace-keys')) outcome.kit = await newKeys(at)
  await approve()
}

export async function checkOwner({ own, choir }: Home, { at, others = [], stolen, kit }: Outcome) {
  for (const pc of others) {
    await pc.ask('POST /identity/kit-check', {}, { kit })
    const libraries = (await pc.ask('GET /libraries')).filter(({ location }) => location)
    for (const { id } of libraries) {
      const { member } = await pc.ask('GET /libraries/:id/sync', { id })
      assert.ok(member, `${id}: another computer of the owner is out`)
    }
  }
  const stolenIds = await Promise.all(stolen.map((pc) => pc.deviceId()))
  for (const { id } of [...own, choir]) {
    const members = await at.ask('GET /libraries/:id/members', { id })
    const { devices, keysRetired } = members.find((member) => member.name === 'Ana')!
    const inside = devices.filter(({ revoked }) => !revoked).map(({ deviceId }) => deviceId)
    assert.ok(inside.includes(await at.deviceId()), id)
    assert.ok(!stolenIds.some((deviceId) => inside.includes(deviceId)), `${id}: the thief is in`)
    assert.equal(keysRetired, false, id)
    await at.ask('POST /blocks', { libraryId: id }, { type: 'Task', name: 'secret', content: id })
    const toDo = (await at.notices(id)).filter(({ kind }) => kind === 'action')
    const problems = toDo.map(({ title }) => title)
    assert.deepEqual(problems, [], id)
  }
  for (const { id } of own) {
    const { approving } = await at.ask('GET /libraries/:id/sync', { id })
    assert.equal(approving, true, `${id}: another computer approves`)
  }
}

export async function checkThief(outcome: Outcome) {
  await checkKeys(outcome)
  for (const pc of outcome.stolen) {
    const blocks = await pc.ask('GET /blocks')
    assert.ok(!blocks.some(({ name }) => name === 'secret'))
  }
}

/** No stolen computer could make a kit like the person's. */
async function checkKeys({ at, stolen, kit }: Outcome) {
  await at.ask('POST /identity/kit-check', {}, { kit })
  for (const pc of stolen) {
    await sync(pc)
    const { file } = await pc.ask('POST /identity/kit')
    assert.notEqual(file.personId, (kit.file as { personId: string }).personId)
  }
}

/** Whatever was backed up opens with the kit of its time, on a new computer too. */
async function checkBackups({ backups: folder, kit: first }: Home, pc: Pc, newest: KitInput) {
  const opens = (kit: KitInput) =>
    pc.until(async () => {
      const files = await pc.ask('GET /backup/files', { folder })
      const headers = files.map(({ fileName }) => readFileHeader(join(folder, fileName)))
      const personIds = (await Promise.all(headers)).map((header) => header?.personId)
      const at = personIds.indexOf((kit.file as { personId: string }).personId)
      if (at === -1) return false
      const asked = { folder, fileName: files[at].fileName, kit }
      return pc.ask('POST /backup/contents', {}, asked)
    })
  await opens(first)
  await opens(newest)
}

/** With it the person starts on a new computer, if ever they lose the others. */
export async function checkKit(home: Home, { at, kit }: Outcome) {
  const later = await home.pc('Ana')
  await checkBackups(home, later, at === home.desk ? kit : home.kit)
  for (const library of home.own) {
    assert.equal((await restore(later, library, kit)).approved, true)
    await later.until(async () => {
      await sync(later)
      const blocks = await later.ask('GET /blocks', { libraryId: library.id })
      return blocks.some(({ name }) => name === 'secret')
    })
  }
}
