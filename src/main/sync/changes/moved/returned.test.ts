import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  createBlock,
  deleteBlock,
  getBlocks,
  getBlockVersions,
  updateBlock,
} from '../../../library/blocks/blocks.ts'
import { moveBlock } from '../../../library/moves.ts'
import { createPrompt, getPrompt, updatePrompt } from '../../../library/prompts/prompts.ts'
import { getPromptVersions, restorePromptVersion } from '../../../library/prompts/promptVersions.ts'
import { resolvePromptText } from '../../../library/prompts/resolve.ts'
import {
  getRecentlyDeleted,
  purgeDeletedItems,
  restoreDeletedItem,
} from '../../../library/recentlyDeleted.ts'
import { getDb } from '../../../storage/database.ts'
import { thisDeviceId } from '../../../storage/device.ts'
import { type Line, openTestPc, take, takeLine, writeLines } from '../testPcs.ts'
import { followReturned } from './returned.ts'
import { splitMovedEdits } from './splitting.ts'

const built = (name: string, blockId: string) => ({
  ...{ name, description: '', tags: [], saveMode: 'dynamic' as const },
  blockRefs: [{ blockId, includeName: false, includeType: false }],
})
const refsOf = (id: string, library?: string) =>
  getPrompt(id, library)!.blockRefs!.map(({ blockId }) => blockId)

test('what was taken home and restored, more than once, is there once and with its history', async (t) => {
  const owner = await openTestPc(t)
  let { id } = createBlock({ type: 'Role', name: 'b', content: 'old' }, 'team')
  const firstId = id
  const prompt = createPrompt(built('p', id), 'team')
  const made = writeLines('team', 'ana')
  updateBlock(id, { content: 'new' }, 'team')
  updatePrompt(prompt.id, { blockRefs: [] }, 'team')
  made.push(...writeLines('team', 'ana'))
  const taker = await openTestPc(t)
  take('team', made)
  const [takers, owners]: [Line[], Line[]] = [[], []]
  for (const _time of [1, 2]) {
    taker()
    moveBlock(id, 'local')
    updateBlock(id, { content: 'private' })
    const taken = writeLines('team', 'ana')
    owner()
    take('team', taken)
    id = restoreDeletedItem('block', id)!.id
    const restored = writeLines('team', 'ana')
    taker()
    take('team', restored)
    followReturned(getDb(), 'team')
    takers.push(...taken)
    owners.push(...restored)
  }
  const assertWhole = () => {
    assert.deepEqual(getRecentlyDeleted(['team']), [])
    const texts = getBlockVersions(id, 'team').map(({ content }) => content)
    assert.deepEqual(texts.sort(), ['new', 'old'])
    const uses = getPromptVersions(prompt.id, 'team').find(({ blockRefs }) => blockRefs?.length)!
    restorePromptVersion(prompt.id, uses.id, 'team')
    assert.deepEqual(refsOf(prompt.id, 'team'), [id])
  }
  assertWhole()

  // Who was off reads one of the two first.
  for (const lines of [
    [takers, owners],
    [owners, takers],
  ]) {
    await openTestPc(t)
    take('team', made)
    const own = createPrompt(built('own', firstId))
    for (const some of lines) {
      take('team', some)
      followReturned(getDb(), 'team')
    }
    assert.deepEqual(refsOf(own.id), [id])
    assertWhole()
  }
})

test('it is there once also for those who hear from its restorer alone that it had left', async (t) => {
  const ana = await openTestPc(t)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'b' }, 'team')
  const made = writeLines('team', 'ana')
  const own = createPrompt(built('own', id))
  // The taker was put out, and those lines count for nobody who hadn't read them.
  await openTestPc(t)
  take('team', made)
  moveBlock(id, 'local')
  const left = writeLines('team', 'dan')
  await openTestPc(t)
  take('team', [...made, ...left])
  const back = restoreDeletedItem('block', id)!
  const restored = writeLines('team', 'eva')
  ana()
  take('team', restored)
  followReturned(getDb(), 'team')
  assert.deepEqual([refsOf(own.id), getRecentlyDeleted(['team'])], [[back.id], []])
})

test('what was taken home and restored by somebody else is still by whoever wrote it', async (t) => {
  const jonas = await openTestPc(t)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'b' }, 'team')
  const author = thisDeviceId(getDb())
  const made = writeLines('team', 'jonas')
  const tim = await openTestPc(t)
  take('team', made)
  jonas()
  moveBlock(id, 'local')
  const left = writeLines('team', 'jonas')
  const marlene = await openTestPc(t)
  take('team', [...made, ...left])
  const back = restoreDeletedItem('block', id)!
  const restored = writeLines('team', 'marlene')
  const authors = () => getBlockVersions(back.id, 'team').map(({ authorId }) => authorId)
  for (const [pc, lines] of [
    [marlene, []],
    [jonas, restored],
    [tim, [...left, ...restored]],
  ] as const) {
    pc()
    take('team', lines)
    followReturned(getDb(), 'team')
    assert.deepEqual(authors(), [author])
  }
})

for (const id of ['b1', 'a:b', 'a:block:c']) {
  test(`what came from an older version as ${id} can be taken home and restored like all else`, async (t) => {
    await openTestPc(t)
    const { id: made } = createBlock({ type: 'Role', name: 'b', content: 'b' }, 'team')
    const lines = writeLines('team', 'ana').map((line) => {
      return { ...line, payload: line.payload.replaceAll(made, id) }
    })
    const other = await openTestPc(t)
    take('team', lines)
    const own = createPrompt(built('own', id))
    await openTestPc(t)
    take('team', lines)
    moveBlock(id, 'local')
    const left = writeLines('team', 'ana')
    await openTestPc(t)
    take('team', [...lines, ...left])
    const back = restoreDeletedItem('block', id)!
    const restored = writeLines('team', 'ana')
    other()
    take('team', [...left, ...restored])
    followReturned(getDb(), 'team')
    assert.deepEqual([refsOf(own.id), getRecentlyDeleted(['team'])], [[back.id], []])
  })
}

test('what names an item that was taken home while somebody edited it names the copy that stayed', async (t) => {
  const eva = await openTestPc(t)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'old' }, 'team')
  const made = writeLines('team', 'eva')
  const takeAll = (lines: readonly Line[], self: string) => {
    for (const line of lines) takeLine('team', line, self)
  }
  const ben = await openTestPc(t)
  takeAll(made, 'ben')
  // Neither has heard of the move.
  const bens = createPrompt(built('by Ben', id), 'team')
  const bensOwn = createPrompt(built('own', id))
  await openTestPc(t)
  takeAll(made, 'dan')
  moveBlock(id, 'local')
  const left = writeLines('team', 'dan')

  eva()
  updateBlock(id, { content: 'new' }, 'team')
  const evas = createPrompt(built('by Eva', id), 'team')
  const edited = writeLines('team', 'eva')
  takeAll(left, 'eva')
  splitMovedEdits(getDb(), 'team')
  const parted = writeLines('team', 'eva')
  ben()
  takeAll([...left, ...edited, ...parted], 'ben')
  followReturned(getDb(), 'team')
  const news = writeLines('team', 'ben')
  const [copy] = getBlocks('team')
  assert.deepEqual([copy.name, copy.content], ['b (edited while it was moved)', 'new'])
  assert.deepEqual(refsOf(bensOwn.id), [copy.id])
  eva()
  takeAll(news, 'eva')
  for (const turn of [eva, ben]) {
    turn()
    for (const prompt of [evas, bens]) assert.deepEqual(refsOf(prompt.id, 'team'), [copy.id])
  }
})

test('a prompt says of a block whether it was deleted for good, or only went elsewhere', async (t) => {
  const textOf = (id: string) => resolvePromptText(id)?.text
  const remove = async (id: string) => {
    deleteBlock(id)
    writeLines('local', 'ana')
    await purgeDeletedItems([{ entityType: 'block', id }])
  }
  const desk = await openTestPc(t)
  const { id: gone } = createBlock({ type: 'Role', name: 'b', content: 'b' })
  const { id: taken } = createBlock({ type: 'Role', name: 'c', content: 'c' }, 'team')
  const made = writeLines('team', 'ana')
  const prompts = [gone, taken].map((id) => createPrompt(built('p', id)).id)
  await remove(gone)
  for (const id of prompts) updatePrompt(id, { name: 'q' })
  const named = writeLines('local', 'ana')
  // Who joins now has never heard of the one.
  await openTestPc(t)
  take('team', made)
  take('local', named)
  moveBlock(taken, 'local')
  const left = writeLines('team', 'ana')
  await remove(taken)
  assert.deepEqual(prompts.map(textOf), ['[Block removed]', '[Block removed]'])
  desk()
  take('team', left)
  assert.deepEqual(prompts.map(textOf), ['[Block removed]', '[Block unavailable]'])
})
