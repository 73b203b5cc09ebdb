import assert from 'node:assert/strict'
import { test } from 'node:test'
import { testBlock } from '../library/entries/testItems.ts'
import { codeFromChat } from './codeFromChat.ts'

test('code from a chat keeps the words of blocks that only their prompt has', async () => {
  const listed = testBlock('listed', { content: 'x\\_y' })
  const own = testBlock('own', { content: 'Count 2\\*3', scopedToPromptId: 'letter' })
  const blocks = [listed, own].map(({ id, content }) => ({ id, type: 'role', content }))
  const read = await codeFromChat(JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks }), {
    blocks: [listed],
    blockTypes: ['Role'],
    readSome: async (ids) => [own].filter(({ id }) => ids.includes(id)),
  })
  const stored = blocks.map((block) => ({ ...block, type: 'Role' }))
  assert.deepEqual(JSON.parse(read.code).blocks, stored)
  assert.deepEqual(read.blocks, [listed, own])
})
