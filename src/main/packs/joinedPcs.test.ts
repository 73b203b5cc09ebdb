/*
 * Plays several computers in one process, each with a library of its own, and checks that the same
 * pack added on two of them ends up there once. The first test goes the whole way, through
 * connecting a library and restoring from its recovery kit. The others pass written lines from one
 * computer to the other by hand and merge the copies after each exchange, which lets them choose
 * the order in which news arrives.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { getBlocks, updateBlock } from '../library/blocks/blocks.ts'
import { getFolders } from '../library/folders.ts'
import { createNote, getAllNotes } from '../library/notes.ts'
import { createPrompt, getPrompt, getPrompts } from '../library/prompts/prompts.ts'
import { getRecentlyDeleted } from '../library/recentlyDeleted.ts'
import { getVariables, updateVariable } from '../library/variables/variables.ts'
import { getDb } from '../storage/database.ts'
import { getSettings } from '../storage/settings.ts'
import { resendFor } from '../sync/changes/items/outbox.ts'
import { inHours, type Line, openTestPc, take, write } from '../sync/changes/testPcs.ts'
import { mergePackCopies } from '../sync/changes/twice/packCopies.ts'
import { connectLibrary } from '../sync/flows/connect.ts'
import { restoreFromRecoveryKit } from '../sync/flows/restore.ts'
import { openTestFolders } from '../sync/flows/testLibraries.ts'
import { takePendingKit } from '../sync/store/pendingKit.ts'
import { addPack, listPacks } from './packs.ts'

test('what two computers have from the same pack is there once after joining them', async (t) => {
  const { newFolder } = await openTestFolders(t)
  await addPack('starter')
  // Without this, the change below could fall into the millisecond of adding and pass for none.
  passMoment()
  const root = newFolder('own')
  // Maps the pack's ids to those in this library. The pack's ids are the same on both computers,
  // so they find the matching copies in either map.
  const { blocks: first } = getSettings().packItems.starter!
  const [usedId, ownId, othersId] = Object.keys(first) as [string, string, string]
  updateBlock(first[ownId]!, { content: 'Words of the first' })
  await connectLibrary('local', root)
  const { file, code } = takePendingKit()!

  // From here on it is the second computer, which knows nothing of the first.
  await openTestFolders(t)
  await addPack('legal')
  await addPack('starter')
  passMoment()
  const { blocks: second } = getSettings().packItems.starter!
  updateBlock(second[othersId]!, { content: 'Words of the second' })
  const name = getVariables().find(({ name }) => name === 'my name')!
  updateVariable(name.id, { runtime: false, value: 'Ana' })
  // Built of a block that neither computer changes, so it must point to the first computer's copy
  // later.
  const mine = createPromptOf(second[usedId]!)
  await restoreFromRecoveryKit({ location: root, kit: { file, code } })

  // All that has to be equal on every computer. Names are sorted, as their order may differ.
  const here = () => ({
    blocks: new Map(getBlocks().map(({ id, content }) => [id, content])),
    prompts: new Map(getPrompts().map(({ id, blockRefs }) => [id, blockRefs])),
    names: [...getFolders(), ...getVariables()].map(({ name }) => name).sort(),
    packItems: getSettings().packItems,
    states: listPacks().map(({ state }) => state),
  })
  // The second computer's changed block is the one beyond the 20 and 13 of the packs. The prompts
  // are four of each pack, this person's own, and one kept for that changed block.
  const joined = here()
  assert.equal(new Set(joined.names).size, joined.names.length)
  assert.equal(getVariables().find(({ name }) => name === 'my name')!.value, 'Ana')
  assert.deepEqual(joined.states.slice(0, 3), ['all', 'none', 'all'])
  // What was changed stays beside the other, with the prompt that was built of it.
  assert.deepEqual([joined.blocks.size, joined.prompts.size], [20 + 13 + 1, 4 + 4 + 1 + 1])
  assert.equal(joined.blocks.get(first[ownId]!), 'Words of the first')
  assert.equal(joined.blocks.get(second[othersId]!), 'Words of the second')
  assert.equal(getPrompt(mine.id)?.blockRefs?.[0]?.blockId, first[usedId])
  // Copies that gave way are not things that the person has deleted.
  assert.deepEqual(getRecentlyDeleted(), [])

  // A third computer with nothing of its own must arrive at the very same state.
  await openTestFolders(t)
  await restoreFromRecoveryKit({ location: root, kit: { file, code } })
  assert.deepEqual(here(), joined)
})

test('of a pack that two computers have added at a time, one copy stays, with all that belongs to either', async (t) => {
  // Sets up a computer with the pack and a prompt for each of its blocks. Calling turnTo makes it
  // the current one again; the lines are what it has to tell, written at the given hour.
  const begin = async (hours: number) => {
    const turnTo = await openTestPc(t)
    await addPack('legal')
    for (const id of Object.values(getSettings().packItems.legal!.blocks)) createPromptOf(id)
    return { turnTo, lines: write('local', inHours(hours)) }
  }
  const hear = (lines: readonly Line[]) => {
    take('local', lines)
    mergePackCopies(getDb())
  }
  const first = await begin(-3)
  const second = await begin(-2)
  // Each has only heard of the other's copies, and each one's settings are the newest to itself.
  hear(first.lines)
  // What the second computer has to say after merging, for the first to hear in the first round.
  let news = write('local', inHours(-1))
  first.turnTo()
  // The first computer hasn't heard of the other's copies yet, so these notes hang on its own 13
  // blocks and must move along if those give way.
  for (const { id } of getBlocks()) createNote('block', id, { content: 'Checked' })
  await addPack('sales')
  hear(second.lines)
  for (const { turnTo } of [first, second, first, second, first]) {
    turnTo()
    // Written before hearing, so that a computer's own changes go out as they were before the
    // merge; what the merge changes follows after them.
    const own = write('local')
    hear(news)
    news = [...own, ...write('local')]
  }
  // Nobody hears the news of the last round, so both must have settled before it.
  for (const { turnTo } of [second, first]) {
    turnTo()
    const blocks = new Set(getBlocks().map(({ id }) => id))
    const used = getPrompts().flatMap(({ blockRefs }) => blockRefs ?? [])
    assert.equal(blocks.size, 13 + 14)
    assert.deepEqual(
      used.filter(({ blockId }) => !blocks.has(blockId)),
      [],
    )
    // All 13 notes are still there, each on a block that exists.
    const noted = new Set(getAllNotes('block').map(({ entityId }) => entityId))
    assert.deepEqual([noted.size, noted.isSubsetOf(blocks)], [13, true])
    const names = getVariables().map(({ name }) => name)
    assert.equal(new Set(names).size, names.length)
  }
})

test('two computers keep the same copies, also while one of them sends on what the other said', async (t) => {
  const begin = async (hours: number) => {
    const turnTo = await openTestPc(t)
    await addPack('legal')
    return { turnTo, lines: write('local', inHours(hours)) }
  }
  const merge = () => {
    mergePackCopies(getDb())
    return new Set(getBlocks().map(({ id }) => id))
  }
  const first = await begin(-2)
  const second = await begin(-1)
  take('local', first.lines)
  // The second computer now also sends on what came from the first, which must not sway its choice
  // of copies.
  resendFor(getDb(), 'local', (id) => id === first.lines[0]!.deviceId)
  const kept = merge()
  first.turnTo()
  // The first computer gets only the lines from before that and has to choose alike.
  take('local', second.lines)
  assert.deepEqual(merge(), kept)
})

/** What is changed in the millisecond in which it was made counts as unchanged. */
function passMoment() {
  for (const now = Date.now(); Date.now() === now; );
}

function createPromptOf(blockId: string) {
  const blockRefs = [{ blockId, includeName: true, includeType: true }]
  return createPrompt({ name: 'Mine', description: '', tags: [], saveMode: 'dynamic', blockRefs })
}
