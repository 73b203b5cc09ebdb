import assert from 'node:assert/strict'
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createBlock, getBlocks, updateBlock } from '../../../library/blocks/blocks.ts'
import { createExpectedOutput, getExpectedOutputs } from '../../../library/expectedOutputs.ts'
import { createFolder, getFolders } from '../../../library/folders.ts'
import { createNote, deleteNote, getNotes } from '../../../library/notes.ts'
import {
  createPrompt,
  getPrompt,
  getPromptFilesWithText,
  getPrompts,
} from '../../../library/prompts/prompts.ts'
import { removeForGood } from '../../../library/recentlyDeleted.ts'
import { getDb } from '../../../storage/database.ts'
import { deleteSetting } from '../../../storage/settingRows.ts'
import { withoutSyncCapture } from '../../../storage/transactions.ts'
import { emptyDelete } from '../../changes/arriving/readPayload.ts'
import type { ChangePayload, SyncedKind } from '../../changes/items/payload.ts'
import { chooseFolderAgain, resyncLibrary } from '../../flows/folders.ts'
import { takeLeftOut } from '../../flows/takeLeftOut.ts'
import { SharedFolder } from '../../folder/sharedFolder.ts'
import { pagePath } from '../../format/layout.ts'
import { LocationError } from '../../host.ts'
import { addMember, newPerson, type TestPerson } from '../../members/testTeam.ts'
import { listIssues } from '../../store/issues.ts'
import { updateSyncRow } from '../../store/syncRow.ts'
import { onRead, openTestFolder, TEAM } from '../testFolder.ts'

/** A team's library with a thing of each kind, all of which Dan may change. `last` gives how the others have one. */
async function openTeam(...args: Parameters<typeof openTestFolder>) {
  const folder = await openTestFolder(...args)
  const { sync, written, sign, dan } = folder
  const folderId = createFolder({ name: 'f', parentId: null }, TEAM).id
  const block = createBlock({ type: 'Role', name: 'b', content: 'first', folderId }, TEAM)
  createNote('block', block.id, { content: 'note' }, TEAM)
  const text = { saveMode: 'static', staticText: 'x', kind: 'skill' } as const
  const files = [{ path: 'a.md', text: 'file' }]
  createPrompt({ ...text, name: 's', description: '', tags: [], files }, TEAM)
  await sync()
  const lines = written().flatMap((page) => page.lines)
  const last = (kind: SyncedKind) => lines.findLast(({ payload }) => payload.kind === kind)!.payload
  /** By somebody who hadn't read what he wrote last. */
  const removeDan = () => sign([{ type: 'remove-member', memberId: dan.memberId }], new Map())
  return { ...folder, last, removeDan, block }
}

/** Everything of the team that can be seen here. */
function present() {
  return {
    blocks: getBlocks(TEAM).map(({ id, content, tags, folderId }) => ({
      ...{ id, content, tags, folderId },
      notes: getNotes('block', id, TEAM).map(({ content, updatedBy }) => [content, updatedBy]),
    })),
    prompts: getPrompts(TEAM).map(({ id, staticText }) => [
      staticText,
      getPromptFilesWithText(id, TEAM)?.map(({ path, text }) => [path, text]),
    ]),
    folders: getFolders(TEAM).map(({ name }) => name),
  }
}

const rewritten = (row: object) => (payload: ChangePayload) => ({
  ...payload,
  row: { ...payload.row, ...row },
})
const deleted = ({ kind, id }: ChangePayload) => emptyDelete(kind as SyncedKind, id)
const toRecentlyDeleted = (payload: ChangePayload) => ({
  ...rewritten({ deleted_at: new Date().toISOString() })(payload),
  op: 'delete',
})
const asNew = (row: object) => (payload: ChangePayload) => ({
  ...rewritten(row)(payload),
  id: `new-${payload.kind}`,
})

for (const [what, kind, change] of [
  ['a text', 'block', rewritten({ content: 'Dan’s' })],
  ['a deletion', 'block', toRecentlyDeleted],
  ['a comment', 'note', rewritten({ content: 'Dan’s' })],
  ['a deleted comment', 'note', deleted],
  ['a new comment', 'note', asNew({ content: 'Dan’s' })],
  ['a file of a Skill', 'skillFile', rewritten({ content: 'Dans' })],
  ['a deleted file', 'skillFile', deleted],
  ['a new file', 'skillFile', asNew({ path: 'b.md' })],
  ['a deleted Skill', 'prompt', toRecentlyDeleted],
  ['a new Skill', 'prompt', asNew({ static_text: 'Dan’s' })],
  ['a folder’s name', 'folder', rewritten({ name: 'Dan’s' })],
  ['a deleted folder', 'folder', deleted],
] as [string, SyncedKind, (payload: ChangePayload) => object][]) {
  test(`what somebody changed last before they were removed is as before: ${what}`, async (t) => {
    const { danPc, sync, last, removeDan } = await openTeam(t)
    const before = present()
    danPc.add(change(last(kind)))
    danPc.send()
    await sync()
    assert.notDeepEqual(present(), before)
    removeDan()
    await sync()
    assert.deepEqual(present(), before)
  })
}

test('what had gone for good with a deletion that doesn’t count is back, with all that belongs to it', async (t) => {
  const { danPc, sync, last, removeDan, block } = await openTeam(t)
  const { id } = createNote('block', block.id, { content: 'deleted before' }, TEAM)!
  await sync()
  deleteNote(id, TEAM)
  await sync()
  const before = present()
  for (const kind of ['block', 'prompt'] as const) danPc.add(toRecentlyDeleted(last(kind)))
  danPc.send()
  await sync()
  const prompt = last('prompt').id
  withoutSyncCapture(getDb(), () => {
    removeForGood(getDb(), 'block', [block.id])
    removeForGood(getDb(), 'prompt', [prompt])
  })
  removeDan()
  await sync()
  assert.deepEqual(present(), before)
})

test('who could only read for a while, and has sent that again, is removed later: it stays', async (t) => {
  const { danPc, sync, last, sign, dan } = await openTeam(t)
  const setRole = (role: 'editor' | 'reader', seen?: Parameters<typeof sign>[1]) =>
    sign([{ type: 'set-role', memberId: dan.memberId, role }], seen)
  const change = rewritten({ content: 'Dan’s' })(last('block'))
  const { ts } = danPc.add(change).h
  danPc.send()
  await sync()
  setRole('reader', new Map())
  await sync()
  assert.equal(getBlocks(TEAM)[0].content, 'first')

  setRole('editor')
  const before = change.row.created_at
  danPc.add({ ...change, changedAt: { others: before, text: ts }, changedFrom: {} })
  danPc.send()
  await sync()
  sign([{ type: 'remove-member', memberId: dan.memberId }])
  await sync()
  assert.equal(getBlocks(TEAM)[0].content, 'Dan’s')
})

test('who was removed, and is back under new keys, keeps what they have sent again', async (t) => {
  const { danPc, otherPc, lib, sync, last, sign, removeDan } = await openTeam(t)
  const change = rewritten({ content: 'Dan’s' })(last('block'))
  const { ts } = danPc.add(change).h
  danPc.send()
  await sync()
  removeDan()
  const again = newPerson()
  sign([addMember(lib, again, 'editor')])
  await sync()
  const newPc = otherPc(again.pcs[0])
  newPc.add({ ...change, changedAt: { others: change.row.created_at, text: ts }, changedFrom: {} })
  newPc.send()
  await sync()
  // An earlier version had taken all of that, and settled nothing.
  deleteSetting(`internal:lateChanges:${TEAM}`)
  await sync()
  assert.equal(getBlocks(TEAM)[0].content, 'Dan’s')
})

for (const [what, days, isHeard, text] of [
  ['stays where that has stood for long', 31, true, 'Dan’s'],
  ['is as before where it hasn’t', 29, true, 'first'],
  ['is as before where this computer was off meanwhile', 31, false, 'first'],
] as const) {
  test(`an update after somebody’s last change came too late: it ${what}`, async (t) => {
    let passed = 0
    const later = () => new Date(Date.now() + passed * 24 * 60 * 60 * 1000)
    const { danPc, dan, sync, last, sign } = await openTeam(t, later)
    danPc.add(rewritten({ content: 'Dan’s' })(last('block')))
    danPc.send()
    await sync()
    const { memberId } = dan
    const { version } = sign([{ type: 'set-role', memberId, role: 'reader' }], new Map()).record
    passed = days
    deleteSetting(`internal:lateChanges:${TEAM}`)
    if (!isHeard) updateSyncRow(TEAM, { head_version: version - 1 })
    await sync()
    assert.equal(getBlocks(TEAM)[0].content, text)
    sign([{ type: 'remove-member', memberId }])
    await sync()
    assert.equal(getBlocks(TEAM)[0].content, text)
  })
}

test('a removal is settled a month later where the folder has lost some of the removed one’s lines', async (t) => {
  let passed = 0
  const later = () => new Date(Date.now() + passed * 24 * 60 * 60 * 1000)
  const { danPc, sync, last, removeDan } = await openTeam(t, later)
  danPc.add(last('folder'))
  danPc.add(rewritten({ content: 'Dan’s' })(last('block')))
  danPc.send()
  await sync()
  removeDan()
  danPc.send('9031-01-01-0001', danPc.lines.slice(0, 1))
  await sync()
  assert.equal(getBlocks(TEAM)[0].content, 'Dan’s')
  passed = 31
  danPc.send('9031-01-02-0001', [])
  await sync()
  assert.equal(getBlocks(TEAM)[0].content, 'first')
})

test('what somebody wrote who left before stays, also where the folder has lost it', async (t) => {
  const { danPc, otherPc, lib, root, sync, last, sign, removeDan } = await openTeam(t)
  const gus = newPerson()
  sign([addMember(lib, gus, 'editor')])
  const gusPc = otherPc(gus.pcs[0])
  gusPc.add(last('folder'))
  gusPc.send('9031-01-01-0001')
  const change = rewritten({ content: 'Gus’s' })(last('block'))
  const { ts } = gusPc.add(change).h
  gusPc.send('9031-01-02-0001', gusPc.lines.slice(1))
  await sync()
  sign([{ type: 'remove-member', memberId: gus.memberId }])
  const tagged = rewritten({ tags: '["Dan’s"]' })(change)
  danPc.add({
    ...tagged,
    changedAt: { others: ts, tags: new Date().toISOString() },
    changedFrom: { tags: ts },
  })
  danPc.send()
  await sync()
  assert.deepEqual(getBlocks(TEAM)[0].tags, ['Dan’s'])
  rmSync(join(root, pagePath(gusPc.keys.deviceId, '9031-01-02-0001')))
  removeDan()
  await sync()
  const [{ content, tags }] = getBlocks(TEAM)
  assert.deepEqual([content, tags], ['Gus’s', []])
})

test('what is edited while a removal is settled doesn’t keep the removed one’s text', async (t) => {
  const { danPc, root, sync, last, removeDan, block } = await openTeam(t)
  danPc.add(rewritten({ content: 'Dan’s' })(last('block')))
  danPc.send()
  await sync()
  removeDan()
  const path = pagePath(danPc.keys.deviceId, '9031-01-01-0001')
  onRead(t, path, async () => {
    if (getBlocks(TEAM)[0].tags.length === 0) updateBlock(block.id, { tags: ['Ana’s'] }, TEAM)
    return readFileSync(join(root, path))
  })
  await sync()
  await sync()
  const [{ content, tags }] = getBlocks(TEAM)
  assert.deepEqual([content, tags], ['first', ['Ana’s']])
})

for (const [why, holdBack] of [
  [
    'may only read',
    ({ sign, ana, dan }) => {
      const setRole = (role: 'owner' | 'reader' | 'editor', { memberId } = ana) =>
        sign([{ type: 'set-role', memberId, role }], new Map())
      setRole('owner', dan)
      sign([{ type: 'transfer', memberId: dan.memberId }], new Map())
      setRole('reader')
      return () => setRole('editor')
    },
  ],
  [
    'has a folder without space',
    (_team, t) => {
      const full = { ok: true, writable: false, isFull: true } as const
      const { mock } = t.mock.method(SharedFolder.prototype, 'probe', async () => full)
      return () => mock.restore()
    },
  ],
] as [string, (team: Awaited<ReturnType<typeof openTeam>>, t: TestContext) => () => void][]) {
  test(`what waits here of who ${why} leaves without a removed one’s text`, async (t) => {
    const team = await openTeam(t)
    const { otherPc, lib, sign, sync, last, block } = team
    const eva = newPerson()
    sign([addMember(lib, eva, 'editor')])
    const evaPc = otherPc(eva.pcs[0])
    evaPc.add(rewritten({ content: 'Eva’s' })(last('block')))
    evaPc.send()
    await sync()
    const release = holdBack(team, t)
    updateBlock(block.id, { tags: ['Ana’s'] }, TEAM)
    sign([{ type: 'remove-member', memberId: eva.memberId }], new Map())
    await sync()
    release()
    await sync()
    const [{ content, tags }] = getBlocks(TEAM)
    assert.deepEqual([content, tags], ['first', ['Ana’s']])
  })
}

test('a removal that waits for a file is settled once that is back, also after a re-sync', async (t) => {
  let now = Date.now()
  const { danPc, otherPc, lib, sign, sync, last, removeDan } = await openTeam(
    t,
    () => new Date(now),
  )
  const gus = newPerson()
  sign([addMember(lib, gus, 'editor')])
  const gusPc = otherPc(gus.pcs[0])
  gusPc.add(asNew({})(last('block')))
  gusPc.send()
  danPc.add(rewritten({ content: 'Dan’s' })(last('block')))
  danPc.send()
  await sync()
  const path = pagePath(gusPc.keys.deviceId, '9031-01-01-0001')
  const away = onRead(t, path, async () => {
    throw new LocationError('not-available', '')
  })
  removeDan()
  await sync()
  const dansPath = pagePath(danPc.keys.deviceId, '9031-01-01-0001')
  const looks = () => away.mock.calls.filter((call) => call.arguments[0] === dansPath).length
  const before = looks()
  createFolder({ name: 'a save', parentId: null }, TEAM)
  gusPc.add(last('folder'))
  gusPc.send()
  await sync()
  assert.equal(looks(), before, 'all was read again because people go on writing')
  createFolder({ name: 'written just before', parentId: null }, TEAM)
  await resyncLibrary(TEAM)
  await sync()
  const contents = () => getBlocks(TEAM).map(({ content }) => content)
  assert.deepEqual(contents(), ['Dan’s', 'first'])
  away.mock.restore()
  now += 60 * 60 * 1000
  await sync()
  assert.deepEqual(contents(), ['first', 'first'])
})

for (const [what, makeBefore] of [
  [
    'that took the lines of a computer’s copy instead',
    async ({ otherPc, last, sync }, gus) => {
      for (const contents of [['a', 'aa'], ['b']]) {
        const gusPc = otherPc(gus.pcs[0])
        for (const content of contents) gusPc.add(asNew({ content })(last('block')))
        gusPc.send()
        await sync()
      }
    },
  ],
  [
    'when the folder has lost a page of somebody who left',
    async ({ root, otherPc, last, sync, sign }, gus) => {
      const gusPc = otherPc(gus.pcs[0])
      for (const page of ['9031-01-01-0001', '9031-01-02-0001']) {
        gusPc.send(page, [gusPc.add(asNew({ content: page })(last('block')))])
      }
      await sync()
      sign([{ type: 'remove-member', memberId: gus.memberId }])
      await sync()
      rmSync(join(root, pagePath(gusPc.keys.deviceId, '9031-01-01-0001')))
    },
  ],
] as [string, (team: Awaited<ReturnType<typeof openTeam>>, gus: TestPerson) => Promise<void>][]) {
  test(`a removal is settled after a re-sync, too, ${what}`, async (t) => {
    const team = await openTeam(t)
    const { danPc, lib, sign, sync, last, removeDan } = team
    const gus = newPerson()
    sign([addMember(lib, gus, 'editor')])
    await makeBefore(team, gus)
    await resyncLibrary(TEAM)
    danPc.add(rewritten({ content: 'Dan’s' })(last('block')))
    danPc.send()
    await sync()
    removeDan()
    await sync()
    assert.ok(getBlocks(TEAM).some(({ content }) => content === 'first'))
  })
}

test('who may write for a while, until another removal is settled, changes nothing for good', async (t) => {
  let now = Date.now()
  const team = await openTeam(t, () => new Date(now))
  const { danPc, otherPc, lib, dan, sync, last, sign, removeDan } = team
  const gus = newPerson()
  sign([addMember(lib, gus, 'editor')])
  const gusPc = otherPc(gus.pcs[0])
  gusPc.add(asNew({})(last('block')))
  gusPc.send()
  const setRole = (role: 'reader' | 'editor') =>
    sign([{ type: 'set-role', memberId: dan.memberId, role }])
  setRole('reader')
  await sync()
  const path = pagePath(gusPc.keys.deviceId, '9031-01-01-0001')
  const away = onRead(t, path, async () => {
    throw new LocationError('not-available', '')
  })
  sign([{ type: 'remove-member', memberId: gus.memberId }], new Map())
  setRole('editor')
  await sync()
  danPc.add(rewritten({ content: 'Dan’s' })(last('block')))
  danPc.send()
  await sync()
  removeDan()
  await sync()
  assert.ok(getBlocks(TEAM).some(({ content }) => content === 'Dan’s'))
  away.mock.restore()
  now += 10 * 60 * 1000
  await sync()
  assert.deepEqual(
    getBlocks(TEAM).map(({ content }) => content),
    ['first'],
  )
})

test('a removal is settled in a new folder, too, to which somebody’s computer has never come', async (t) => {
  const { danPc, otherPc, root, lib, sync, last, sign, removeDan } = await openTeam(t)
  const gus = newPerson()
  sign([addMember(lib, gus, 'editor')])
  const gusPc = otherPc(gus.pcs[0])
  gusPc.add(last('folder'))
  gusPc.send()
  await sync()
  const before = present()
  const next = mkdtempSync(join(tmpdir(), 'brindlewick-shared-'))
  t.after(() => rmSync(next, { recursive: true }))
  cpSync(root, next, { recursive: true })
  rmSync(join(next, 'pages', gusPc.keys.deviceId), { recursive: true })
  await chooseFolderAgain(TEAM, next)
  danPc.add(rewritten({ content: 'Dan’s' })(last('block')))
  danPc.add({ ...last('block'), id: 'new', row: { ...last('block').row, created_at: '9031' } })
  const page = '9031-01-01-0001'
  mkdirSync(join(next, 'pages', danPc.keys.deviceId))
  writeFileSync(join(next, pagePath(danPc.keys.deviceId, page)), danPc.page(page, danPc.lines))
  await sync()
  assert.equal(getBlocks(TEAM).length, 2)
  removeDan()
  await sync()
  assert.deepEqual(present(), before)
})

test('something new of somebody who was removed stays where somebody else has built on it', async (t) => {
  const { danPc, sync, last, removeDan } = await openTeam(t)
  const block = last('block')
  for (const id of ['used', 'unused']) danPc.add({ ...block, id, row: { ...block.row, name: id } })
  const remark = { ...last('note'), id: 'remark', row: { ...last('note').row, entity_id: 'used' } }
  danPc.add(remark)
  danPc.send()
  await sync()
  createNote('block', 'used', { content: 'Ana’s' }, TEAM)
  const refs = [{ blockId: 'used', includeName: false, includeType: false }]
  const labels = { name: 'p', description: '', tags: [] }
  const { id } = createPrompt({ ...labels, saveMode: 'dynamic', blockRefs: refs }, TEAM)
  await sync()
  removeDan()
  await sync()
  const names = getBlocks(TEAM).map(({ name }) => name)
  assert.deepEqual(names.sort(), ['b', 'used'])
  assert.equal(getPrompt(id, TEAM)!.blockRefs!.length, 1)
  // His comment would be Ana's for everybody else.
  const notes = getNotes('block', 'used', TEAM).map(({ content }) => content)
  assert.deepEqual(notes, ['Ana’s'])
})

test('a new Skill of somebody who was removed comes back without the files that don’t count', async (t) => {
  const { danPc, otherPc, lib, sync, last, sign, removeDan } = await openTeam(t)
  const gus = newPerson()
  sign([addMember(lib, gus, 'editor')])
  const skill = asNew({})(last('prompt'))
  danPc.add(skill)
  danPc.add(asNew({ prompt_id: skill.id })(last('skillFile')))
  danPc.send()
  await sync()
  const files = () => getPromptFilesWithText(skill.id, TEAM)?.map(({ path }) => path)
  assert.deepEqual(files(), ['a.md'])
  removeDan()
  await sync()
  assert.equal(getPrompt(skill.id, TEAM), null)
  const gusPc = otherPc(gus.pcs[0])
  gusPc.add(skill)
  gusPc.send()
  await sync()
  assert.deepEqual(files(), [])
})

test('a prompt that comes back after a removal brings no output of its own block that doesn’t count', async (t) => {
  const { danPc, otherPc, lib, sync, last, sign, written, removeDan, block } = await openTeam(t)
  const gus = newPerson()
  sign([addMember(lib, gus, 'editor')])
  const output = { content: 'Good', aiTool: '', aiModel: '' }
  createExpectedOutput('block', block.id, output, TEAM)
  await sync()
  const { payload } = written()
    .flatMap(({ lines }) => lines)
    .at(-1)!
  const prompt = asNew({})(last('prompt'))
  const own = asNew({ scoped_to_prompt_id: prompt.id })(last('block'))
  for (const change of [own, prompt, asNew({ entity_id: own.id })(payload)]) danPc.add(change)
  danPc.send()
  await sync()
  const outputs = () => getExpectedOutputs('block', own.id, TEAM).length
  assert.equal(outputs(), 1)
  removeDan()
  await sync()
  const gusPc = otherPc(gus.pcs[0])
  gusPc.add(prompt)
  gusPc.add(own, { ts: String(prompt.row.created_at) })
  gusPc.send()
  await sync()
  assert.ok(getPrompt(prompt.id, TEAM))
  assert.equal(outputs(), 0)
})

test('a click takes in what its notice has named, and nothing that was written since', async (t) => {
  const { danPc, sync, last, removeDan, block } = await openTeam(t)
  const add = (content: string) => {
    danPc.add({ ...last('block'), row: { ...last('block').row, content } })
    danPc.send()
  }
  const leftOut = () => listIssues(TEAM).find(({ code }) => code === 'left-out')
  const text = () => getBlocks(TEAM).find(({ id }) => id === block.id)!.content
  removeDan()
  add('Dan’s')
  await sync()
  const { detail } = leftOut()!
  add('a thief’s')
  await sync()
  await takeLeftOut(TEAM, danPc.keys.deviceId, detail!)
  assert.equal(text(), 'Dan’s')

  const next = leftOut()!.detail!
  assert.notEqual(next, detail)
  updateBlock(block.id, { content: 'Ana’s' }, TEAM)
  await sync()
  await takeLeftOut(TEAM, danPc.keys.deviceId, next)
  assert.equal(text(), 'Ana’s')
})
