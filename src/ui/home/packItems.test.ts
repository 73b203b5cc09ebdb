/*
 * Checks that block ids are gathered across packs and that embedded blocks follow their prompt.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isPackBlock, packItemIds } from './packItems.ts'

test('what packs have added is theirs, and so is what is embedded in their prompts', () => {
  const none = { version: 1, folders: {}, blocks: {}, prompts: {}, variables: {} }
  const ids = packItemIds({
    starter: { ...none, blocks: { role: 'b1' } },
    legal: { ...none, blocks: { role: 'b2' }, prompts: { letter: 'p1' } },
  })
  // The values are prompt ids: b4 sits in p1, which legal has added, b5 in p2, which no pack
  // lists, and b3 in none.
  const blocks = { b1: null, b2: null, b3: null, b4: 'p1', b5: 'p2' }
  assert.deepEqual(
    Object.entries(blocks)
      .filter(([id, scopedToPromptId]) => isPackBlock({ id, scopedToPromptId }, ids))
      .map(([id]) => id),
    ['b1', 'b2', 'b4'],
  )
})
