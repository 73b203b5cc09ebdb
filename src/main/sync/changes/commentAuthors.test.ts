import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createBlock } from '../../library/blocks/blocks.ts'
import { moveBlock } from '../../library/moves.ts'
import { createNote, getNotes, updateNote } from '../../library/notes.ts'
import { getDb } from '../../storage/database.ts'
import { thisDeviceId } from '../../storage/device.ts'
import { openTestPc, takeLine, writeLines } from './testPcs.ts'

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
    [1, [anasPc, anasPc]],
    [2, [anasPc, bobsPc]],
  ] as const) {
    bob()
    moveBlock(id, 'local')
    const away = writeLines('team', 'bob')
    if (round === 2) updateNote(getNotes('block', id)[1]!.id, { content: 'Fine' })
    moveBlock(id, 'team')
    const back = writeLines('team', 'bob')
    ana()
    for (const line of [...away, ...back]) takeLine('team', line, 'ana')
    assert.deepEqual(
      getNotes('block', id, 'team').map(({ updatedBy }) => updatedBy),
      authors,
    )
  }
})
