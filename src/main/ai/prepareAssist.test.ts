/*
 * Builds requests with `prepareAssist`, without sending them, and reads from the system prompt
 * which stored blocks it quotes as examples.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AiAssistBody } from '../../shared/schemas/ai.ts'
import { createBlock } from '../library/blocks/blocks.ts'
import { createLibrary } from '../storage/libraries.ts'
import { getSettings, updateSettings } from '../storage/settings.ts'
import { prepareAssist } from './prepareAssist.ts'
import { openTestProviders } from './testProviders.ts'

test('own examples come from the library of the block, without the block itself', async (t) => {
  await openTestProviders(t)
  // Five is more than the two blocks each library gets here, so one that is missing was left out
  // by choice, not by the limit.
  const ownExamples = { enabled: true, count: 5, maxChars: 500 }
  updateSettings({ aiInstructions: { ...getSettings().aiInstructions, ownExamples } })
  const team = createLibrary({ name: 'Team' })
  const add = (content: string, libraryId?: string) =>
    createBlock({ name: 'x', type: 'Role', content }, libraryId).id
  const first = add('First')
  add('Second')
  const third = add('Third', team.id)
  add('Fourth', team.id)

  const examples = (body: Partial<AiAssistBody>) => {
    const asked = { target: 'block', blockType: 'Role', text: 'x', ...body } as const
    const { system } = prepareAssist(asked).request
    // Sorted, since the order of the examples doesn't matter here; no match at all gives an empty
    // list.
    return system.match(/(?<=<example>\n)(First|Second|Third|Fourth)/g)?.sort() ?? []
  }
  assert.deepEqual(examples({}), ['First', 'Second'])
  assert.deepEqual(examples({ itemId: first }), ['Second'])
  assert.deepEqual(examples({ itemId: third }), ['Fourth'])
  // The type is still `Role`, but `ownExamplesFor` returns early for a target that isn't a block.
  assert.deepEqual(examples({ target: 'staticPrompt' }), [])
})
