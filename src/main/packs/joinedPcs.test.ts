import assert from 'node:assert/strict'
import { test } from 'node:test'
import { getBlocks, updateBlock } from '../library/blocks/blocks.ts'
import { getFolders } from '../library/folders.ts'
import { createPrompt, getPrompt, getPrompts } from '../library/prompts/prompts.ts'
import { getRecentlyDeleted } from '../library/recentlyDeleted.ts'
import { getVariables, updateVariable } from '../library/variables/variables.ts'
import { getSettings } from '../storage/settings.ts'
import { connectLibrary } from '../sync/flows/connect.ts'
import { restoreFromRecoveryKit } from '../sync/flows/restore.ts'
import { openTestFolders } from '../sync/flows/testLibraries.ts'
import { takePendingKit } from '../sync/store/pendingKit.ts'
import { addPack, listPacks } from './packs.ts'

test('what two computers have from the same pack is there once after joining them', async (t) => {
  const { newFolder } = await openTestFolders(t)
  await addPack('starter')
  const root = newFolder('own')
  const { blocks: first } = getSettings().packItems.starter!
  const [usedId, ownId, othersId] = Object.keys(first) as [string, string, string]
  updateBlock(first[ownId]!, { content: 'Words of the first' })
  await connectLibrary('local', root)
  const { file, code } = takePendingKit()!

  await openTestFolders(t)
  await addPack('legal')
  await addPack('starter')
  const { blocks: second } = getSettings().packItems.starter!
  updateBlock(second[othersId]!, { content: 'Words of the second' })
  const name = getVariables().find(({ name }) => name === 'my name')!
  updateVariable(name.id, { value: 'Ana' })
  const blockRefs = [{ blockId: second[usedId]!, includeName: true, includeType: true }]
  const words = { name: 'Mine', description: '', tags: [] }
  const mine = createPrompt({ ...words, saveMode: 'dynamic', blockRefs })
  await restoreFromRecoveryKit({ location: root, kit: { file, code } })

  const here = () => ({
    blocks: new Map(getBlocks().map(({ id, content }) => [id, content])),
    prompts: new Map(getPrompts().map(({ id, blockRefs }) => [id, blockRefs])),
    names: [...getFolders(), ...getVariables()].map(({ name }) => name).sort(),
    packItems: getSettings().packItems,
    states: listPacks().map(({ state }) => state),
  })
  const joined = here()
  assert.equal(new Set(joined.names).size, joined.names.length)
  assert.equal(getVariables().find(({ name }) => name === 'my name')!.value, 'Ana')
  assert.deepEqual(joined.states.slice(0, 3), ['all', 'none', 'all'])
  // What was changed stays beside the other, with the prompt that was built of it.
  assert.deepEqual([joined.blocks.size, joined.prompts.size], [20 + 13 + 1, 4 + 4 + 1 + 1])
  assert.equal(joined.blocks.get(first[ownId]!), 'Words of the first')
  assert.equal(joined.blocks.get(second[othersId]!), 'Words of the second')
  assert.equal(getPrompt(mine.id)?.blockRefs?.[0]?.blockId, first[usedId])
  assert.deepEqual(getRecentlyDeleted(), [])

  await openTestFolders(t)
  await restoreFromRecoveryKit({ location: root, kit: { file, code } })
  assert.deepEqual(here(), joined)
})
