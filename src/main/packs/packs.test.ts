/*
 * Checks adding packs to a library: what is created, found again, brought back or refused. Each
 * test opens an empty test library and mostly adds a pack twice, with some loss or change in
 * between. What ties a pack to the library is the record of its items in the settings, so several
 * tests compare that record, or remove it, besides counting blocks and prompts.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { BLOCK_PACKS } from '../../shared/packs.ts'
import { importBundleReplace } from '../bundles/import/replace.ts'
import { parseBundle } from '../bundles/read/readBundle.ts'
import { exportText } from '../bundles/testBundles.ts'
import { giveOtherIds } from '../library/becomeAnother.ts'
import { deleteBlock, getBlocks } from '../library/blocks/blocks.ts'
import { deleteFolder } from '../library/deleteFolder.ts'
import { getFolders } from '../library/folders.ts'
import { setArchived } from '../library/itemState.ts'
import { movePrompt } from '../library/moves.ts'
import { createPrompt, getPrompts, updatePrompt } from '../library/prompts/prompts.ts'
import { resolvePromptText } from '../library/prompts/resolve.ts'
import { createVariable, deleteVariable, getVariables } from '../library/variables/variables.ts'
import { getDb } from '../storage/database.ts'
import { createLibrary } from '../storage/libraries.ts'
import { getSettings, updateSettings } from '../storage/settings.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import { finish } from '../storage/transactions.ts'
import { loadBuiltIn } from './packFiles.ts'
import { addPack, addPackFromFile, listPacks } from './packs.ts'

const NONE = { blocks: 0, prompts: 0, variables: 0 }
const STARTER = { blocks: 20, prompts: 4, variables: 16 }

test('every pack is sound: its variables exist, and its prompts are built of its blocks', async (t) => {
  openTestLibrary(t)
  for (const { id } of BLOCK_PACKS) await addPack(id)
  assert.ok(listPacks().every(({ state }) => state === 'all'))
  assert.equal(getPrompts().length, 28)
  const known = new Set(getVariables().map(({ name }) => name))
  for (const prompt of getPrompts()) {
    // A name may be missing here only because its variable has no text yet; one that no variable
    // bears is a mistake in the pack.
    const { text, removed, missing } = resolvePromptText(prompt.id)!
    assert.ok(text.length > 200, prompt.name)
    assert.deepEqual([removed ?? [], missing?.filter((name) => !known.has(name)) ?? []], [[], []])
  }
  // A variable that several packs use has one meaning in all of them.
  const values = new Map<unknown, unknown>()
  for (const { id } of BLOCK_PACKS) {
    for (const { name, value } of loadBuiltIn(id).bundle.variables) {
      // The first pack to use a name sets the value, and later ones must agree with it.
      assert.equal(values.get(name) ?? value, value, String(name))
      values.set(name, value)
    }
  }
})

test('a pack added again brings back only what is missing, and its prompts use the new copy', async (t) => {
  openTestLibrary(t)
  // Items must bear the time of adding, not one from the pack's file. ISO times compare rightly as
  // text.
  const aMinuteAgo = new Date(Date.now() - 60_000).toISOString()
  // The person's own variable stands in for the pack's, so 15 of the 16 are added and one counts
  // as present.
  createVariable({ name: 'TONE', value: 'mine' })
  const first = await addPack('starter')
  assert.deepEqual(
    [first.added, first.present],
    [
      { ...STARTER, variables: 15 },
      { ...NONE, variables: 1 },
    ],
  )
  assert.ok(getSettings().packsOfferDismissed)
  assert.deepEqual((await addPack('starter')).added, NONE)
  assert.equal(getBlocks().length, 20)
  assert.ok([...getBlocks(), ...getPrompts()].every(({ updatedAt }) => updatedAt > aMinuteAgo))

  const prompt = getPrompts().find(({ name }) => name === 'Plan a project')!
  const [used, other] = prompt.blockRefs!
  // Three losses of different kinds: a deleted block, an archived one and a deleted variable. What
  // is deleted has to be created anew, while what is archived is only restored.
  deleteBlock(used!.blockId)
  setArchived('block', other!.blockId, true, 'local')
  deleteVariable(getVariables().find(({ name }) => name === 'deadline')!.id)
  const starter = listPacks()[0]!
  assert.deepEqual(
    [starter.state, starter.toCreate, starter.toRestore],
    ['some', { blocks: 1, prompts: 0, variables: 1 }, { ...NONE, blocks: 1 }],
  )
  const again = await addPack('starter')
  assert.deepEqual([again.added.blocks, again.restored.blocks], [1, 1])
  const [renewed, kept] = getPrompts().find(({ id }) => id === prompt.id)!.blockRefs!
  // The deleted block came back under a new id, and the prompt was pointed to it. The archived one
  // kept its id, so its reference is unchanged.
  assert.notEqual(renewed!.blockId, used!.blockId)
  assert.deepEqual(kept, other)
  assert.equal(getBlocks().find(({ id }) => id === renewed!.blockId)?.folderId, getFolders()[0]!.id)
})

test('a pack knows its items under the other ids that some get after a restore', async (t) => {
  openTestLibrary(t)
  await addPack('starter')
  // Saved before the move, so that replacing the library with it later brings back what went to
  // the team.
  const saved = await exportText()
  const team = createLibrary({ name: 'Team' }).id
  const [{ id }] = getPrompts()
  movePrompt(id, team, null, { includeBlocks: true })
  const starter = () => listPacks().find((pack) => pack.id === 'starter')!
  // The moved prompt and its blocks no longer count as being here.
  assert.equal(starter().state, 'some')
  await importBundleReplace(parseBundle(saved))
  assert.equal(starter().state, 'all')

  // As before the team's library is joined, where the others are.
  const blocks = getBlocks().map((block) => ({ kind: 'block', id: block.id }))
  // Every block changes its id at once, and the record of the pack must follow.
  finish(giveOtherIds(getDb(), 'local', blocks, ['local']))
  assert.equal(starter().state, 'all')
})

test('items whose folder is gone come into a new one', async (t) => {
  openTestLibrary(t)
  await addPack('legal')
  // Takes the blocks in the folder along, so the pack can't put anything back where it was.
  await deleteFolder(getFolders()[0]!.id, { recursive: true }, 'local')
  await addPack('legal')
  assert.equal(getFolders().length, 1)
  assert.ok(getBlocks().every(({ folderId }) => folderId === getFolders()[0]!.id))
})

test('a pack from the time when only its id was kept is found by its names', async (t) => {
  openTestLibrary(t)
  await addPack('sales')
  const { blocks, prompts } = getSettings().packItems.sales!
  // Puts the settings back into the old form: the id of the pack, without a list of its items.
  getDb().prepare("DELETE FROM settings WHERE key = 'packItems'").run()
  getDb().prepare("INSERT INTO settings VALUES ('packsAdded', '[\"sales\"]')").run()
  assert.deepEqual((await addPack('sales')).added, NONE)
  const { version, ...found } = getSettings().packItems.sales!
  // The record is rebuilt with the same ids as before, which shows that the items were recognised
  // and not made again.
  assert.deepEqual([version, found.blocks, found.prompts], [1, blocks, prompts])
})

test('what the person has named like an item of a pack is their own', async (t) => {
  openTestLibrary(t)
  const prompt = { name: 'Answer a customer', promptType: 'User Prompt', description: '', tags: [] }
  // Bears the name of a prompt in the support pack, but nothing in the settings says that this
  // pack was ever added.
  createPrompt({ ...prompt, saveMode: 'static', staticText: 'Mine.' })
  const listed = listPacks().find(({ id }) => id === 'support')!
  assert.equal(listed.state, 'none')
  // All prompts of the pack are added, beside the person's own.
  assert.equal((await addPack('support')).added.prompts, listed.prompts)
})

test('a pack that fails half-way leaves nothing behind', async (t) => {
  openTestLibrary(t)
  await addPack('hr')
  const [prompt] = getPrompts()
  // Gives the second adding two things to do: create this block again and point the prompt to the
  // new copy.
  deleteBlock(prompt!.blockRefs![0]!.blockId)
  const before = getSettings().packItems
  // Repointing the prompts comes last.
  getDb().exec(`CREATE TEMP TRIGGER full BEFORE UPDATE ON prompts
    BEGIN SELECT RAISE(ABORT, 'full'); END`)
  await assert.rejects(addPack('hr'), { message: 'full' })
  // These are the blocks left after the deletion. A fifteenth would be the new copy, left behind
  // by the failure.
  assert.equal(getBlocks().length, 14)
  assert.deepEqual(getSettings().packItems, before)
})

test('only a pack is taken as one; its own id may be any', async (t) => {
  openTestLibrary(t)
  // A plain copy through JSON, as a file would give it, with the pack's details split off so that
  // either half can be tried alone.
  const { pack, ...bundle } = JSON.parse(JSON.stringify(loadBuiltIn('legal').bundle))
  const refused = { status: 400, message: /^This file isn’t a block pack/ }
  for (const document of [
    null,
    {},
    bundle,
    { pack },
    { ...bundle, pack: { ...pack, version: 0 } },
  ]) {
    await assert.rejects(addPackFromFile(document), refused)
  }
  // Every plain object inherits something under this name, so a careless lookup by id would find a
  // pack that was never added.
  const own = { ...bundle, attachments: [], pack: { ...pack, id: 'constructor' } }
  assert.equal((await addPackFromFile(own)).added.blocks, 13)
  // Nothing is added twice, so the pack was remembered under that id as well.
  assert.equal((await addPackFromFile(own)).added.blocks, 0)
  // Prompts and settings can still be changed with such an id on record.
  assert.equal(updatePrompt(getPrompts()[0]!.id, { name: 'Mine' })?.name, 'Mine')
  updateSettings({ packsOfferDismissed: true })
})
