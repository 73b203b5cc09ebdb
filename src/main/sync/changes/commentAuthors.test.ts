import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createBlock, getBlocks } from '../../library/blocks/blocks.ts'
import { moveBlock } from '../../library/moves.ts'
import { createNote, getNotes, updateNote } from '../../library/notes.ts'
import { restoreDeletedItem } from '../../library/recentlyDeleted.ts'
import { getDb } from '../../storage/database.ts'
import { thisDeviceId } from '../../storage/device.ts'
import { openTestPc, takeLine, writeLines } from './testPcs.ts'

/** By which computer each comment in the team was written. */
const authorsOf = (blockId: string) =>
  Object.fromEntries(
    getNotes('block', blockId, 'team').map(({ content, updatedBy }) => [content, updatedBy]),
  )

test('a comment stays its author’s when somebody else takes its item away and back, but for what they change', async (t) => {
  const ana = await openTestPc(t)
  const anasPc = thisDeviceId(getDb())
  const { id } = createBlock({ type: 'Task', name: 'Letter', content: 'Dear' }, 'team')
  for (const content of ['Too short', 'Too long']) createNote('block', id, { content }, 'team')
  const first = writeLines('team', 'ana')
  const bob = await openTestPc(t)
  const bobsPc = thisDeviceId(getDb())
  for (const line of first) takeLine('team', line, 'bob')

  for (const [round, authors] of [
    [1, { 'Too short': anasPc, 'Too long': anasPc }],
    [2, { 'Too short': anasPc, Fine: bobsPc }],
  ] as const) {
    bob()
    moveBlock(id, 'local')
    const away = writeLines('team', 'bob')
    const long = getNotes('block', id).find(({ content }) => content === 'Too long')!
    if (round === 2) updateNote(long.id, { content: 'Fine' })
    moveBlock(id, 'team')
    const back = writeLines('team', 'bob')
    ana()
    for (const line of [...away, ...back]) takeLine('team', line, 'ana')
    assert.deepEqual(authorsOf(id), authors)
  }
})

test('a comment stays its author’s when an owner restores an item that somebody took away', async (t) => {
  const ana = await openTestPc(t)
  const anasPc = thisDeviceId(getDb())
  const { id } = createBlock({ type: 'Task', name: 'Letter', content: 'Dear' }, 'team')
  createNote('block', id, { content: 'Too short' }, 'team')
  const first = writeLines('team', 'ana')
  const pcs = { bob: await openTestPc(t), dan: await openTestPc(t) }
  for (const [name, turn] of Object.entries(pcs)) {
    turn()
    for (const line of first) takeLine('team', line, name)
  }
  pcs.bob()
  moveBlock(id, 'local')
  const away = writeLines('team', 'bob')
  pcs.dan()
  for (const line of away) takeLine('team', line, 'dan')
  restoreDeletedItem('block', id)
  const back = writeLines('team', 'dan')
  ana()
  for (const line of [...away, ...back]) takeLine('team', line, 'ana')
  const [restored] = getBlocks('team')
  assert.deepEqual(authorsOf(restored!.id), { 'Too short': anasPc })
})
