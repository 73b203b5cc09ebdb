/*
 * Plays three long stories of shared libraries against real back ends, one for each computer,
 * which meet only in folders of a temporary directory. Each step is a request through `Pc`, where
 * a refusal fails the test unless it is what the step asks for. What one computer does is known to
 * another only after a sync, so the helpers sync before they read, or try again until it has come.
 * The steps build on each other: roles, ids, the kit and the current folder carry over from
 * earlier ones, so they can't be reordered freely.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { LibraryRole } from '../src/shared/items.ts'
import { Pc } from './support/pc.ts'

const APPROVE = 'POST /libraries/:id/requests/:deviceId/approve'

test('the life of a team library, on three people’s computers', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-team-'))
  t.after(() => rmSync(folder, { recursive: true }))
  // The same name twice stands for two computers of one person, but nothing connects them yet:
  // each starts by itself, and only the way it joins makes it hers or his.
  const [ana, anaNew, dan, danNew, eva] = await startPcs(t, ['Ana', 'Ana', 'Dan', 'Dan', 'Eva'])

  // Ana founds it, and keeps her kit.
  const { id } = await ana.ask('POST /libraries', {}, { name: 'Letters' })
  const team = { id }
  // Kept until the end of the story, where a new computer gets back in with nothing but this kit
  // and the invite.
  const anaKit = await ana.ask('GET /identity/pending-kit')
  await ana.ask('POST /identity/kit-confirmed')
  // Changes when the folder moves. `askToJoin` reads it at the time of the call, so it asks in
  // whichever place is current.
  let location = join(folder, 'Brindlewick - Letters')
  const founding = { location, createFolder: true }
  const founded = await ana.ask('POST /libraries/:id/connect', team, founding)
  assert.deepEqual([founded.state, founded.approving], ['synced', true])
  const { invite } = await ana.ask('GET /libraries/:id/invite', team)

  /** Gives what the one who answers is told, who sees the same code as whoever asks. */
  async function askToJoin(pc: Pc, alreadyMember: boolean, answering: Pc) {
    const asked = await pc.ask('POST /libraries/join', {}, { location, invite, alreadyMember })
    const request = { id, deviceId: await pc.deviceId() }
    const notices = await answering.notices(id)
    // `notices` has synced the answering computer, so the request has reached it. The notice is
    // found by the id of the computer that asks, since others may be waiting too.
    const notice = notices.find(({ data }) => data.key === request.deviceId)!
    const view = await answering.ask('GET /libraries/:id/requests/:deviceId', request)
    assert.equal(view.approvalCode, asked.approvalCode)
    return { request, notice, view }
  }
  // Syncs, then tells in this order: member, primary, approving. A person's second computer gives
  // [true, true, false] when that person is the primary one but another computer approves.
  const standing = async (pc: Pc) => {
    const { member, primary, approving } = await pc.ask('POST /libraries/:id/sync', team)
    return [member, primary, approving]
  }
  // Reads only what this computer already knows, without a sync. For a name that isn't there it
  // gives undefined in spite of the type, and the wait for "Ana Maria" relies on that to try
  // again.
  const memberNamed = async (pc: Pc, name: string) => {
    const members = await pc.ask('GET /libraries/:id/members', team)
    return members.find((member) => member.name === name)!
  }

  // Dan and Eva are new.
  const newcomers: [Pc, string, LibraryRole][] = [
    [dan, 'Dan', 'editor'],
    [eva, 'Eva', 'reader'],
  ]
  // One after the other, so that each request is answered before the next is made. The sync in
  // `standing` then brings the approval to the newcomer.
  for (const [pc, displayName, role] of newcomers) {
    const { request, notice, view } = await askToJoin(pc, false, ana)
    assert.deepEqual([notice.title, view.givenName], ['Someone asked to join', displayName])
    await ana.ask(APPROVE, request, { displayName, role })
    assert.deepEqual(await standing(pc), [true, false, false])
  }
  assert.deepEqual(await ana.notices(id), [])
  await ana.ask('PATCH /profile', {}, { displayName: 'Ana Maria' })
  // The sync belongs inside the loop: without it, Dan's computer would be asked again and again
  // for the same old list of members.
  await dan.until(async () => {
    await dan.ask('POST /libraries/:id/sync', team)
    return memberNamed(dan, 'Ana Maria')
  })

  // Ana's other computer is hers at once. Dan confirms his own, then Ana approves it.
  const own = await askToJoin(anaNew, true, ana)
  assert.equal(own.notice.title, 'A computer is waiting to be confirmed')
  await ana.ask(APPROVE, own.request, { asMine: true })
  assert.deepEqual(await standing(anaNew), [true, true, false])
  // Dan answers here, though his computer doesn't approve: he can only vouch for the new one. The
  // request then shows up with Ana, who lets it in.
  const second = await askToJoin(danNew, true, dan)
  assert.equal(second.notice.title, 'Is this your computer?')
  await dan.ask('POST /libraries/:id/requests/:deviceId/vouch', second.request)
  const [vouched] = await ana.notices(id)
  assert.match(vouched.message, /^Dan’s new computer, .*, vouched for by .*, wants to join\.$/)
  await ana.ask(APPROVE, second.request, {})
  assert.deepEqual(await standing(danNew), [true, false, false])

  // What one writes, all read.
  const write = (name: string) => ({ type: 'Task', name, content: name, folderId: null })
  // True once all the names are there; further blocks do no harm. It syncs at each call, so it can
  // be given to `until` as it is.
  const hasAll = async (pc: Pc, names: string[]) => {
    await pc.ask('POST /libraries/:id/sync', team)
    const blocks = await pc.ask('GET /blocks', { libraryId: id })
    return names.every((name) => blocks.some((block) => block.name === name))
  }
  await ana.ask('POST /blocks', { libraryId: id }, write('by Ana'))
  await danNew.ask('POST /blocks', { libraryId: id }, write('by Dan'))
  const refusal = await eva.refusal('POST /blocks', { libraryId: id }, write('by Eva'))
  assert.match(refusal, /not change it. Ask Ana/)
  for (const pc of [ana, anaNew, dan, danNew, eva]) {
    await pc.until(() => hasAll(pc, ['by Ana', 'by Dan']))
  }

  // Another of Ana's computers approves from now on.
  const anaNewId = await anaNew.deviceId()
  // From here on `ana` is an ordinary computer of its owner: the same person is refused there what
  // she may do on `anaNew`.
  await ana.ask('POST /libraries/:id/approving-pc', team, { deviceId: anaNewId })
  const evasId = (await memberNamed(ana, 'Eva')).memberId
  const member = { id, memberId: evasId }
  const elsewhere = await ana.refusal('PATCH /libraries/:id/members/:memberId', member, {
    role: 'editor',
  })
  assert.match(elsewhere, /^Do this from .*, the computer that approves changes/)
  // Both syncs are needed: `anaNew` has to learn that it approves before it changes a role, and
  // Eva's computer has to learn of her new role before it lets her write.
  await standing(anaNew)
  await anaNew.ask('PATCH /libraries/:id/members/:memberId', member, { role: 'editor' })
  await standing(eva)
  await eva.ask('POST /blocks', { libraryId: id }, write('by Eva'))

  // Dan loses a computer, and replaces the keys that it holds.
  const dansLost = await dan.deviceId()
  // `Pc.stop` keeps its promise, so the stop at the end of the test does nothing more to this one.
  await dan.stop()
  await anaNew.ask('POST /libraries/:id/devices/revoke', team, { deviceIds: [dansLost] })
  const lost = await danNew.notices(id)
  assert.deepEqual(
    lost.map(({ title }) => title),
    ['Replace your keys'],
  )
  // New keys have to be approved like a new computer, hence the second approval of `danNew` below.
  // Only then is the notice gone and Dan's entry no longer marked as retired.
  const danKit = await danNew.ask('POST /identity/kit', {}, { newIdentity: true })
  assert.ok(danKit.code)
  const [newKit] = await anaNew.notices(id)
  assert.equal(newKit.title, 'A member made a new recovery kit')
  await anaNew.ask(APPROVE, { id, deviceId: await danNew.deviceId() }, {})
  assert.deepEqual(await danNew.notices(id), [])
  assert.equal((await memberNamed(danNew, 'Dan')).keysRetired, false)

  // The folder moves. Everybody finds it again.
  location = join(folder, 'New place')
  await anaNew.ask('POST /libraries/:id/new-folder', team, { location })
  // Dan's first computer is missing here, as it was stopped and revoked.
  for (const pc of [ana, danNew, eva])
    await pc.ask('POST /libraries/:id/folder', team, { location })

  // Ana has lost everything but her kit.
  await Promise.all([ana.stop(), anaNew.stop()])
  const [anaLast] = await startPcs(t, ['Ana'])
  // Takes the file's name and date off, and sends the rest of the kit.
  const { fileName: _fileName, createdAt: _createdAt, ...kit } = anaKit
  const restoring = { location, invite, kit }
  // None of Ana's other computers runs any more, so nobody could answer a request. The kit alone
  // gets her in, and her new computer also becomes the one that approves.
  assert.equal((await anaLast.ask('POST /libraries/restore', {}, restoring)).approved, true)
  assert.deepEqual(await standing(anaLast), [true, true, true])
  await anaLast.until(() => hasAll(anaLast, ['by Ana', 'by Dan', 'by Eva']))

  // Eva has to go.
  await anaLast.ask('POST /libraries/:id/members/:memberId/remove', member)
  // This look syncs Eva's computer, which thereby learns of the removal. The refusal below depends
  // on that.
  const [removal] = await eva.notices(id)
  assert.equal(removal.title, 'You no longer have access to this library')
  assert.match(
    await eva.refusal('POST /blocks', { libraryId: id }, write('too late')),
    /no longer in this library/,
  )
  assert.ok(await memberNamed(eva, 'Dan'), 'her copy still says who wrote what')
  await eva.ask('DELETE /libraries/:id', team)

  // Dan takes over, Ana leaves, and Dan ends it.
  const dans = { id, memberId: (await memberNamed(anaLast, 'Dan')).memberId }
  // Two steps: Dan is made an owner first, then the library is handed to him. Afterwards his
  // computer is the primary one and approves, which lets him delete it for everyone.
  await anaLast.ask('PATCH /libraries/:id/members/:memberId', dans, { role: 'owner' })
  await anaLast.ask('POST /libraries/:id/members/:memberId/transfer', dans)
  assert.deepEqual(await standing(danNew), [true, true, true])
  await danNew.ask('POST /libraries/:id/delete-for-everyone', team)
  assert.deepEqual(readdirSync(location).sort(), ['library.json', 'record'])
  await anaLast.ask('POST /sync/now')
  assert.equal((await anaLast.ask('GET /libraries')).length, 1)
  // Read without `Pc.notices`, which would first sync a library that has just been deleted.
  const { items } = await anaLast.ask('GET /notifications')
  assert.ok(items.some(({ title }) => title === 'Dan deleted Letters'))
})

test('a person’s own library on three computers', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-own-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const [desk, laptop, old] = await startPcs(t, ['Ana', 'Ana', 'Ana'])
  // Every computer calls its personal library by this id, so the same routes work on all three.
  const id = 'local'
  const local = { id }
  const location = join(folder, 'Brindlewick - Personal')
  // Written before the laptop joins, to show that joining brings along what a computer already
  // had.
  await laptop.ask('POST /blocks', {}, { type: 'Task', name: 'from before', content: 'x' })
  await desk.ask('POST /libraries/:id/connect', local, { location, createFolder: true })
  const kit = await desk.ask('GET /identity/pending-kit')
  // The laptop has had keys of its own, and a library under them.
  const { id: ownId } = await laptop.ask('POST /libraries', {}, { name: 'Own' })
  const ownPlace = { location: join(folder, 'Own'), createFolder: true }
  await laptop.ask('POST /libraries/:id/connect', { id: ownId }, ownPlace)
  const { invite } = await laptop.ask('GET /libraries/:id/invite', { id: ownId })

  // Joins without an invite, and `desk` always answers. The title differs by what is known of the
  // asker: a laptop that already holds the person's keys is announced as a member's computer.
  // Gives the device id, so that a later return can be compared.
  const add = async (pc: Pc, title = 'Is this your computer?') => {
    await pc.ask('POST /libraries/join', {}, { location, alreadyMember: true })
    const deviceId = await pc.deviceId()
    const [notice] = await desk.notices(id)
    assert.deepEqual([notice.title, notice.data.key], [title, deviceId])
    await desk.ask(APPROVE, { id, deviceId }, { asMine: true })
    assert.equal((await pc.ask('POST /libraries/:id/sync', local)).member, true)
    return deviceId
  }
  const namesOn = async (pc: Pc) => {
    await pc.ask('POST /libraries/:id/sync', local)
    return (await pc.ask('GET /blocks')).map(({ name }) => name).sort()
  }
  const laptopId = await add(laptop)
  await add(old)
  await desk.until(async () => (await namesOn(desk)).includes('from before'))
  await old.until(async () => (await namesOn(old)).includes('from before'))
  // The keys have come along: every computer can make a kit.
  assert.equal((await laptop.ask('POST /identity/kit')).file.personId, kit.file.personId)
  // The one kit opens them all.
  await laptop.ask('POST /libraries/:id/sync', { id: ownId })
  // The kit was made on `desk`, but the library "Own" was founded on the laptop under its earlier
  // keys. That the kit restores it shows that those keys have joined the person's others.
  const { file, code } = kit
  const restoring = { location: ownPlace.location, invite, kit: { file, code } }
  assert.equal((await old.ask('POST /libraries/restore', {}, restoring)).approved, true)
  await old.ask('DELETE /libraries/:id', { id: ownId })
  await laptop.ask('DELETE /libraries/:id', { id: ownId })

  // One computer stops, keeps what it has, and comes back later as a new one.
  await laptop.ask('POST /blocks', {}, { type: 'Task', name: 'the last', content: 'x' })
  // Divides the laptop's blocks: "the last" was written before and has to reach the others,
  // "alone" comes after and must stay here until the laptop joins again.
  await laptop.ask('POST /libraries/:id/stop-syncing', local)
  await laptop.ask('POST /blocks', {}, { type: 'Task', name: 'alone', content: 'x' })
  const refusal = await desk.refusal('POST /libraries/:id/stop-syncing', local)
  assert.match(refusal, /^This computer approves changes to your computers\./)
  const tellsOfStopping = async () =>
    (await desk.notices(id)).some(({ title }) => title === 'A computer stopped syncing')
  await desk.until(tellsOfStopping)
  assert.deepEqual(await namesOn(desk), ['from before', 'the last'])
  // It has the person's keys by now, which say whose it is.
  assert.notEqual(await add(laptop, 'A member’s new computer asked to join'), laptopId)
  await desk.until(async () => (await namesOn(desk)).includes('alone'))
  // The notice goes away by itself once the laptop is back.
  await desk.until(async () => !(await tellsOfStopping()))
  assert.deepEqual(await namesOn(laptop), ['alone', 'from before', 'the last'])
})

test('what somebody wrote where a library was before reaches its new place, also without their computer', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-moving-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const [ana, dan, ...evas] = await startPcs(t, ['Ana', 'Dan', 'Eva', 'Eva'])
  const { id } = await ana.ask('POST /libraries', {}, { name: 'Letters' })
  // The same id under two names: `id` fills the place in a path, while `libraryId` isn't named by
  // the path of /blocks and so goes into the query.
  const [team, ofTeam] = [{ id }, { libraryId: id }]
  let location = join(folder, 'Brindlewick - Letters')
  await ana.ask('POST /libraries/:id/connect', team, { location, createFolder: true })
  const { invite } = await ana.ask('GET /libraries/:id/invite', team)
  const letIn = async (pc: Pc, displayName: string) => {
    await pc.ask('POST /libraries/join', {}, { location, invite, alreadyMember: false })
    await ana.ask('POST /libraries/:id/sync', team)
    await ana.ask(APPROVE, { id, deviceId: await pc.deviceId() }, { displayName })
  }
  const textsOn = async (pc: Pc) => {
    await pc.ask('POST /libraries/:id/sync', team)
    return (await pc.ask('GET /blocks', ofTeam)).map(({ content }) => content).sort()
  }
  // Compares the lists as text joined by commas, so `texts` has to be in sorted order, as
  // `textsOn` gives it, and no text may contain a comma.
  const untilAll = async (pcs: readonly Pc[], texts: readonly string[]) => {
    for (const pc of pcs) await pc.until(async () => String(await textsOn(pc)) === String(texts))
  }
  const write = (pc: Pc, content: string) =>
    pc.ask('POST /blocks', ofTeam, { type: 'Task', name: content, content, folderId: null })
  await letIn(dan, 'Dan')
  const letter = await write(ana, 'letter')
  const old = await write(ana, 'old')

  // It moves twice. Each time Eva goes on in the old place, and her computer breaks before she hears of the new one.
  const texts: string[] = []
  // In the first turn Eva changes "letter" to "letter 0", adds "new 0" and deletes "old", which
  // leaves ["letter 0", "new 0"]. The second turn ends with ["letter 1", "new 0", "new 1"].
  for (const [at, eva] of evas.entries()) {
    await letIn(eva, 'Eva')
    await untilAll([dan, eva], at === 0 ? ['letter', 'old'] : texts)
    location = join(folder, `Place ${at}`)
    await ana.ask('POST /libraries/:id/new-folder', team, { location })
    await eva.ask('PATCH /blocks/:id', { id: letter.id }, { content: `letter ${at}` })
    await write(eva, `new ${at}`)
    if (at === 0) await eva.ask('DELETE /blocks/:id', { id: old.id })
    // Replaces the contents of the same array, which the next turn starts from.
    texts.splice(
      0,
      texts.length,
      `letter ${at}`,
      ...evas.slice(0, at + 1).map((_, n) => `new ${n}`),
    )
    // Dan has to have Eva's changes from the old place before she stops: from then on, his
    // computer is the one that can carry them over.
    await untilAll([eva, dan], texts)
    await eva.stop()
    await dan.ask('POST /libraries/:id/folder', team, { location })
    // Ana has worked in the new place since the move, so Eva's texts reach her by way of Dan.
    await untilAll([dan, ana], texts)
  }
})

/**
 * Starts them all at once but gives them in the order of the names, which the callers rely on when
 * they take the list apart.
 */
async function startPcs(t: TestContext, names: readonly string[]): Promise<Pc[]> {
  const pcs = await Promise.all(names.map((name) => Pc.start(name)))
  t.after(() => Promise.all(pcs.map((pc) => pc.stop())))
  return pcs
}
