import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { changeItems } from './api/changeItems.ts'
import { importBundleMerge } from './bundles/import/merge.ts'
import { parseBundle } from './bundles/read/readBundle.ts'
import { exportText, fillLibrary } from './bundles/testBundles.ts'
import {
  createBlock,
  deleteBlock,
  getBlocks,
  getBlockVersions,
  getEmbeddedBlocks,
} from './library/blocks/blocks.ts'
import { getExpectedOutputAttachment, getExpectedOutputs } from './library/expectedOutputs.ts'
import { getFolders } from './library/folders.ts'
import { createNote, getAllNotes, getNotes } from './library/notes.ts'
import {
  createPrompt,
  deletePrompt,
  getPromptFilesWithText,
  getPrompts,
  updatePrompt,
} from './library/prompts/prompts.ts'
import { getPromptVersions } from './library/prompts/promptVersions.ts'
import { resolvePromptText } from './library/prompts/resolve.ts'
import {
  getRecentlyDeleted,
  purgeDeletedItems,
  purgeExpiredDeletions,
  restoreDeletedItem,
} from './library/recentlyDeleted.ts'
import { removeLibraryFromThisPc } from './library/removeLibrary.ts'
import { getVariables } from './library/variables/variables.ts'
import { type Line, openTestPc, takeLine, writeLines } from './sync/changes/testPcs.ts'
import { connectLibrary } from './sync/flows/connect.ts'
import { restoreFromRecoveryKit } from './sync/flows/restore.ts'
import { openTestFolders } from './sync/flows/testLibraries.ts'
import { takePendingKit } from './sync/store/pendingKit.ts'

const LIBRARIES = ['local', 'team']

/** All that a library's items are made of and all that hangs on them, whatever their ids. */
function everythingIn(libraryId: string) {
  const hangingOn = (kind: 'block' | 'prompt', id: string) => ({
    comments: getNotes(kind, id, libraryId).map(({ content }) => content),
    outputs: getExpectedOutputs(kind, id, libraryId).map(({ id: outputId, content }) => {
      const file = getExpectedOutputAttachment(outputId, libraryId)
      return [content, file?.filename, file?.data.length]
    }),
  })
  // In a team, the history begins with what has arrived.
  const versions = libraryId === 'local' ? Infinity : 1
  const blocks = [...getBlocks(libraryId), ...getEmbeddedBlocks(libraryId)]
  const prompts = getPrompts(libraryId)
  const nameOf = (id: string) => [...blocks, ...prompts].find((item) => item.id === id)?.name
  return {
    blocks: blocks
      .map(({ id, name, content, tags, rating, favorite, scopedToPromptId }) => ({
        ...{
          name,
          content,
          tags,
          rating,
          favorite,
          of: scopedToPromptId && nameOf(scopedToPromptId),
        },
        ...hangingOn('block', id),
        history: getBlockVersions(id, libraryId)
          .map((version) => version.content)
          .slice(0, versions),
      }))
      .toSorted(byName),
    prompts: prompts
      .map(({ id, name, staticText, tags, rating, favorite, skill, blockRefs, promptSteps }) => ({
        ...{ name, staticText, tags, rating, favorite, skill },
        blocks: blockRefs?.map(({ blockId }) => nameOf(blockId)),
        steps: promptSteps?.map(({ promptId }) => nameOf(promptId)),
        files: getPromptFilesWithText(id, libraryId)?.map(({ path, text }) => [path, text]),
        ...hangingOn('prompt', id),
        history: getPromptVersions(id, libraryId).slice(0, versions).length,
      }))
      .toSorted(byName),
  }
}

/** A move makes a version, and takes away one's heart. */
function withoutOwnHistory(items: object) {
  const isOther = (key: string) => key !== 'history' && key !== 'favorite'
  return JSON.parse(JSON.stringify(items, (key, value) => (isOther(key) ? value : undefined)))
}

function byName(a: { name: string }, b: { name: string }) {
  return a.name < b.name ? -1 : 1
}

/** Two computers with a full library between them, and `tell`, by which each hears what the other did. */
async function shareLibrary(t: TestContext, libraryId: string) {
  const desk = await openTestPc(t)
  const items = fillLibrary(libraryId)
  createNote('prompt', items.prompt.id, { content: 'Why' }, libraryId)
  const [own] = getEmbeddedBlocks(libraryId)
  createNote('block', own!.id, { content: 'Own comment' }, libraryId)
  const before = everythingIn(libraryId)
  const laptop = await openTestPc(t)
  const tell = (libraries = [libraryId]) => {
    for (const [from, to] of [
      [desk, laptop],
      [laptop, desk],
      [desk, laptop],
      [laptop, desk],
    ] as const) {
      from()
      const write = (id: string) => [...writeLines(id, 'ana'), ...writeLines(id, 'ana')]
      const told = libraries.map((id) => [id, write(id)] as const)
      to()
      // What had to wait for an item to leave the other library is read again.
      for (const [id, lines] of [...told, ...told]) {
        for (const line of lines) takeLine(id, line, 'ana')
      }
    }
  }
  tell()
  laptop()
  assert.deepEqual(everythingIn(libraryId), before)
  return { ...items, desk, laptop, tell, before }
}

function restoreAll(libraryId: string, except: string) {
  for (const { entityType, id, name } of getRecentlyDeleted(libraryId)) {
    if (name !== except) restoreDeletedItem(entityType, id)
  }
}

for (const libraryId of LIBRARIES) {
  test(`what is restored is whole also where it was gone for good: ${libraryId}`, async (t) => {
    const { block, prompt, skill, gone, desk, laptop, tell, before } = await shareLibrary(
      t,
      libraryId,
    )
    desk()
    deletePrompt(skill.id, libraryId)
    deletePrompt(prompt.id, libraryId)
    deleteBlock(block.id, libraryId)
    tell()
    desk()
    const later = new Date(Date.now() + 40 * 24 * 60 * 60 * 1000)
    purgeExpiredDeletions(later)
    purgeExpiredDeletions(later)
    assert.deepEqual(getRecentlyDeleted(libraryId), [])
    laptop()
    restoreAll(libraryId, gone.name)
    tell()
    for (const turn of [laptop, desk]) {
      turn()
      assert.deepEqual(everythingIn(libraryId), before)
    }
  })
}

test('what is deleted forever goes from the person’s other computers, but for unread texts', async (t) => {
  const { block, prompt, skill, desk, laptop, tell } = await shareLibrary(t, 'local')
  const chosen = [
    { entityType: 'block' as const, id: block.id },
    { entityType: 'prompt' as const, id: prompt.id },
    { entityType: 'prompt' as const, id: skill.id },
  ]
  laptop()
  createNote('prompt', prompt.id, { content: 'Written on the way' })
  desk()
  const lines: Line[] = []
  for (const { entityType, id } of chosen) (entityType === 'block' ? deleteBlock : deletePrompt)(id)
  lines.push(...writeLines('local', 'ana'))
  await purgeDeletedItems(chosen)
  lines.push(...writeLines('local', 'ana'))
  laptop()
  for (const line of lines) takeLine('local', line, 'ana')
  const left = getRecentlyDeleted().map(({ id }) => id)
  assert.deepEqual(
    chosen.map(({ id }) => left.includes(id)),
    [false, true, false],
  )
  restoreDeletedItem('prompt', prompt.id)
  const whole = everythingIn('local')
  tell()
  desk()
  assert.deepEqual(everythingIn('local'), whole)
})

test('what somebody takes home can be restored whole in the team', async (t) => {
  const { gone, desk, laptop, tell, before } = await shareLibrary(t, 'team')
  desk()
  const items = [
    ...getPrompts('team').map(({ id }) => ({ entityType: 'prompt' as const, id })),
    ...getBlocks('team').map(({ id }) => ({ entityType: 'block' as const, id })),
  ]
  const home = { type: 'move', libraryId: 'local', folderId: null } as const
  assert.deepEqual(await changeItems({ items, change: home }), { failed: [] })
  tell()
  laptop()
  restoreAll('team', gone.name)
  tell()
  for (const turn of [laptop, desk]) {
    turn()
    assert.deepEqual(everythingIn('team'), before)
  }
  assert.deepEqual(withoutOwnHistory(everythingIn('local')), withoutOwnHistory(before))
})

test('what goes to a team and comes home is whole on both computers', async (t) => {
  const { desk, laptop, tell, before } = await shareLibrary(t, 'local')
  const itemsIn = (libraryId: string) => [
    ...getPrompts(libraryId).map(({ id }) => ({ entityType: 'prompt' as const, id })),
    ...getBlocks(libraryId).map(({ id }) => ({ entityType: 'block' as const, id })),
  ]
  const moveAll = async (from: string, to: string, withoutRemarks: boolean) => {
    const change = { type: 'move', libraryId: to, folderId: null, withoutRemarks } as const
    assert.deepEqual(await changeItems({ items: itemsIn(from), change }), { failed: [] })
    tell(LIBRARIES)
  }
  for (const withoutRemarks of [false, true]) {
    desk()
    await moveAll('local', 'team', withoutRemarks)
    const { blocks, prompts } = everythingIn('team')
    const comments = [...blocks, ...prompts].flatMap((item) => item.comments)
    assert.equal(comments.length > 0, !withoutRemarks)
    assert.deepEqual([itemsIn('local'), itemsIn('team').length > 0], [[], true])
    laptop()
    await moveAll('team', 'local', false)
    for (const turn of [laptop, desk]) {
      turn()
      assert.deepEqual(withoutOwnHistory(everythingIn('local')), withoutOwnHistory(before))
      assert.deepEqual(itemsIn('team'), [])
    }
  }
})

test('one’s own prompts keep the texts of a library that leaves, once on all computers', async (t) => {
  const pcs = [await openTestPc(t)]
  const shared = createBlock({ type: 'Role', name: 'Tone', content: 'Calm' }, 'team')
  const blockRefs = [{ blockId: shared.id, includeName: false, includeType: false }]
  const labels = { description: '', tags: [] }
  const { id } = createPrompt({ ...labels, saveMode: 'dynamic', name: 'Letter', blockRefs })
  const made = LIBRARIES.map((libraryId) => writeLines(libraryId, 'ana'))
  pcs.push(await openTestPc(t))
  const take = (lines: Line[][]) =>
    lines.forEach((some, at) => {
      for (const line of some) takeLine(LIBRARIES[at]!, line, 'ana')
    })
  take(made)
  const left: Line[][] = []
  for (const turn of pcs) {
    turn()
    await removeLibraryFromThisPc('team')
    left.push(writeLines('local', 'ana'))
  }
  for (const [at, turn] of pcs.entries()) {
    turn()
    take([left[1 - at]!])
    assert.equal(resolvePromptText(id)?.text, 'Calm')
    assert.equal(getEmbeddedBlocks().length, 1)
  }
})

test('who first carried the library over in a file has everything once after joining', async (t) => {
  const { newFolder } = await openTestFolders(t)
  const { prompt } = fillLibrary()
  const text = await exportText()
  const root = newFolder('own')
  await connectLibrary('local', root)
  const { file, code } = takePendingKit()!
  const here = () => ({
    blocks: getBlocks()
      .map(({ id }) => id)
      .sort(),
    prompts: getPrompts()
      .map(({ id }) => id)
      .sort(),
    folders: getFolders()
      .map(({ id }) => id)
      .sort(),
    variables: getVariables().map(({ id }) => id),
    comments: getAllNotes('block').map(({ content }) => content),
  })
  const before = here()

  await openTestFolders(t)
  await importBundleMerge(parseBundle(text))
  const copy = getPrompts().find(({ name }) => name === 'Old' || name === 'Doc')!
  updatePrompt(copy.id, { staticText: 'Changed here' })
  const used = getBlocks().find(({ name }) => name === 'Greet')!
  createNote('block', used.id, { content: 'Written here' })
  await restoreFromRecoveryKit({ location: root, kit: { file, code } })
  assert.deepEqual(here(), {
    ...before,
    prompts: [...before.prompts, copy.id].sort(),
    comments: ['A comment', 'Written here'],
  })
  assert.ok(before.prompts.includes(prompt.id))
})
