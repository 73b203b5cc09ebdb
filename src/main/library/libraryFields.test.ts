import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { EntityType } from '../../shared/items.ts'
import { getDb } from '../storage/database.ts'
import { thisDeviceId } from '../storage/device.ts'
import { runAsClient } from '../storage/requestContext.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import { createBlock, deleteBlock, getBlock, getBlocks, updateBlock } from './blocks/blocks.ts'
import { withBlockLibraryFields, withPromptLibraryFields } from './libraryFields.ts'
import { createPrompt } from './prompts/prompts.ts'

const intro = { type: 'Intro', name: 'Hello', content: 'Hi' }

function othersRate(entityType: EntityType, id: string, ratings: number[]) {
  const rate = getDb().prepare("INSERT INTO item_ratings VALUES ('local', ?, ?, ?, ?, '')")
  for (const [member, rating] of ratings.entries()) rate.run(entityType, id, `m${member}`, rating)
}

test('an item shows the mean of all ratings, and a prompt that of its rated blocks', (t) => {
  openTestLibrary(t)
  const five = createBlock({ ...intro, rating: 5 })
  const three = createBlock(intro)
  othersRate('block', three.id, [2, 3, 4])
  const unrated = createBlock(intro)
  const deleted = createBlock({ ...intro, rating: 1 })
  assert.deepEqual(
    withBlockLibraryFields(getBlocks()).map((block) => [block.id, block.teamRating]),
    [
      [five.id, { average: 5, count: 1 }],
      [three.id, { average: 3, count: 3 }],
      [unrated.id, null],
      [deleted.id, { average: 1, count: 1 }],
    ],
  )

  deleteBlock(deleted.id)
  const blockRefs = [five, three, unrated, deleted, three].map((block) => ({
    blockId: block.id,
    includeName: false,
    includeType: false,
  }))
  const input = { name: 'Greeting', description: '', tags: [], rating: 5 }
  const built = createPrompt({ ...input, saveMode: 'dynamic', blockRefs })
  othersRate('prompt', built.id, [3, 4])
  const [prompt, text] = withPromptLibraryFields([
    built,
    createPrompt({ ...input, saveMode: 'static' }),
  ])
  assert.deepEqual(prompt?.teamRating, { average: 4, count: 3 })
  assert.deepEqual(prompt?.blockRating, { average: 11 / 3, count: 3 })
  assert.equal(text?.blockRating, null)
})

test('an item tells who made it and who changed it last', (t) => {
  openTestLibrary(t)
  const { id } = runAsClient('mcp', () => createBlock(intro))
  const me = thisDeviceId(getDb())
  const authors = () => {
    const [fields] = withBlockLibraryFields([getBlock(id)!])
    const { createdBy, createdViaAiApp, updatedBy, updatedViaAiApp } = fields!
    return [createdBy, createdViaAiApp, updatedBy, updatedViaAiApp]
  }
  assert.deepEqual(authors(), [me, true, me, true])
  updateBlock(id, { name: 'New' })
  assert.deepEqual(authors(), [me, true, me, false])
  getDb().exec('DELETE FROM block_versions')
  assert.deepEqual(authors(), [null, false, me, false])
})
