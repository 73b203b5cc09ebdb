import assert from 'node:assert/strict'
import { renameSync } from 'node:fs'
import { type TestContext, test } from 'node:test'
import { insertBlock } from '../library/blocks/blockRows.ts'
import { createBlock, deleteBlock, getBlocks, updateBlock } from '../library/blocks/blocks.ts'
import {
  createExpectedOutput,
  getExpectedOutputAttachment,
  getExpectedOutputs,
} from '../library/expectedOutputs.ts'
import { moveBlock, movePrompt } from '../library/moves.ts'
import { createNote, getNotes } from '../library/notes.ts'
import {
  createPrompt,
  getPromptFilesWithText,
  getPrompts,
  updatePrompt,
} from '../library/prompts/prompts.ts'
import { getPromptVersions } from '../library/prompts/promptVersions.ts'
import { resolvePromptText } from '../library/prompts/resolve.ts'
import { createPromptFromCode } from '../library/prompts/saveFromCode.ts'
import { saveSkill } from '../library/prompts/skills.ts'
import { createVariable, getVariables } from '../library/variables/variables.ts'
import { getDb } from '../storage/database.ts'
import { adoptTeamLibrary, applyLibraryRecord, getLibrary } from '../storage/libraries.ts'
import { deletedLibraryNotifications } from '../sync/answers/notifications.ts'
import { openTestPc } from '../sync/changes/testPcs.ts'
import { mergeImportedCopies } from '../sync/changes/twice/importedCopies.ts'
import { SharedFolder } from '../sync/folder/sharedFolder.ts'
import { recordFileBytes, recordPath } from '../sync/format/records.ts'
import { installSyncHost, LocationError, syncHost } from '../sync/host.ts'
import { byPc, nextVersion } from '../sync/members/testTeam.ts'
import { unsharedItems } from '../sync/pages/lostRights/unshared.ts'
import { openTestFolder, TEAM } from '../sync/pages/testFolder.ts'
import { syncLibrary } from '../sync/pass.ts'
import { listIssues } from '../sync/store/issues.ts'
import { copyDeleted, copyUnshared, itemsThatStay, takeOffThisPc } from './copyUnshared.ts'
import { importBundleMerge } from './import/merge.ts'
import { parseBundle } from './read/readBundle.ts'
import { exportText } from './testBundles.ts'

type Team = Awaited<ReturnType<typeof openTestFolder>>

test('who was removed takes along what is only here, with all that it needs', async (t) => {
  const { dan, danPc, lib, pc, put, sign, sync } = await openTestFolder(t)
  const block = { type: 'Task', tags: [], folderId: null }
  const used = createBlock({ ...block, name: 'Used', content: 'Hello {{who}}' }, TEAM)
  const known = createBlock({ ...block, name: 'Known', content: 'before' }, TEAM)
  createBlock({ ...block, name: 'Untouched', content: 'x' }, TEAM)
  createVariable({ name: 'who', value: 'Eva' }, TEAM)
  createVariable({ name: 'other', value: 'x' }, TEAM)
  createVariable({ name: 'team', value: 'Sales' }, TEAM)
  const prompt = { description: '', promptType: 'User Prompt', tags: [] }
  const document = { ...prompt, name: 'Rules', format: 'markdown', staticText: 'Be kind.' } as const
  const rules = createPrompt({ ...document, saveMode: 'static' }, TEAM)
  const { memberId } = dan
  const handOver = [
    { type: 'set-role', memberId, role: 'owner' } as const,
    { type: 'transfer', memberId } as const,
  ]
  await sync()
  const handedOver = sign(handOver)
  await sync()

  // Written, and even sent, before this computer hears that it is out.
  updateBlock(known.id, { content: 'after' }, TEAM)
  await sync()
  const blockRefs = [{ blockId: used.id, includeName: true, includeType: true }]
  const { id } = createPrompt({ ...prompt, name: 'New', saveMode: 'dynamic', blockRefs }, TEAM)
  createNote('prompt', id, { content: 'mine' }, TEAM)
  const skillMd = '---\nname: reply\ndescription: For {{team}}\n---\nSee rules.md'
  const files = [{ path: 'rules.md', documentId: rules.id }]
  saveSkill({ skillMd, files }, TEAM)
  const revoke = { type: 'revoke-device', deviceId: pc.deviceId } as const
  const { record } = nextVersion(lib, handedOver, byPc(danPc.keys), [revoke])
  put(recordPath(record), recordFileBytes(record))
  assert.ok((await sync()).includes('cut-off'))
  const told = listIssues(TEAM).find(({ code }) => code === 'cut-off')
  assert.match(told!.message, /is only here \(Known, New and reply\)\./)

  await Promise.all([copyUnshared(TEAM), copyUnshared(TEAM)])
  assert.deepEqual(
    getBlocks('local').map(({ name, content }) => [name, content]),
    [
      ['Used', 'Hello {{who}}'],
      ['Known', 'after'],
    ],
  )
  const copies = getPrompts('local')
  assert.deepEqual(
    copies.map(({ name }) => name),
    ['Rules', 'New', 'reply'],
  )
  const [file] = getPromptFilesWithText(copies[2].id, 'local') ?? []
  assert.equal(file.text, 'Be kind.')
  assert.deepEqual(
    getVariables('local').map(({ name }) => name),
    ['team', 'who'],
  )
  assert.ok(!(await sync()).includes('cut-off'))
})

test('a library that its new owner deletes leaves what nobody else had seen', async (t) => {
  const { dan, danPc, lib, put, sign, sync } = await openTestFolder(t)
  installSyncHost({ ...syncHost(), copyDeleted })
  const block = { type: 'Task', tags: [], folderId: null }
  const known = createBlock({ ...block, name: 'Known', content: 'before' }, TEAM)
  createBlock({ ...block, name: 'Untouched', content: 'x' }, TEAM)
  const remarked = createBlock({ ...block, name: 'Remarked', content: 'y' })
  createNote('block', remarked.id, { content: 'For me' })
  moveBlock(remarked.id, TEAM, null, { withoutRemarks: true })
  const { memberId } = dan
  await sync()
  const handedOver = sign([
    { type: 'set-role', memberId, role: 'owner' },
    { type: 'transfer', memberId },
  ])
  await sync()
  createBlock({ ...block, name: 'New', content: 'mine' }, TEAM)
  // Somebody still saves while this computer takes its files out of the folder.
  const { remove } = SharedFolder.prototype
  t.mock.method(SharedFolder.prototype, 'remove', function (this: SharedFolder, path: string) {
    updateBlock(known.id, { content: 'after' }, TEAM)
    return remove.call(this, path)
  })
  const { record } = nextVersion(lib, handedOver, byPc(danPc.keys), [{ type: 'close' }])
  put(recordPath(record), recordFileBytes(record))
  assert.equal(await syncLibrary(TEAM), null)
  assert.deepEqual(
    getBlocks('local').map(({ name, content }) => [name, content]),
    [
      ['Known', 'after'],
      ['Remarked', 'y'],
      ['New', 'mine'],
    ],
  )
  const notes = getBlocks('local').flatMap(({ id }) => getNotes('block', id))
  assert.deepEqual(
    notes.map(({ content }) => content),
    ['For me'],
  )
  const [{ message }] = deletedLibraryNotifications()
  assert.match(message, /is in your personal library\.$/)
})

const waysNotToShare: Record<string, (team: Team, t: TestContext) => void> = {
  'may only read': ({ dan, ana, sign }) => {
    const { memberId } = dan
    sign([{ type: 'set-role', memberId, role: 'owner' }])
    sign([{ type: 'transfer', memberId }])
    sign([{ type: 'set-role', memberId: ana.memberId, role: 'reader' }])
  },
  'can’t reach the folder': ({ root }, t) => {
    renameSync(root, `${root}-away`)
    t.after(() => renameSync(`${root}-away`, root))
  },
  'has a folder without space': (_team, t) => {
    t.mock.method(SharedFolder.prototype, 'write', async () => {
      throw new LocationError('full', 'There is no space left.')
    })
  },
}

for (const [why, stopSharing] of Object.entries(waysNotToShare)) {
  test(`who ${why} keeps their changes when they take the library off`, async (t) => {
    let now = new Date('2031-01-09T12:00:00.000Z')
    const team = await openTestFolder(t, () => now)
    const block = { type: 'Task', tags: [], folderId: null, content: 'before' }
    const [changed] = ['Changed', 'Known'].map((name) => createBlock({ ...block, name }, TEAM))
    await team.sync()
    now = new Date('2031-01-10T12:00:00.000Z')
    stopSharing(team, t)
    updateBlock(changed.id, { content: 'after' }, TEAM)
    await team.sync()
    assert.deepEqual(
      unsharedItems(TEAM).map(({ name }) => name),
      ['Changed'],
    )
    await takeOffThisPc(TEAM)
    assert.equal(getLibrary(TEAM), null)
    assert.deepEqual(
      getBlocks().map(({ name, content }) => [name, content]),
      [['Changed', 'after']],
    )
  })
}

/** What there is at home and in the team's library, and the names that there are at home in the end. */
const TAKEN: Record<string, [own: object[], team: object[], names: string[]]> = {
  'says something else': [
    [{ name: 'closing', value: 'Bye' }],
    [{ name: 'closing', value: 'Regards' }],
    ['closing', 'closing (Letters)'],
  ],
  'says the same': [
    [{ name: 'Closing', value: 'Regards' }],
    [{ name: 'closing', value: 'Regards' }],
    ['Closing'],
  ],
  'says the same with the help of others': [
    [
      { name: 'closing', value: 'Regards, {{ who }}' },
      { name: 'Who', value: 'Ana' },
    ],
    [
      { name: 'closing', value: 'Regards, {{who}}' },
      { name: 'who', value: 'Ana' },
    ],
    ['Who', 'closing'],
  ],
  'holds one that says something else': [
    [
      { name: 'closing', value: 'Regards, {{who}}' },
      { name: 'who', value: 'Dan' },
    ],
    [
      { name: 'closing', value: 'Regards, {{who}}' },
      { name: 'who', value: 'Ana' },
    ],
    ['closing', 'closing (Letters)', 'who', 'who (Letters)'],
  ],
  'has the next name, too': [
    ['closing', 'closing (letters)', 'closing (Letters 2)'].map((name) => ({ name, value: 'Bye' })),
    [{ name: 'closing', value: 'Regards' }],
    ['closing', 'closing (Letters 2)', 'closing (Letters 3)', 'closing (letters)'],
  ],
  'leads back to itself': [
    [{ name: 'closing', value: '{{closing}}' }],
    [
      { name: 'closing', value: '{{who}}' },
      { name: 'who', value: 'Ana {{who}}' },
    ],
    ['closing', 'closing (Letters)', 'who'],
  ],
  'is asked for': [
    [{ name: 'closing', value: 'Regards', runtime: true }],
    [{ name: 'closing', value: 'Regards', runtime: true, hasDefault: true }],
    ['closing', 'closing (Letters)'],
  ],
}

for (const [what, [own, team, names]] of Object.entries(TAKEN)) {
  test(`what comes home reads as before where a variable of the same name ${what}`, async (t) => {
    const { root, sync } = await openTestFolder(t)
    for (const variable of own) createVariable(variable as never)
    for (const variable of team) createVariable(variable as never, TEAM)
    const content = 'Hi {{Closing}} {{!{{closing}}}} {{ closing }}'
    const block = createBlock({ type: 'Task', name: 'B {{closing}}', content }, TEAM)
    const blockRefs = [{ blockId: block.id, includeName: true, includeType: false }]
    const labels = { description: 'With {{closing}}', tags: [] }
    createPrompt({ ...labels, name: 'built', saveMode: 'dynamic', blockRefs }, TEAM)
    const text = { ...labels, saveMode: 'static', staticText: content } as const
    createPrompt({ ...text, name: 'text' }, TEAM)
    const promptIds = getPrompts(TEAM).map(({ id }) => id)
    createPrompt({ ...labels, name: 'set', format: 'set', saveMode: 'dynamic', promptIds }, TEAM)
    const files = [{ path: 'a.j2', text: '{{closing}}' }]
    const skill = { name: 'a', license: '{{closing}}', metadata: { by: '{{closing}}' } }
    createPrompt({ ...text, name: 'Skill', kind: 'skill', skill, files }, TEAM)
    createPrompt({ ...text, name: 'document', format: 'markdown' }, TEAM)
    const read = (libraryId: string) =>
      getPrompts(libraryId).map(({ id, name }) => {
        const { text, runtime } = resolvePromptText(id, libraryId)!
        const history = getPromptVersions(id, libraryId).length
        return [name, text.replaceAll(' (Letters)', ''), runtime.length, history]
      })
    await sync()
    renameSync(root, `${root}-away`)
    t.after(() => renameSync(`${root}-away`, root))
    applyLibraryRecord(TEAM, { ...getLibrary(TEAM)!, name: '{Letters}' })
    for (const id of getPrompts(TEAM).map(({ id }) => id)) updatePrompt(id, { tags: ['new'] }, TEAM)
    const before = read(TEAM)

    await takeOffThisPc(TEAM)
    assert.deepEqual(read('local'), before)
    assert.deepEqual(
      getVariables('local').map(({ name }) => name),
      names,
    )
    const [file] = getPromptFilesWithText(getPrompts().find(({ name }) => name === 'Skill')!.id)!
    assert.equal(file.text, '{{closing}}')
  })
}

test('what had stayed at home when its item went to a team is with it again once the library leaves', async (t) => {
  const { sync } = await openTestFolder(t)
  const block = { type: 'Task', tags: [], folderId: null, content: 'Hi' }
  const [whole, alone, deleted, kept] = ['Whole', 'Alone', 'Deleted', 'Kept'].map(
    (name) => createBlock({ ...block, name }).id,
  )
  const code = JSON.stringify({
    brindlewickFormat: 'blocks/v1',
    blocks: [{ ...block, name: 'Part' }],
  })
  const prompt = createPromptFromCode({
    name: 'P',
    description: '',
    tags: [],
    saveMode: 'dynamic',
    code,
  })
  const [{ blockId: part }] = prompt.blockRefs!
  const attachment = { filename: 'a', mimeType: 'text/plain', dataBase64: 'aGk=' }
  for (const id of [whole, deleted, kept, part]) createNote('block', id, { content: 'Mine' })
  createExpectedOutput('block', whole, { content: 'Good', aiTool: '', aiModel: '', attachment })
  for (const id of [whole, alone, deleted]) moveBlock(id, TEAM, null, { withoutRemarks: true })
  movePrompt(prompt.id, TEAM, null, { withoutRemarks: true })
  createNote('block', whole, { content: 'For all' }, TEAM)
  deleteBlock(deleted, TEAM)
  await sync()
  assert.deepEqual(
    itemsThatStay(TEAM).map(({ name }) => name),
    ['P', 'Whole'],
  )

  await takeOffThisPc(TEAM)
  const blocks = new Map(getBlocks().map(({ name, id }) => [name, id]))
  assert.deepEqual([...blocks.keys()].sort(), ['Kept', 'Part', 'Whole'])
  const copy = blocks.get('Whole')!
  const notes = getNotes('block', copy).map(({ content }) => content)
  assert.deepEqual(notes.sort(), ['For all', 'Mine'])
  const [output] = getExpectedOutputs('block', copy)
  assert.equal(String(getExpectedOutputAttachment(output.id)?.data), 'hi')
  const [{ blockRefs }] = getPrompts()
  assert.equal(getNotes('block', blockRefs![0].blockId).length, 1)
  assert.equal(getNotes('block', kept).length, 1)
  // A colleague may bring it back.
  const left = getDb().prepare('SELECT count(*) AS notes FROM notes WHERE entity_id = ?')
  assert.equal(left.get(deleted)?.notes, 1)
})

test('a library that couldn’t leave has copied nothing, and leaves with the next try', async (t) => {
  const { root } = await openTestFolder(t)
  const block = { type: 'Task', tags: [], folderId: null }
  createBlock({ ...block, name: 'New', content: '{{closing}}' }, TEAM)
  createVariable({ name: 'closing', value: 'Regards' }, TEAM)
  createVariable({ name: 'closing', value: 'Bye' })
  renameSync(root, `${root}-away`)
  t.after(() => renameSync(`${root}-away`, root))
  const atHome = () => [...getBlocks(), ...getVariables()].map(({ name }) => name)
  for (const _try of [1, 2]) {
    getDb().exec(`CREATE TEMP TRIGGER held BEFORE DELETE ON libraries
      BEGIN SELECT RAISE(ABORT, 'No space left'); END`)
    await assert.rejects(takeOffThisPc(TEAM), /No space left/)
    getDb().exec('DROP TRIGGER held')
    assert.deepEqual([atHome(), getBlocks(TEAM).length], [['closing'], 1])
  }
  await Promise.allSettled([takeOffThisPc(TEAM), takeOffThisPc(TEAM)])
  assert.deepEqual([atHome(), getLibrary(TEAM)], [['New', 'closing', 'closing (Team)'], null])
})

for (const isSent of [false, true]) {
  test(`what is saved in a library that is leaving comes home${isSent ? ', alone' : ''}`, async (t) => {
    const { root, sync } = await openTestFolder(t)
    const block = { type: 'Task', name: 'B', tags: [], folderId: null, content: '' }
    const { id } = createBlock(block, TEAM)
    if (isSent) await sync()
    renameSync(root, `${root}-away`)
    t.after(() => renameSync(`${root}-away`, root))
    let saved = 0
    const leaving = takeOffThisPc(TEAM)
    while (saved < 50 && updateBlock(id, { content: `${saved + 1}` }, TEAM)) {
      saved += 1
      await null
    }
    await leaving
    assert.deepEqual(
      getBlocks().map(({ content }) => content),
      [`${saved}`],
    )
  })
}

test('each time that a library leaves, its texts keep the variables that they have then', async (t) => {
  await openTestPc(t, [])
  createVariable({ name: 'closing', value: 'Bye' })
  const contents = ['Regards', 'Cheers', 'Regards', 'Bye', 'See you']
  for (const [at, value] of contents.entries()) {
    adoptTeamLibrary('team', 'Letters', 'folder')
    applyLibraryRecord('team', { ...getLibrary('team')!, role: 'editor' })
    createVariable({ name: 'closing', value }, 'team')
    const labels = { name: String(at), description: '', tags: [] }
    createPrompt({ ...labels, saveMode: 'static', staticText: '{{closing}}' }, 'team')
    await takeOffThisPc('team')
  }
  assert.deepEqual(
    getPrompts().map(({ id }) => resolvePromptText(id)?.text),
    contents,
  )
  assert.deepEqual(
    getVariables().map(({ name, value }) => [name, value]),
    [
      ['closing', 'Bye'],
      ['closing (Letters 2)', 'Cheers'],
      ['closing (Letters 3)', 'See you'],
      ['closing (Letters)', 'Regards'],
    ],
  )
})

test('what nobody else had stays when an older text of it comes into the own library later', async (t) => {
  await openTestPc(t, [])
  getDb().exec('UPDATE libraries SET location = NULL')
  adoptTeamLibrary('team', 'Letters', 'folder')
  applyLibraryRecord('team', { ...getLibrary('team')!, role: 'editor' })
  const words = { type: 'Task', name: 'B', tags: [], folderId: null }
  const block = createBlock({ ...words, content: 'Mine' }, 'team')
  await takeOffThisPc('team')
  insertBlock(getDb(), { ...block, libraryId: 'local', content: 'Before', scopedToPromptId: null })
  await mergeImportedCopies()
  assert.deepEqual(
    getBlocks()
      .map(({ content }) => content)
      .sort(),
    ['Before', 'Mine'],
  )
})

test('an older text that is brought back from a file stays beside the newer one', async (t) => {
  await openTestPc(t, [])
  getDb().exec('UPDATE libraries SET location = NULL')
  const words = { type: 'Task', name: 'B', tags: [], folderId: null }
  const { id } = createBlock({ ...words, content: 'Good' })
  const saved = parseBundle(await exportText('local'))
  updateBlock(id, { content: 'Spoiled' })
  await importBundleMerge(saved)
  await mergeImportedCopies()
  assert.deepEqual(
    getBlocks()
      .map(({ content }) => content)
      .sort(),
    ['Good', 'Spoiled'],
  )
})
