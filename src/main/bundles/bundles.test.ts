import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createChat, listChats } from '../chat/chats.ts'
import { listAiRuns } from '../library/aiRuns.ts'
import {
  createBlock,
  deleteBlock,
  getArchivedBlocks,
  getBlocks,
  getBlockVersions,
  getEmbeddedBlocks,
  updateBlock,
} from '../library/blocks/blocks.ts'
import { deleteFolder } from '../library/deleteFolder.ts'
import {
  createExpectedOutput,
  getExpectedOutputAttachment,
  getExpectedOutputs,
} from '../library/expectedOutputs.ts'
import { createFolder, getFolders } from '../library/folders.ts'
import { moveBlock } from '../library/moves.ts'
import { createNote, getNotes } from '../library/notes.ts'
import {
  createPrompt,
  getPromptFilesWithText,
  getPrompts,
  updatePrompt,
} from '../library/prompts/prompts.ts'
import { getPromptVersions, restorePromptVersion } from '../library/prompts/promptVersions.ts'
import { resolvePromptText } from '../library/prompts/resolve.ts'
import { createPromptFromCode, updatePromptFromCode } from '../library/prompts/saveFromCode.ts'
import { restoreDeletedItem } from '../library/recentlyDeleted.ts'
import { createVariable, getVariables } from '../library/variables/variables.ts'
import { BULK_ROWS } from '../storage/bulkWrites.ts'
import { getConfig, updateConfig } from '../storage/config.ts'
import { getDb } from '../storage/database.ts'
import { attachmentsDir } from '../storage/files.ts'
import { createLibrary, setLibraryLocation, updateLibrary } from '../storage/libraries.ts'
import { runAsClient } from '../storage/requestContext.ts'
import { getSettings, onSettingsSynced, updateSettings } from '../storage/settings.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import { openTestPc, takeLine, writeLines } from '../sync/changes/testPcs.ts'
import { listWebHistory, recordWebVisit } from '../web/webHistory.ts'
import type { Bundle } from './bundle.ts'
import { importBundleMerge } from './import/merge.ts'
import { importBundleReplace } from './import/replace.ts'
import { dropBundleFiles, parseBundle, readBundleChunks } from './read/readBundle.ts'
import { exportText, fillLibrary, sealedColumns } from './testBundles.ts'

test('a library that is exported, replaced by its file and exported again is the same', async (t) => {
  openTestLibrary(t)
  const { block, gone } = fillLibrary()
  const [run] = listAiRuns(getDb())
  const marker = { runId: run!.id, provider: run!.provider, model: run!.model }
  updateBlock(block.id, { content: 'Better' }, 'local', marker)
  updateSettings({ featureSetupComplete: true, packItems: {} })
  const text = await exportText()
  assert.ok(!text.includes(gone.id), 'deleted items stay out')
  const [items, sealed] = [itemsHere(), sealedColumns()]

  const summary = await importBundleReplace(await read(t, text))
  assert.deepEqual(
    [summary.blocks, summary.prompts, summary.skillFiles, summary.attachments, summary.aiRuns],
    [3, 5, 2, 1, 1],
  )
  assert.deepEqual(itemsHere(), items)
  assert.deepEqual(sealedColumns(), sealed)
  assert.deepEqual(withoutTime(await exportText()), withoutTime(text))
  const [file, ...others] = attachmentFiles()
  assert.deepEqual(others, [])

  // Without its file, an expected output still tells what it was.
  rmSync(join(attachmentsDir(), file!))
  const { attachments, expectedOutputs } = JSON.parse(await exportText())
  const [{ attachment, attachmentRef }] = expectedOutputs
  assert.deepEqual([attachments, attachment.filename, attachmentRef], [[], 'a.bin', null])
})

test('variables that only read the same come back both, and join no others that do', async (t) => {
  openTestLibrary(t)
  const names = ['khách hàng'.normalize('NFC'), 'khách hàng'.normalize('NFD')]
  const ids = ['a', 'b'].map((name) => createVariable({ name, value: name }).id)
  const rename = getDb().prepare('UPDATE variables SET name = ? WHERE id = ?')
  for (const [index, id] of ids.entries()) rename.run(names[index]!, id) // as two keyboards wrote them
  const text = await exportText()
  await importBundleReplace(await read(t, text))
  assert.deepEqual(new Set(getVariables().map(({ name }) => name)), new Set(names))
  const summary = await importBundleMerge(await read(t, text))
  assert.deepEqual([summary.variables, summary.variablesSkipped], [0, 2])
})

test('a merge adds everything under new ids, and skips variables that are there', async (t) => {
  openTestLibrary(t)
  const { block } = fillLibrary()
  const bundle = JSON.parse(await exportText())
  const [run] = bundle.aiRuns
  const marker = { provider: 'openai', model: 'm' }
  bundle.blockVersions[0].aiAssist = { ...marker, runId: run.id }
  bundle.blockVersions[1].aiAssist = { ...marker, runId: UUID }
  const sealed = sealedColumns()
  const summary = await importBundleMerge(await read(t, JSON.stringify(bundle)))
  assert.deepEqual([summary.variables, summary.variablesSkipped], [0, 1])
  assert.deepEqual(sealedColumns(), sealed)
  const { aiRuns, blockVersions, promptVersions, blocks, skillFiles } = JSON.parse(
    await exportText(),
  )
  const newRun = aiRuns.find(({ id }: { id: string }) => id !== run.id)
  assert.deepEqual(
    blockVersions.flatMap(({ aiAssist }: Spoilable) => aiAssist ?? []),
    [newRun.id, null].map((runId) => ({ runId, ...marker })),
  )
  // Each history names the parts of its own prompt.
  const parts = new Map(
    [...blocks, ...skillFiles].map((part) => [part.id, part.scopedToPromptId ?? part.promptId]),
  )
  for (const { promptId, embeddedBlocks, files } of promptVersions) {
    for (const { id } of [...(embeddedBlocks ?? []), ...(files ?? [])]) {
      assert.equal(parts.get(id), promptId)
    }
  }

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
  const bundle = JSON.parse(await exportText())
  const built = bundle.prompts.find(({ name }: { name: string }) => name === 'Built')
  built.blockRefs.push({ blockId: UUID, includeName: false, includeType: false })
  const text = JSON.stringify(bundle)
  const summary = await importBundleReplace(await read(t, text), team.id)
  // Nobody there has the block that is missing, nor this computer's log.
  assert.deepEqual([summary.blockRefsDropped, summary.aiRuns], [1, 0])
  assert.deepEqual(JSON.parse(await exportText(team.id)).aiRuns, [])
  assert.equal(getBlocks(team.id).length, getBlocks().length)
  assert.equal(getPrompts().length, 4)
  const copied = getPrompts(team.id).find(({ kind }) => kind === 'skill')!
  assert.notEqual(copied.id, skill.id)
  const [output] = getExpectedOutputs('prompt', copied.id, team.id)
  assert.equal(getExpectedOutputAttachment(output!.id, team.id)?.data.length, 400_000)

  const set = (column: string, value: string | number) =>
    getDb().prepare(`UPDATE libraries SET ${column} = ? WHERE id = ?`).run(value, team.id)
  set('attachment_max_bytes', 399_999)
  await assert.rejects(importBundleReplace(await read(t, text), team.id), { status: 413 })
  set('role', 'editor')
  await assert.rejects(importBundleMerge(await read(t, text), team.id), { code: 'OWNER_ONLY' })
  await assert.rejects(exportText(team.id), { code: 'OWNER_ONLY' })
})

test('a file has the texts of other libraries’ blocks, for where these aren’t', async (t) => {
  openTestLibrary(t)
  const team = createLibrary({ name: 'Team' }).id
  const tone = createBlock({ type: 'Role', name: 'Tone', content: 'Calm', tags: ['a'] }, team)
  const ref = { blockId: tone.id, includeName: true, includeType: false }
  const labels = { description: '', tags: [], saveMode: 'dynamic' as const }
  const letter = createPrompt({ ...labels, name: 'Letter', blockRefs: [ref, ref] })
  const old = createBlock({ type: 'Role', name: 'Old', content: 'Stern', tags: [] }, team)
  for (const blockRefs of [[{ ...ref, blockId: old.id }], [ref, ref]]) {
    updatePrompt(letter.id, { blockRefs })
  }
  const text = await exportText()
  const closed = () => runAsClient('mcp', () => exportText())
  updateLibrary(team, { settings: { aiAppAccess: 'off' } })
  assert.ok(!(await closed()).includes('Calm'))

  const refsIn = (libraryId: string) =>
    getPrompts(libraryId).map((prompt) => prompt.blockRefs!.map(({ blockId }) => blockId))
  await importBundleReplace(await read(t, text))
  assert.deepEqual(refsIn('local'), [[tone.id, tone.id]], 'the block is here')

  const finished = resolvePromptText(letter.id)?.text
  const other = createLibrary({ name: 'Other' }).id
  for (const libraryId of [other, 'local']) {
    if (libraryId === 'local') await openTestPc(t)
    const summary = await importBundleReplace(await read(t, text), libraryId)
    assert.equal(summary.blockRefsDropped, 0)
    const [prompt] = getPrompts(libraryId)
    assert.equal(resolvePromptText(prompt!.id, libraryId)?.text, finished)
    const [own, ...others] = getEmbeddedBlocks(libraryId)
    assert.deepEqual([own?.tags, own?.scopedToPromptId, others], [['a'], prompt!.id, []])
    assert.deepEqual(refsIn(libraryId), [[own!.id, own!.id]])

    // So have its versions: the newest is what the prompt shows.
    const versions = getPromptVersions(prompt!.id, libraryId)
    assert.deepEqual(
      versions.map(({ embeddedBlocks }) => embeddedBlocks?.map(({ content }) => content)),
      [['Calm', 'Calm'], ['Stern'], ['Calm', 'Calm']],
    )
    restorePromptVersion(prompt!.id, versions[1]!.id, libraryId)
    assert.match(String(resolvePromptText(prompt!.id, libraryId)?.text), /Stern/)
  }
})

test('one’s own prompts keep the texts that a team’s library loses by a replace', async (t) => {
  openTestLibrary(t)
  const team = createLibrary({ name: 'Team' }).id
  const blocks = ['Stays', 'Goes'].map((content) => {
    return createBlock({ type: 'Role', name: content, content, tags: [] }, team).id
  })
  const blockRefs = blocks.map((blockId) => ({ blockId, includeName: false, includeType: false }))
  const labels = { name: 'Letter', description: '', tags: [], saveMode: 'dynamic' as const }
  const { id } = createPrompt({ ...labels, blockRefs })
  const file = JSON.parse(await exportText(team))
  file.blocks.pop()
  file.blockVersions.pop()
  await importBundleReplace(await read(t, JSON.stringify(file)), team)
  assert.equal(resolvePromptText(id)?.text, 'Stays\nGoes')
  assert.equal(getPrompts()[0]?.blockRefs?.[0]?.blockId, blocks[0], 'the one is still the team’s')
})

test('older versions of a copied prompt bring back its own blocks, and not those of the original', async (t) => {
  openTestLibrary(t)
  const team = createLibrary({ name: 'Team' }).id
  const shared = createBlock({ type: 'Role', name: 'Shared', content: 'For all', tags: [] }).id
  const codeOf = (...blocks: object[]) => ({
    ...{ name: 'Letter', description: '', tags: [], saveMode: 'dynamic' as const },
    code: JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks }),
  })
  const own = { type: 'Role', name: 'Own', content: 'Dear' }
  const { id, blockRefs } = createPromptFromCode(codeOf(own, { id: shared }))
  updatePromptFromCode(id, codeOf({ ...own, content: 'Hello' }))
  for (const { blockId } of blockRefs!) deleteBlock(blockId)
  const text = await exportText()
  await importBundleMerge(await read(t, text))
  await importBundleReplace(await read(t, text), team)
  for (const copy of [...getPrompts(), ...getPrompts(team)]) {
    const first = getPromptVersions(copy.id, copy.libraryId).at(-1)!
    const restored = restorePromptVersion(copy.id, first.id, copy.libraryId)
    assert.deepEqual(restored?.skippedEmbeddedBlocks, [], copy.libraryId)
    assert.match(String(resolvePromptText(copy.id, copy.libraryId)?.text), /^Dear/)
  }
  const copies = getPrompts().map((prompt) => prompt.blockRefs![0]!.blockId)
  assert.equal(new Set(copies).size, 2)
})

test('a version from before a Skill had files still takes them away after an import', async (t) => {
  openTestLibrary(t)
  const words = { name: 'pdf', description: '', saveMode: 'static', kind: 'skill' } as const
  const { id } = createPrompt({ ...words, tags: [] })
  updatePrompt(id, { files: [{ path: 'a.md', text: 'A' }] })
  createPrompt({ ...words, kind: 'prompt', tags: [] })
  const text = await exportText()
  const lists = JSON.parse(text).promptVersions.map(({ files }: Spoilable) => files?.length)
  assert.deepEqual(lists, [0, 1, undefined], 'a prompt has none to tell of')
  await importBundleReplace(await read(t, text))
  restorePromptVersion(id, getPromptVersions(id).at(-1)!.id)
  assert.deepEqual(getPromptFilesWithText(id), [])
})

test('a replace leaves the comments and outputs that wait here for an item to come back', async (t) => {
  openTestLibrary(t)
  const team = createLibrary({ name: 'Team' }).id
  const { id } = createBlock({ type: 'Role', name: 'Tone', content: 'Calm' })
  createNote('block', id, { content: 'Mine' })
  createExpectedOutput('block', id, { content: 'Fine', aiTool: 'Chat', aiModel: 'm' })
  const before = await exportText()
  moveBlock(id, team, null, { withoutRemarks: true })
  for (const text of [await exportText(), before]) await importBundleReplace(await read(t, text))
  moveBlock(id, 'local')
  const remarks = [...getNotes('block', id), ...getExpectedOutputs('block', id)]
  assert.deepEqual(
    remarks.map(({ content }) => content),
    ['Mine', 'Fine'],
  )
})

test('a block that was deleted isn’t told as one that another library has', async (t) => {
  await openTestPc(t)
  const { id } = createBlock({ type: 'Role', name: 'Tone', content: 'Calm' })
  const blockRefs = [{ blockId: id, includeName: false, includeType: false }]
  createPrompt({ name: 'Letter', description: '', tags: [], saveMode: 'dynamic', blockRefs })
  deleteBlock(id)
  const text = await exportText()
  await openTestPc(t)
  for (const importBundle of [importBundleReplace, importBundleMerge]) {
    await importBundle(await read(t, text))
    for (const { id } of getPrompts()) assert.equal(resolvePromptText(id)?.text, '[Block removed]')
  }
})

for (const location of [null, '/somewhere']) {
  test(`what a team ${location ? 'with' : 'without'} a shared folder loses by a replace can be restored`, async (t) => {
    openTestLibrary(t)
    const team = createLibrary({ name: 'Team' })
    const { block, skill } = fillLibrary(team.id)
    if (location) setLibraryLocation(team.id, location)
    await importBundleReplace(await read(t, await exportText()), team.id)
    for (const [table, id] of [
      ['blocks', block.id],
      ['prompts', skill.id],
    ] as const) {
      const row = getDb().prepare(`SELECT deleted_at, folder_id FROM ${table} WHERE id = ?`).get(id)
      assert.ok(row?.deleted_at)
      assert.equal(row?.folder_id, null)
    }
    assert.deepEqual(getFolders(team.id), [])

    // Who restores one gets it with what hangs on it.
    restoreDeletedItem('block', block.id)
    restoreDeletedItem('prompt', skill.id)
    assert.equal(getNotes('block', block.id, team.id).length, 1)
    const [output] = getExpectedOutputs('prompt', skill.id, team.id)
    assert.equal(getExpectedOutputAttachment(output!.id, team.id)?.data.length, 400_000)

    // It lies where it lay, if the file has that folder.
    const { id: folderId } = createFolder({ name: 'Work', parentId: null }, team.id)
    const text = await exportText(team.id)
    const newer = createBlock({ type: 'Role', name: 'Newer', content: '', folderId }, team.id)
    await importBundleReplace(await read(t, text), team.id)
    assert.equal(restoreDeletedItem('block', newer.id)?.folderId, folderId)
  })
}

test('the other computers of a library get what a replace brings back', async (t) => {
  await openTestPc(t)
  const write = () => writeLines('team', 'ana', () => new Date().toISOString())
  const { block, archived } = fillLibrary('team')
  const text = await exportText('team')
  const lines = write()
  updateBlock(block.id, { content: 'newer' }, 'team')
  const [folder] = getFolders('team')
  updateBlock(archived.id, { folderId: folder!.id }, 'team')
  await deleteFolder(folder!.id, { recursive: true }, 'team')
  deleteBlock(archived.id, 'team')
  createBlock({ type: 'Role', name: 'Newer', content: '', tags: [] }, 'team')
  lines.push(...write())
  const rating = getDb().prepare('SELECT rating FROM item_ratings WHERE member_id = ?')
  getDb().exec(`INSERT INTO item_ratings VALUES ('team', 'block', '${block.id}', 'dan', 5, '')`)
  await importBundleReplace(await read(t, text), 'team')
  assert.equal(rating.get('dan')?.rating, 5, 'what others think of it stays')
  lines.push(...write())

  await openTestPc(t)
  for (const line of lines) takeLine('team', line, 'ana')
  const itemsOf = (text: string) => {
    const { folders, blocks, prompts, skillFiles, variables, notes } = JSON.parse(text)
    const items: { id: string }[] = [folders, blocks, prompts, skillFiles, variables, notes].flat()
    // Ratings and hearts are each person's own.
    return new Map(items.map((item) => [item.id, { ...item, rating: null, favorite: null }]))
  }
  assert.deepEqual(itemsOf(await exportText('team')), itemsOf(text))
})

test('a team’s file in the place of one’s own library reaches one’s computers, in the team or not', async (t) => {
  const desk = await openTestPc(t)
  fillLibrary('team')
  const file = JSON.parse(await exportText('team'))
  const phone = await openTestPc(t, [])
  await openTestPc(t, [])
  const names = () => getPrompts().map(({ name }) => name)
  // A file of an older version gives the items the ids that they have in the team.
  const lines = []
  for (const ofTeam of [undefined, true]) {
    await importBundleReplace(await read(t, JSON.stringify({ ...file, ofTeam })))
    lines.push(...writeLines('local', 'ana', () => new Date().toISOString()))
  }
  const there = names()
  for (const turn of [phone, desk]) {
    turn()
    for (const line of lines) takeLine('local', line, 'ana')
    assert.deepEqual([names().length, new Set(names())], [4, new Set(there)])
  }
  assert.equal(getPrompts('team').length, 4)
})

test('settings come along, but never open the library further, nor change this computer', async (t) => {
  openTestLibrary(t)
  const bundle = JSON.parse(await exportText())
  Object.assign(bundle.settings, {
    theme: 'dark',
    externalAccess: 'full',
    appLockEnabled: true,
    autoLockMinutes: 5,
    localModelIdleMinutes: 60,
    localModelLicence: { licence: 'L', modelName: 'm', modelVersion: 1, acceptedAt: '2026' },
    homeGridColumns: undefined,
  })
  const answered = { chosen: ['openai' as const], insteadOfLocal: [] }
  bundle.settings.ai.defaultProvider = 'xai'
  bundle.settings.ai.noticeAcknowledged = { chosen: ['xai'], insteadOfLocal: ['xai'] }
  updateSettings({
    externalAccess: 'read-only',
    localModelIdleMinutes: 5,
    ai: { ...getSettings().ai, noticeAcknowledged: answered },
  })
  createChat('openai', 'm', null)
  recordWebVisit('https://example.com/', 'A page')
  let tellings = 0
  t.after(onSettingsSynced(() => tellings++))
  await importBundleReplace(await read(t, JSON.stringify(bundle)))
  assert.equal(tellings, 1, 'the window reads them again')
  assert.deepEqual([listChats(), listWebHistory({ limit: 9 }).entries], [[], []])
  const settings = getSettings()
  assert.deepEqual(
    [settings.theme, settings.externalAccess, settings.homeGridColumns],
    ['dark', 'read-only', 3],
  )
  assert.equal(settings.localModelLicence, null, 'nobody has accepted it here')
  const { defaultProvider, noticeAcknowledged } = settings.ai
  assert.deepEqual([defaultProvider, noticeAcknowledged], ['xai', answered])
  assert.deepEqual(
    [settings.appLockEnabled, settings.autoLockMinutes, settings.localModelIdleMinutes],
    [false, null, 5],
  )
})

test('a team’s file has nothing of its owner’s settings, and changes none where it is read', async (t) => {
  openTestLibrary(t)
  const team = createLibrary({ name: 'Team' }).id
  updateSettings({ theme: 'dark' })
  updateConfig({ blockTypes: ['Mine'] })
  const file = JSON.parse(await exportText(team))
  assert.deepEqual([file.settings, file.config], [{}, {}])
  // Older versions wrote them.
  Object.assign(file, { settings: { theme: 'light' }, config: { blockTypes: ['Theirs'] } })
  const before = [getSettings().theme, getConfig()]
  await importBundleReplace(await read(t, JSON.stringify(file)))
  assert.deepEqual([getSettings().theme, getConfig()], before)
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
  [
    'a path out of the Skill',
    (b) => (b.skillFiles[0].path = '../a.md'),
    /files that can't be used/,
  ],
  ['a kind of file', (b) => (b.skillFiles[0].kind = 'x'), /^Bundle file .* has an unknown kind\.$/],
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

test('the files of a large import are there, though somebody saves in the middle of it', async (t) => {
  openTestLibrary(t)
  fillLibrary()
  const file = JSON.parse(await exportText())
  const [output] = file.expectedOutputs
  const others = Array.from({ length: BULK_ROWS }, () => {
    return { ...output, id: randomUUID(), attachment: null, attachmentRef: null }
  })
  file.expectedOutputs = [output, ...others]
  const bundle = await read(t, JSON.stringify(file))
  const names = () => attachmentFiles().filter((name) => !name.endsWith('.tmp'))
  const before = names()

  let isSaved = false
  let isDone = false
  const saveOnce = () => {
    if (!isSaved && names().length > before.length) {
      isSaved = true
      createBlock({ type: 'Role', name: 'Theirs', content: '' })
    } else if (!isDone) setImmediate(saveOnce)
  }
  t.after(() => {
    isDone = true
  })
  saveOnce()
  const summary = await importBundleMerge(bundle)
  dropBundleFiles(bundle)
  assert.deepEqual([summary.attachments, summary.attachmentsMissing], [1, 0])
  const [added, ...more] = attachmentFiles().filter((name) => !before.includes(name))
  assert.deepEqual(more, [])
  const row = getDb().prepare('SELECT id FROM expected_outputs WHERE attachment_path = ?')
  const stored = getExpectedOutputAttachment(String(row.get(added!)?.id))
  assert.deepEqual(stored?.data.toString('base64'), file.attachments[0].dataBase64)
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

test('a time from another computer that is none doesn’t spoil the file', async (t) => {
  openTestLibrary(t)
  fillLibrary()
  getDb().exec("UPDATE blocks SET created_at = 'yesterday'; UPDATE notes SET updated_at = ''")
  const summary = await importBundleReplace(await read(t, await exportText()))
  assert.deepEqual([summary.blocks, summary.notes], [3, 1])
})

test('an export that a damaged text stops says of which item', async (t) => {
  openTestLibrary(t)
  const { id } = createBlock({ type: 'Task', name: 'Letter', content: 'one' }, 'local')
  updateBlock(id, { content: 'two' }, 'local')
  for (const table of ['block_versions', 'blocks']) {
    getDb().exec(`UPDATE ${table} SET content = 'enc:v1:damaged'`)
    await assert.rejects(exportText(), { status: 409, message: /“Letter” is damaged/ })
  }
})

test('a backup brings back what a chosen file may not hold', async (t) => {
  openTestLibrary(t)
  fillLibrary()
  const bundle = JSON.parse(await exportText())
  bundle.blockVersions[0].aiAssist = { provider: 'newer', model: 'm' }
  bundle.aiRuns[0].provider = 'newer'
  bundle.prompts[0].blockRefs[0] = null
  const skill = skillOf(bundle)
  for (let at = 0; at < 60; at++) {
    const file = { ...bundle.skillFiles[0], id: `file-${at}`, path: `docs/a.md/${at}` }
    bundle.skillFiles.push(file)
  }
  // Of what can't be stored at all, only that is lost.
  bundle.blocks.push({ ...bundle.blocks[0], id: UUID, name: null })
  bundle.prompts.push({ ...bundle.prompts[0], id: UUID, format: 'newer' })
  const read = await readBundleChunks(bytesOf(JSON.stringify(bundle)), { source: 'backup' })
  const summary = await importBundleReplace(read)
  const { blocks, prompts, skillFiles, aiRuns } = summary
  assert.deepEqual([blocks, prompts, skillFiles, aiRuns], [3, 5, 62, 0])
  assert.equal(getPrompts().find(({ id }) => id === skill.id)?.skillFileCount, 62)
  assert.equal(getVariables().length, 1)

  // A file that is cut off leaves none of its attachments.
  const before = attachmentFiles()
  await assert.rejects(readBundleChunks(bytesOf(JSON.stringify(bundle).slice(0, -9))))
  assert.deepEqual(attachmentFiles(), before)
})

const UUID = '00000000-0000-4000-8000-000000000001'

// biome-ignore lint/suspicious/noExplicitAny: the cases put anything anywhere
type Spoilable = any

/** As the screens get them, but for who wrote them, which no file tells. */
function itemsHere(): unknown {
  const blocks = [...getBlocks(), ...getArchivedBlocks(), ...getEmbeddedBlocks()]
  const items = [
    getFolders(),
    getVariables(),
    ...blocks.map((block) => [block, getBlockVersions(block.id)]),
    ...getPrompts().map((prompt) => [
      prompt,
      getPromptFilesWithText(prompt.id),
      getPromptVersions(prompt.id),
    ]),
  ]
  return JSON.parse(JSON.stringify(items), (key, value) => (key === 'authorId' ? null : value))
}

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
