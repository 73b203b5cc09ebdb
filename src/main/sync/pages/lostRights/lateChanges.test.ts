import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createBlock, getBlocks, updateBlock } from '../../../library/blocks/blocks.ts'
import { createFolder, getFolders } from '../../../library/folders.ts'
import { createNote, getNotes } from '../../../library/notes.ts'
import {
  createPrompt,
  getPrompt,
  getPromptFilesWithText,
  getPrompts,
} from '../../../library/prompts/prompts.ts'
import { removeForGood } from '../../../library/recentlyDeleted.ts'
import { getDb } from '../../../storage/database.ts'
import { withoutSyncCapture } from '../../../storage/transactions.ts'
import { emptyDelete } from '../../changes/arriving/readPayload.ts'
import type { ChangePayload, SyncedKind } from '../../changes/items/payload.ts'
import { takeLeftOut } from '../../flows/takeLeftOut.ts'
import { listIssues } from '../../store/issues.ts'
import { openTestFolder, TEAM } from '../testFolder.ts'

/** A team's library with a thing of each kind, all of which Dan may change. `last` gives how the others have one. */
async function openTeam(t: Parameters<typeof openTestFolder>[0]) {
  const folder = await openTestFolder(t)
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
