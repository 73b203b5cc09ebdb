import assert from 'node:assert/strict'
import { readdirSync } from 'node:fs'
import { type TestContext, test } from 'node:test'
import { getBlocks, getEmbeddedBlocks } from '../library/blocks/blocks.ts'
import { getExpectedOutputAttachment, getExpectedOutputs } from '../library/expectedOutputs.ts'
import { getFolders } from '../library/folders.ts'
import { getPrompts } from '../library/prompts/prompts.ts'
import { resolvePromptText } from '../library/prompts/resolve.ts'
import { getVariables } from '../library/variables.ts'
import { getDb } from '../storage/database.ts'
import { attachmentsDir } from '../storage/files.ts'
import { createLibrary, setLibraryLocation } from '../storage/libraries.ts'
import { getSettings, updateSettings } from '../storage/settings.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import type { Bundle } from './bundle.ts'
import { importBundleMerge } from './import/merge.ts'
import { importBundleReplace } from './import/replace.ts'
import { dropBundleFiles, parseBundle, readBundleChunks } from './read/readBundle.ts'
import { exportText, fillLibrary } from './testBundles.ts'

test('a library that is exported, replaced by its file and exported again is the same', async (t) => {
  openTestLibrary(t)
  const { gone } = fillLibrary()
  updateSettings({ featureSetupComplete: true, packItems: {} })
  const text = await exportText()
  assert.ok(!text.includes(gone.id), 'deleted items stay out')

  const summary = await importBundleReplace(await read(t, text))
  assert.deepEqual(
    [summary.blocks, summary.prompts, summary.skillFiles, summary.attachments, summary.aiRuns],
    [3, 4, 1, 1, 1],
  )
  assert.deepEqual(withoutTime(await exportText()), withoutTime(text))
  assert.deepEqual(attachmentFiles().length, 1)
})

test('a merge adds everything under new ids, and skips variables that are there', async (t) => {
  openTestLibrary(t)
  const { block } = fillLibrary()
  const text = await exportText()
  const summary = await importBundleMerge(await read(t, text))
  assert.deepEqual([summary.variables, summary.variablesSkipped], [0, 1])

  const copies = getBlocks().filter(({ name }) => name === 'Greet')
  assert.equal(new Set(copies.map(({ id }) => id)).size, 2)
  const drafts = getFolders().filter(({ name }) => name === 'Drafts')
  assert.deepEqual(
    new Set(copies.map(({ folderId }) => folderId)),
    new Set(drafts.map((f) => f.id)),
  )
  // The copy is built of the copies, its own block included.
  const built = getPrompts().filter(({ name }) => name === 'Built')
  const refs = built.map(({ blockRefs }) => blockRefs?.map(({ blockId }) => blockId) ?? [])
  assert.equal(new Set(refs.flat()).size, 4)
  assert.ok(refs.flat().includes(block.id))
  assert.deepEqual(
    new Set(getEmbeddedBlocks().map(({ scopedToPromptId }) => scopedToPromptId)),
    new Set(built.map(({ id }) => id)),
  )
  const [text1, text2] = built.map(({ id }) => resolvePromptText(id)?.text)
  assert.equal(text1, text2)
})

test('a file replaces a team library with other ids where the personal one has them', async (t) => {
  openTestLibrary(t)
  const { skill } = fillLibrary()
  const team = createLibrary({ name: 'Team' })
  await importBundleReplace(await read(t, await exportText()), team.id)
  assert.equal(getBlocks(team.id).length, getBlocks().length)
  assert.equal(getPrompts().length, 4)
  const copied = getPrompts(team.id).find(({ kind }) => kind === 'skill')!
  assert.notEqual(copied.id, skill.id)
  const [output] = getExpectedOutputs('prompt', copied.id, team.id)
  assert.equal(getExpectedOutputAttachment(output!.id, team.id)?.data.length, 400_000)
})

test('what a synced library loses by a replace stays as a deletion for the others', async (t) => {
  openTestLibrary(t)
  const team = createLibrary({ name: 'Team' })
  const { block } = fillLibrary(team.id)
  setLibraryLocation(team.id, '/somewhere')
  const empty = JSON.parse(await exportText())
  await importBundleReplace(await read(t, JSON.stringify(empty)), team.id)
  const row = getDb().prepare('SELECT deleted_at, folder_id FROM blocks WHERE id = ?').get(block.id)
  assert.ok(row?.deleted_at)
  assert.equal(row?.folder_id, null)
  assert.deepEqual(getFolders(team.id), [])
})

test('settings come along, but never open the library further, nor change this computer', async (t) => {
  openTestLibrary(t)
  const bundle = JSON.parse(await exportText())
  Object.assign(bundle.settings, {
    theme: 'dark',
    externalAccess: 'full',
    appLockEnabled: true,
    localModelIdleMinutes: 60,
    homeGridColumns: undefined,
  })
  updateSettings({ externalAccess: 'read-only', localModelIdleMinutes: 5 })
  await importBundleReplace(await read(t, JSON.stringify(bundle)))
  const { theme, externalAccess, appLockEnabled, localModelIdleMinutes, homeGridColumns } =
    getSettings()
  assert.deepEqual(
    [theme, externalAccess, appLockEnabled, localModelIdleMinutes, homeGridColumns],
    ['dark', 'read-only', false, 5, 3],
  )
})

const NO_ID = 'Bundle contains an invalid'
for (const [what, spoil, message] of [
  ['another format', (b) => (b.brindlewickBundle = 'x/v1'), /^That file is not a Brindlewick/],
  ['a list that is missing', (b) => delete b.notes, 'Bundle is missing the "notes" array.'],
  ['a null among the blocks', (b) => b.blocks.push(null), /"blocks" that can't be read/],
  ['no settings', (b) => delete b.settings, 'Bundle is missing the "settings" object.'],
  ['a folder id', (b) => (b.folders[0].id = 'a'), `${NO_ID} folder id: "a".`],
  ['an id twice', (b) => b.blocks.push(b.blocks[0]), /^Bundle contains the block ".*" twice\.$/],
  ['a name that is a number', (b) => (b.blocks[0].name = 1), /has a "name" that can't be read/],
  ['a time', (b) => (b.blocks[0].createdAt = 'yesterday'), /"createdAt" that can't be read/],
  [
    'a reference that is no id',
    (b) => (b.prompts[0].blockRefs[0].blockId = 'a/b'),
    `${NO_ID} prompt block reference: "a/b".`,
  ],
  ['an unknown format', (b) => (b.prompts[0].format = 'x'), /has an unknown format\.$/],
  ['steps of no set', (b) => (b.prompts[0].promptIds = []), /prompt set steps that can't be read/],
  ['Skill fields', (b) => (skillOf(b).skill.more = 1), /has Skill fields that can't be read\.$/],
  [
    'a path twice',
    (b) => b.skillFiles.push({ ...b.skillFiles[0], id: UUID, path: 'DOCS/A.md' }),
    /has files that can't be used: .*used more than once/,
  ],
  ['a file version', (b) => delete b.promptFileVersions[0].text, /^Bundle file version .* no text/],
  [
    'a marker',
    (b) => (b.blockVersions[0].aiAssist = { provider: 'x', model: 'm' }),
    /invalid AI assist marker on version/,
  ],
  ['a run', (b) => delete b.aiRuns[0].errorMessage, /^Bundle contains an invalid AI assist run:/],
] as [string, (bundle: Spoilable) => unknown, string | RegExp][]) {
  test(`refused, with nothing changed: ${what}`, async (t) => {
    openTestLibrary(t)
    fillLibrary()
    const text = await exportText()
    const bundle = JSON.parse(text)
    spoil(bundle)
    await assert.rejects(async () => read(t, JSON.stringify(bundle)), { status: 400, message })
    assert.equal(attachmentFiles().length, 1)
    assert.deepEqual(withoutTime(await exportText()), withoutTime(text))
  })
}

test('a replace that fails half-way leaves library and files as they were', async (t) => {
  openTestLibrary(t)
  fillLibrary()
  const text = await exportText()
  const before = attachmentFiles()
  const bundle = await read(t, text)
  // The last thing that is stored can't be.
  getDb().exec(`CREATE TEMP TRIGGER full BEFORE INSERT ON ai_runs
    BEGIN SELECT RAISE(ABORT, 'full'); END`)
  await assert.rejects(importBundleReplace(bundle), { message: 'full' })
  dropBundleFiles(bundle)
  assert.deepEqual(attachmentFiles(), before)
  assert.deepEqual(withoutTime(await exportText()), withoutTime(text))
})

test('older block lists are read, folders lie below their parents, loops are cut once', async (t) => {
  openTestLibrary(t)
  fillLibrary()
  const bundle = JSON.parse(await exportText())
  const built = bundle.prompts.find(({ name }: { name: string }) => name === 'Built')
  built.blockIds = built.blockRefs.map(({ blockId }: { blockId: string }) => blockId)
  built.blockRefs = undefined
  const shown = bundle.blocks.find(({ id }: { id: string }) => id === built.blockIds[0])
  shown.includeName = true
  const id = (n: number) => `00000000-0000-4000-8000-00000000000${n}`
  const folder = (n: number, parent: number) => ({
    ...bundle.folders[0],
    id: id(n),
    name: `${n}`,
    parentId: id(parent),
  })
  // 1 and 2 are each other's parent, 3 hangs below them, 4 below a folder that isn't here.
  bundle.folders = [folder(3, 1), folder(1, 2), folder(2, 1), folder(4, 9)]
  await importBundleReplace(await read(t, JSON.stringify(bundle)))
  const stored = getPrompts().find(({ name }) => name === 'Built')
  assert.deepEqual(
    stored?.blockRefs?.map(({ includeName }) => includeName),
    [true, false],
  )
  const parents = new Map(getFolders().map(({ name, parentId }) => [name, parentId]))
  assert.deepEqual(
    ['1', '2', '3', '4'].map((name) => parents.get(name)),
    [null, id(1), id(1), null],
  )
})

test('a backup brings back what a chosen file may not hold', async (t) => {
  openTestLibrary(t)
  fillLibrary()
  const bundle = JSON.parse(await exportText())
  bundle.blockVersions[0].aiAssist = { provider: 'newer', model: 'm' }
  bundle.aiRuns[0].provider = 'newer'
  bundle.prompts[0].blockRefs[0].blockId = 'a/b'
  const skill = skillOf(bundle)
  for (let at = 0; at < 60; at++) {
    const file = { ...bundle.skillFiles[0], id: `file-${at}`, path: `docs/a.md/${at}` }
    bundle.skillFiles.push(file)
  }
  const read = await readBundleChunks(bytesOf(JSON.stringify(bundle)), { source: 'backup' })
  const summary = await importBundleReplace(read)
  assert.deepEqual([summary.skillFiles, summary.aiRuns], [61, 0])
  assert.equal(getPrompts().find(({ id }) => id === skill.id)?.skillFileCount, 61)
  assert.equal(getVariables().length, 1)
})

const UUID = '00000000-0000-4000-8000-000000000001'

// biome-ignore lint/suspicious/noExplicitAny: the cases put anything anywhere
type Spoilable = any

function skillOf(bundle: Spoilable) {
  return bundle.prompts.find((prompt: Spoilable) => prompt.skill)
}

async function read(t: TestContext, text: string): Promise<Bundle> {
  const bundle = parseBundle(text)
  t.after(() => dropBundleFiles(bundle))
  return bundle
}

async function* bytesOf(text: string) {
  yield Buffer.from(text)
}

function attachmentFiles(): string[] {
  return readdirSync(attachmentsDir())
}

function withoutTime(text: string): unknown {
  return { ...JSON.parse(text), exportedAt: null }
}
