/*
 * Plays several computers in turn to check that a library brought back from a backup can live
 * beside the one it was saved from. A call of `openTestFolders` starts a new computer and
 * `turnBack` returns to an earlier one; the library calls act on whichever is open, so their order
 * decides whose data a line reads or changes. The recovery kit taken on the first computer lets a
 * later one join the same folders. Exports are compared through `itemsOf`, which hides what the
 * ids are but keeps which places share one, while `idsIn` looks at the ids themselves.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { compareCodeUnits } from '../../../../shared/compareCodeUnits.ts'
import { importBundleReplace } from '../../../bundles/import/replace.ts'
import { parseBundle, takeBundle } from '../../../bundles/read/readBundle.ts'
import { exportText, fillLibrary } from '../../../bundles/testBundles.ts'
import { createBlock, getBlock, getBlocks, updateBlock } from '../../../library/blocks/blocks.ts'
import { moveBlock } from '../../../library/moves.ts'
import { createNote } from '../../../library/notes.ts'
import {
  createPrompt,
  getPrompt,
  getPrompts,
  updatePrompt,
} from '../../../library/prompts/prompts.ts'
import { getPromptVersions } from '../../../library/prompts/promptVersions.ts'
import { resolvePromptText } from '../../../library/prompts/resolve.ts'
import { getDb } from '../../../storage/database.ts'
import { createLibrary } from '../../../storage/libraries.ts'
import { openTestLibrary } from '../../../storage/testLibrary.ts'
import { connectLibrary } from '../../flows/connect.ts'
import { restoreFromRecoveryKit } from '../../flows/restore.ts'
import { openTestFolders } from '../../flows/testLibraries.ts'
import { syncLibrary } from '../../pass.ts'
import { takePendingKit } from '../../store/pendingKit.ts'
import { giveOwnIds, noteSavedIds } from './ownIds.ts'

test('a saved copy of a team’s library stands in the way neither of that one nor of others who have it', async (t) => {
  const { share } = await openTestFolders(t)
  const team = await share('Team')
  const { block } = fillLibrary(team.id)
  await syncLibrary(team.id)
  const saved = await exportText(team.id)
  const { file, code } = takePendingKit()!

  // On this second computer the copy holds the same ids as the team's library, so joining the team
  // finds them taken. The copy has to give way, as it isn't shared.
  const { newFolder } = await openTestFolders(t)
  const copy = createLibrary({ name: 'Team (restored)' }).id
  await importBundleReplace(parseBundle(saved), copy)
  const blockRefs = [{ blockId: block.id, includeName: false, includeType: false }]
  const usesBlock = () =>
    createPrompt({ name: 'mine', description: '', tags: [], saveMode: 'dynamic', blockRefs })
  const mine = usesBlock()
  await restoreFromRecoveryKit({ location: team.root, kit: { file, code } })
  const joined = await exportText(team.id)
  assert.ok(idsIn(joined).has(block.id))
  const present = { withHistory: false }
  assert.deepEqual(itemsOf(joined, present), itemsOf(saved, present))
  assert.deepEqual(itemsOf(await exportText(copy)), itemsOf(saved))
  // The person's own prompt keeps the id it had, which now stands for the team's block: `makeRoom`
  // renames references only within the copy.
  assert.deepEqual(getPrompt(mine.id)?.blockRefs, blockRefs)

  // A third computer never joins the original and shares the copy instead. Here the personal
  // prompts must follow the copy to its new ids, the opposite of the case before.
  await openTestFolders(t)
  const restored = createLibrary({ name: 'Team (restored)' }).id
  await importBundleReplace(parseBundle(saved), restored)
  const own = usesBlock()
  const earlier = usesBlock()
  // Taking the block out leaves the reference in the prompt's history only, so old versions are
  // tested as well as present prompts.
  updatePrompt(earlier.id, { blockRefs: [] })
  await connectLibrary(restored, newFolder('new'))
  const shared = await exportText(restored)
  assert.deepEqual(itemsOf(shared), itemsOf(saved))
  // Not one id may be left in common, or two shared libraries would claim the same item.
  assert.deepEqual([...idsIn(shared).intersection(idsIn(saved))], [])
  const [, version] = getPromptVersions(earlier.id)
  for (const { blockRefs } of [getPrompt(own.id)!, version!]) {
    assert.ok(idsIn(shared).has(blockRefs![0]!.blockId))
  }
})

/** What the ids of an older version, or of other programs, may look like. */
const FORMS: Record<string, (id: string, at: number) => string> = {
  'capital letters': (id) => id.toUpperCase(),
  'a few letters': (_id, at) => `b${at}`,
  'signs of their own': (_id, at) => `a:"${at}"`,
  // They can't be told from the words of an item by their look.
  'words that are in use': (id, at) => ['Hello', 'Task', 'content', 'old', 'blockId'][at] ?? id,
}

// Ids are replaced in the exported text rather than in the database, so the odd ones come in
// through the import as a real backup's would.
for (const [what, formOf] of Object.entries(FORMS)) {
  test(`a library whose ids are ${what} can be shared`, async (t) => {
    const { newFolder } = await openTestFolders(t)
    const library = createLibrary({ name: 'Team' }).id
    // The name, tag, type and content repeat words that the last form uses as ids. A replacement
    // that went by text alone would spoil them.
    const block = { type: 'Task', name: 'Hello', tags: ['Task'], content: 'old' }
    const { id } = createBlock(block, library)
    const embedded = createBlock({ ...block, content: 'older' }, library)
    const blockRefs = [id, embedded.id].map((blockId) => {
      return { blockId, includeName: false, includeType: false }
    })
    const labels = { name: 'Letter', description: '', tags: [] }
    const owner = createPrompt({ ...labels, saveMode: 'dynamic', blockRefs }, library)
    // Makes the second block part of the prompt. `giveOwnIds` doesn't list such blocks among its
    // items, so this one can only get its new id along with its prompt.
    getDb()
      .prepare('UPDATE blocks SET scoped_to_prompt_id = ? WHERE id = ?')
      .run(owner.id, embedded.id)
    // The change of name leaves a version behind that holds the embedded block, which the last
    // assertion looks into.
    updatePrompt(owner.id, { name: 'Letters' }, library)
    const saved = await exportText(library)
    // The order matters, as `formOf` goes by position: the block is 0, the embedded one 1 and the
    // prompt 2. With the last form they become "Hello", "Task" and "content". The set drops later
    // repeats and keeps these places.
    const ids = [id, embedded.id, owner.id, ...idsIn(saved)]
    // The new id is escaped as JSON and loses its outer quotes, since it lands inside a string of
    // the text. For position 0, `a:"0"` goes in as `a:\"0\"`, and the text can still be parsed.
    const renamed = [...new Set(ids)].reduce(
      (text, id, at) => text.replaceAll(id, JSON.stringify(formOf(id, at)).slice(1, -1)),
      saved,
    )
    await importBundleReplace(takeBundle(JSON.parse(renamed), 'backup'), library)
    const idOfOld = () => getBlocks(library).find(({ content }) => content === 'old')?.id
    // Makes sure that the import kept the odd id. Otherwise the test would pass without
    // `giveOwnIds` having met one.
    assert.equal(idOfOld(), formOf(id, 0))

    await connectLibrary(library, newFolder('team'))
    const shared = await exportText(library)
    // `saved` is the text from before the renaming, so this shows that no word equal to an id was
    // changed with it.
    assert.deepEqual(itemsOf(shared), itemsOf(saved))
    const sharedId = idOfOld()
    const [{ id: promptId, blockRefs: refs }] = getPrompts(library)
    assert.notEqual(sharedId, formOf(id, 0))
    assert.equal(refs?.[0]?.blockId, sharedId)
    assert.equal(resolvePromptText(promptId, library)?.text, 'old\nolder')
    // In the last form "Task" is the embedded block's id and also its type. Only the id may
    // change, within the history too.
    assert.equal(getPromptVersions(promptId, library)[0]?.embeddedBlocks?.[0]?.type, 'Task')
  })
}

test('who joins with a restored personal library tells nobody of what has moved out of it since', async (t) => {
  const desk = await openTestFolders(t)
  const root = desk.newFolder('own')
  await connectLibrary('local', root)
  const { block } = fillLibrary()
  const saved = await exportText()
  const { id: elsewhere } = createLibrary({ name: 'Elsewhere' })
  moveBlock(block.id, elsewhere)
  await syncLibrary('local')
  const { file, code } = takePendingKit()!

  // The backup still has the block in the personal library, while the desk has it in another one.
  // If this computer sent it under the old id, the desk would receive an item that it holds
  // elsewhere.
  await openTestFolders(t)
  await importBundleReplace(parseBundle(saved))
  await restoreFromRecoveryKit({ location: root, kit: { file, code } })
  await syncLibrary('local')
  desk.turnBack()
  assert.deepEqual((await syncLibrary('local'))?.issues, [])
  assert.ok(getBlock(block.id, elsewhere))
})

test('what has moved to a team since the backup is the team’s alone, whichever library is joined first', async (t) => {
  const desk = await openTestFolders(t)
  const root = desk.newFolder('own')
  await connectLibrary('local', root)
  const team = await desk.share('Team')
  const [moved, edited] = ['moved', 'edited'].map((name) => {
    const { id } = createBlock({ type: 'Task', name, content: name })
    return { blockId: id, includeName: false, includeType: false }
  })
  const blockRefs = [moved]
  const own = createPrompt({
    name: 'own',
    description: '',
    tags: [],
    saveMode: 'dynamic',
    blockRefs,
  })
  const saved = await exportText()
  // Both blocks leave the personal library after the backup, so the import below brings back
  // copies of what is the team's by then.
  for (const { blockId } of [moved, edited]) moveBlock(blockId, team.id)
  for (const id of [team.id, 'local']) await syncLibrary(id)
  const { file, code } = takePendingKit()!

  // One kit opens both folders, as they belong to the same person. Each round starts on a new
  // computer with the same backup.
  for (const [first, second] of [
    [team.root, root],
    [root, team.root],
  ]) {
    await openTestFolders(t)
    await importBundleReplace(parseBundle(saved))
    await restoreFromRecoveryKit({ location: first, kit: { file, code } })
    // What somebody has written in theirs meanwhile stays.
    const { id } = getBlocks().find(({ name }) => name === 'edited')!
    // The lookup goes by name because joining may have given the copy another id. The change tells
    // this copy from the one left alone: "new" stays in the personal library, and the untouched
    // "moved" goes.
    updateBlock(id, { content: 'new' })
    await restoreFromRecoveryKit({ location: second, kit: { file, code } })
    await syncLibrary('local')
    const contents = (library?: string) => getBlocks(library).map(({ content }) => content)
    assert.deepEqual(contents(), ['new'])
    assert.deepEqual(new Set(contents(team.id)), new Set(['moved', 'edited']))
    // The prompt names the block by its first id, which is the team's in the end, whichever folder
    // came first.
    assert.deepEqual(getPrompt(own.id)?.blockRefs, blockRefs)
  }
})

test('a file in the place of a team’s library arrives whole for people who also have the team’s that it came from', async (t) => {
  const desk = await openTestFolders(t)
  const [from, to] = [await desk.share('From'), await desk.share('To')]
  fillLibrary(from.id)
  const { block } = fillLibrary(to.id)
  const { id } = createBlock({ type: 'Task', name: 'moved', content: 'moved' }, to.id)
  createNote('block', id, { content: 'A comment' }, to.id)
  await syncLibrary(to.id)
  const saved = { from: await exportText(from.id), to: await exportText(to.id) }
  const { file, code } = takePendingKit()!

  const laptop = await openTestFolders(t)
  // The laptop joins only the one library, so it can't see that ids in the other's file are in use
  // on the desk.
  await restoreFromRecoveryKit({ location: to.root, kit: { file, code } })
  desk.turnBack()
  moveBlock(id, from.id)
  await syncLibrary(to.id)
  const present = { withHistory: false }
  // The first file has ids that this library never had, the second one that was moved away from
  // it. `idsFromElsewhere` picks out both kinds, by different conditions.
  for (const text of [saved.from, saved.to]) {
    laptop.turnBack()
    await syncLibrary(to.id)
    await importBundleReplace(parseBundle(text), to.id)
    await syncLibrary(to.id)
    desk.turnBack()
    await syncLibrary(to.id)
    assert.deepEqual(itemsOf(await exportText(to.id), present), itemsOf(text, present))
    assert.ok(getBlock(id, from.id))
  }
  // What the library has had itself is the same item again.
  assert.ok(getBlock(block.id, to.id))
})

test('a backup of one’s own library arrives whole on a computer that has some of it in a team’s since', async (t) => {
  const laptop = await openTestFolders(t)
  const root = laptop.newFolder('own')
  await connectLibrary('local', root)
  const { block } = fillLibrary()
  await syncLibrary('local')
  const saved = await exportText()
  const { file, code } = takePendingKit()!

  const desk = await openTestFolders(t)
  await restoreFromRecoveryKit({ location: root, kit: { file, code } })
  laptop.turnBack()
  const { id: team } = createLibrary({ name: 'Team' })
  // The team's library isn't shared, so the desk learns only that the block has left the personal
  // one.
  moveBlock(block.id, team)
  await syncLibrary('local')
  desk.turnBack()
  await syncLibrary('local')
  assert.equal(getBlock(block.id), null)
  await importBundleReplace(parseBundle(saved))
  await syncLibrary('local')
  laptop.turnBack()
  await syncLibrary('local')
  // The pairs become an object so that `aiRuns` can be left out of the comparison by name.
  const [here, there] = [await exportText(), saved].map((text) => {
    const { aiRuns, ...items } = Object.fromEntries(itemsOf(text, { withHistory: false }))
    return items
  })
  assert.deepEqual(here, there)
  assert.ok(getBlock(block.id, team))
})

test('what somebody takes out of a library that is getting its own ids keeps its id', async (t) => {
  openTestLibrary(t)
  const { id: team } = createLibrary({ name: 'Team' })
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'text' }, team)
  const blockRefs = [{ blockId: id, includeName: false, includeType: false }]
  const labels = { name: 'p', description: '', tags: [] }
  const prompt = createPrompt({ ...labels, saveMode: 'dynamic', blockRefs })
  // Set by hand, as nothing is imported here. Without it `giveOwnIds` would return at once.
  noteSavedIds(team)
  // Not awaited: the list of items is read before the call returns, so the move below takes away a
  // block that is already on it.
  const given = giveOwnIds(team)
  moveBlock(id, 'local')
  await given
  // The personal library is among those whose references are rewritten. A new id here would leave
  // the prompt without its block.
  assert.equal(getPrompt(prompt.id)?.blockRefs?.[0]?.blockId, id)
})

const ID_RE = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/g

function idsIn(text: string): Set<string> {
  // `match` gives null when nothing is found, and a set made of null is empty.
  return new Set(text.match(ID_RE))
}

/** In an order that no id decides, with each id as the place where it first stands. */
function itemsOf(text: string, { withHistory = true } = {}) {
  const { exportedAt, settings, config, attachments, ...lists } = JSON.parse(text)
  const { blockVersions, promptVersions, promptFileVersions, ...items } = lists
  const ids = new Map<string, string>()
  const sorted = Object.entries(withHistory ? lists : items).map(([name, list]) => [
    name,
    // Those that were made in the same moment have no order of their own.
    Array.isArray(list) ? list.toSorted((a, b) => compareCodeUnits(wordsOf(a), wordsOf(b))) : list,
  ])
  // The first id met becomes "id 0", the next new one "id 1", and a repeated one gets its earlier
  // label. So a reference to the wrong item still shows as a difference.
  const numbered = JSON.stringify(sorted).replace(ID_RE, (id) =>
    ids.getOrInsertComputed(id, () => `id ${ids.size}`),
  )
  return JSON.parse(numbered)
}

/**
 * Used as the sorting key. With the ids left in, two exports of the same items could come out in
 * different orders.
 */
const wordsOf = (item: unknown) => JSON.stringify(item).replace(ID_RE, '')
