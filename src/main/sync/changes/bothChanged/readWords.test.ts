import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createBlock, getBlockVersions, updateBlock } from '../../../library/blocks/blocks.ts'
import { createPrompt, getPrompts } from '../../../library/prompts/prompts.ts'
import { getPromptVersions } from '../../../library/prompts/promptVersions.ts'
import { removeLibraryFromThisPc } from '../../../library/removeLibrary.ts'
import { getDb } from '../../../storage/database.ts'
import { simultaneousEditNotifications } from '../../answers/notifications.ts'
import { resend } from '../items/outbox.ts'
import { openTestPc, take, writeLines } from '../testPcs.ts'

test('two computers that keep the same text of a library have edited nothing', async (t) => {
  const desk = await openTestPc(t)
  const laptop = await openTestPc(t)
  desk()
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'theirs' }, 'team')
  const blockRefs = [{ blockId: id, includeName: false, includeType: false }]
  createPrompt({ name: 'p', description: '', tags: [], saveMode: 'dynamic', blockRefs })
  const made = ['local', 'team'].map((library) => writeLines(library, 'ana'))
  laptop()
  for (const [index, library] of ['local', 'team'].entries()) take(library, made[index])
  await removeLibraryFromThisPc('team')
  const kept = writeLines('local', 'ana')
  desk()
  await removeLibraryFromThisPc('team')
  const keptToo = writeLines('local', 'ana')
  take('local', kept)
  const seen = () => {
    const [{ id: promptId, blockRefs: refs }] = getPrompts()
    return [
      simultaneousEditNotifications().length,
      getPromptVersions(promptId).map(({ embeddedBlocks }) => embeddedBlocks?.[0].content),
      getBlockVersions(refs![0].blockId).length,
    ]
  }
  const here = seen()
  laptop()
  take('local', keptToo)
  assert.deepEqual(
    [here, seen()],
    [
      [0, ['theirs', 'theirs'], 1],
      [0, ['theirs', 'theirs'], 1],
    ],
  )
})

test('who comes back and sends again what the others know has edited nothing', async (t) => {
  const [dan, ana] = [await openTestPc(t), await openTestPc(t)]
  dan()
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'Dan’s' }, 'team')
  const made = writeLines('team', 'dan')
  ana()
  take('team', made)
  updateBlock(id, { content: 'Ana’s' }, 'team')
  writeLines('team', 'ana')
  dan()
  resend(getDb(), 'team', [{ kind: 'block', id }])
  const again = writeLines('team', 'dan')
  ana()
  take('team', again)
  const texts = getBlockVersions(id, 'team').map(({ content }) => content)
  assert.deepEqual([texts, simultaneousEditNotifications()], [['Ana’s', 'Dan’s'], []])
})

test('whether two edited at the same time is a matter of what they had read, not of clocks', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() })
  for (const library of ['local', 'team']) {
    const [laptop, desk] = [await openTestPc(t), await openTestPc(t)]
    const began = Date.now()
    const at = (pc: () => void, minutes: number) => {
      pc()
      getDb().function('strftime', { varargs: true }, () => new Date().toISOString())
      t.mock.timers.setTime(began + minutes * 60 * 1000)
    }
    // The laptop's clock is ten minutes ahead, and the desk goes on with what it has read.
    at(laptop, 10)
    const { id } = createBlock({ type: 'Role', name: 'b', content: 'one' }, library)
    const lines = writeLines(library, 'ana')
    updateBlock(id, { content: 'two' }, library)
    lines.push(...writeLines(library, 'ana'))
    at(desk, 1)
    take(library, lines)
    for (const content of ['three', 'four']) {
      updateBlock(id, { content }, library)
      const edit = writeLines(library, 'ana')
      at(laptop, 12)
      take(library, edit)
      assert.deepEqual(simultaneousEditNotifications(), [])
      at(desk, 3)
    }

    // For hours, neither hears of the other.
    at(laptop, 60)
    updateBlock(id, { content: 'five' }, library)
    const laptops = writeLines(library, 'ana')
    at(desk, 600)
    updateBlock(id, { content: 'six' }, library)
    const desks = writeLines(library, 'ana')
    for (const [pc, others] of [
      [desk, laptops],
      [laptop, desks],
    ] as const) {
      at(pc, 610)
      take(library, others)
      assert.equal(simultaneousEditNotifications().length, 1)
    }
  }
})
