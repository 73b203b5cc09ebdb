import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import type { EntityType } from '../../shared/items.ts'
import type { PromptInput } from '../../shared/schemas/prompts.ts'
import { getDb } from '../storage/database.ts'
import { applyLibraryRecord, createLibrary, updateLibrary } from '../storage/libraries.ts'
import { runAsClient } from '../storage/requestContext.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import { createBlock, deleteBlock, getBlock, getBlockVersions } from './blocks/blocks.ts'
import { createExpectedOutput, getExpectedOutputs } from './expectedOutputs.ts'
import { createFolder } from './folders.ts'
import { withBlockLibraryFields } from './libraryFields.ts'
import { libraryOfItem } from './libraryOfItem.ts'
import { moveGroups } from './moveGroups.ts'
import { planMove } from './movePlan.ts'
import { moveBlock, movePrompt } from './moves.ts'
import { createNote, getNotes } from './notes.ts'
import { createPrompt, deletePrompt, getPromptFiles, updatePrompt } from './prompts/prompts.ts'
import { getPromptVersions, restorePromptVersion } from './prompts/promptVersions.ts'
import { createPromptFromCode, updatePromptFromCode } from './prompts/saveFromCode.ts'
import { restoreDeletedItem } from './recentlyDeleted.ts'
import { createVariable } from './variables/variables.ts'

const base = { description: '', tags: [] }
const refTo = (blockId: string) => ({ blockId, includeName: false, includeType: false })

function openLibraries(t: TestContext) {
  openTestLibrary(t)
  return [createLibrary({ name: 'Red' }).id, createLibrary({ name: 'Blue' }).id] as const
}

function newBlock(name: string, libraryId = 'local', more = {}) {
  return createBlock({ type: 'Role', name, content: name, ...more }, libraryId).id
}

function newPrompt(name: string, blockIds: string[], libraryId = 'local') {
  const blockRefs = blockIds.map(refTo)
  return createPrompt({ ...base, name, saveMode: 'dynamic', blockRefs }, libraryId).id
}

test('a block moves with what belongs to it, and without its mark', (t) => {
  const [red] = openLibraries(t)
  const folderId = createFolder({ name: 'Work', parentId: null }, red).id
  const id = newBlock('Reader', 'local', { favorite: true, rating: 3 })
  newPrompt('personal', [id])
  createNote('block', id, { content: 'Mine' })
  createExpectedOutput('block', id, { content: 'Hi', aiTool: 'chat', aiModel: 'm' })
  getDb().exec(`INSERT INTO item_ratings VALUES ('local', 'block', '${id}', 'ada', 5, '')`)

  const moved = moveBlock(id, red, folderId)!
  assert.deepEqual(
    [moved.libraryId, moved.folderId, moved.favorite, moved.rating],
    [red, folderId, false, 3],
  )
  assert.deepEqual(
    [getNotes('block', id, red).length, getExpectedOutputs('block', id, red).length],
    [1, 1],
  )
  const [{ teamRating }] = withBlockLibraryFields([moved])
  assert.deepEqual(teamRating, { average: 3, count: 1 }, 'ada’s stars stay where she gave them')
  const [version, ...older] = getBlockVersions(id, red)
  assert.deepEqual([version?.createdAt, older.length], [moved.updatedAt, 1])
  assert.equal(libraryOfItem('block', id), red)
  assert.equal(moveBlock('gone', red), null)
})

test('all that hangs on an item moves with it, in whatever table, but for the stars of others', (t) => {
  const [red, blue] = openLibraries(t)
  const files = [{ path: 'a.md', text: 'More' }]
  const { id } = createPrompt(
    { ...base, name: 'Pdf', kind: 'skill', saveMode: 'static', files },
    red,
  )
  createNote('prompt', id, { content: 'Mine' }, red)
  createExpectedOutput('prompt', id, { content: 'Hi', aiTool: 'chat', aiModel: 'm' }, red)
  getDb().exec(`INSERT INTO item_ratings VALUES ('${red}', 'prompt', '${id}', 'ada', 5, '')`)

  assert.deepEqual(tablesWithout(id, red), ['ai_runs'], 'the test needs a row in each')
  movePrompt(id, blue)
  assert.deepEqual(tablesWithout(id, blue), ['ai_runs', 'item_ratings'], 'these stayed behind')
})

test('a prompt takes along what it needs', (t) => {
  const [red, blue] = openLibraries(t)
  const [first, second] = [newBlock('First', red), newBlock('Second', red, { favorite: true })]
  const folderId = createFolder({ name: 'Work', parentId: null }, blue).id
  const own = { type: 'Task', name: 'Own', content: 'Do it.' }
  const { id, blockRefs } = createPromptFromCode(
    {
      ...base,
      name: 'Ask',
      saveMode: 'dynamic',
      code: JSON.stringify({
        brindlewickFormat: 'blocks/v1',
        blocks: [{ id: second }, own, { id: first }, { id: second }],
      }),
    },
    red,
  )
  const ownId = blockRefs![1]!.blockId

  assert.throws(() => movePrompt(id, blue, folderId), {
    code: 'CROSS_LIBRARY_REF',
    message:
      'This prompt uses blocks from another library: "Second", "First". A prompt in "Blue" can only use blocks from "Blue". Move those blocks too, or take them out of the prompt first.',
  })
  const other = newPrompt('Other', [first], red)
  assert.throws(() => movePrompt(id, blue, folderId, { includeBlocks: true }), {
    message:
      '"First" is also used by a prompt that can only use blocks from its own library: "Other". Take it out of that prompt first.',
    details: {
      blocks: [{ id: first, name: 'First', libraryId: red }],
      prompts: [{ id: other, name: 'Other', libraryId: red }],
    },
  })
  assert.equal(libraryOfItem('block', second), red)
  deletePrompt(other, red)

  const { prompt, movedBlocks } = movePrompt(id, blue, folderId, { includeBlocks: true })!
  assert.deepEqual([prompt.libraryId, prompt.folderId], [blue, folderId])
  assert.deepEqual(movedBlocks, [
    { id: second, name: 'Second' },
    { id: first, name: 'First' },
  ])
  const state = (blockId: string) => {
    const block = getBlock(blockId, blue)
    return [block?.folderId, block?.favorite, getBlockVersions(blockId, blue).length]
  }
  assert.deepEqual(
    [state(second), state(ownId)],
    [
      [null, false, 2],
      [folderId, false, 1],
    ],
  )
  const versions = getPromptVersions(id, blue)
  assert.deepEqual([versions.length, versions[0]?.embeddedBlocks?.[0]?.name], [2, 'Own'])

  // A personal prompt uses blocks wherever they are.
  assert.deepEqual(movePrompt(id, 'local')?.movedBlocks, [])
  assert.deepEqual([libraryOfItem('block', first), libraryOfItem('block', ownId)], [blue, 'local'])
})

test('a deleted block that goes along has its comments once it is restored', (t) => {
  const [red] = openLibraries(t)
  const id = newBlock('Reader')
  createNote('block', id, { content: 'Mine' })
  const prompt = newPrompt('Ask', [id])
  deleteBlock(id)
  movePrompt(prompt, red, null, { includeBlocks: true })
  restoreDeletedItem('block', id)
  assert.equal(getNotes('block', id, red).length, 1)
})

test('blocks that a text was built from once have nothing to do with it any more', (t) => {
  const [red] = openLibraries(t)
  const block = newBlock('Private')
  const id = newPrompt('Letter', [block])
  updatePrompt(id, { saveMode: 'static', staticText: 'Dear' })
  const builtOfIt = newPrompt('Built', [block])
  assert.equal(moveGroups(getDb(), [id, builtOfIt]).length, 2, 'each moves by itself')
  assert.deepEqual(movePrompt(id, red, null, { includeBlocks: true })?.movedBlocks, [])
  assert.throws(() => updatePrompt(id, { saveMode: 'dynamic' }, red), { code: 'CROSS_LIBRARY_REF' })
  deletePrompt(id, red)
  assert.ok(restoreDeletedItem('prompt', id))

  moveBlock(block, red)
  updatePrompt(id, { saveMode: 'dynamic' }, red)
  updatePrompt(id, { saveMode: 'static' }, red)
  assert.ok(moveBlock(block, 'local'), 'nothing holds it')
})

test('what refuses a move, in this order', async (t) => {
  const [red, blue] = openLibraries(t)
  const inBlue = createFolder({ name: 'Work', parentId: null }, blue).id
  const used = newBlock('Used', red)
  newPrompt('One', [used], red)
  newPrompt('Two', [used], red)
  const code = JSON.stringify({
    brindlewickFormat: 'blocks/v1',
    blocks: [{ type: 'Task', name: 'Own', content: '' }],
  })
  const owner = createPromptFromCode({ ...base, name: 'Owner', saveMode: 'dynamic', code })
  const ownId = owner.blockRefs![0]!.blockId
  const borrower = newPrompt('Borrower', [])
  // Stored before that was refused.
  getDb()
    .prepare('UPDATE prompts SET block_ids = ? WHERE id = ?')
    .run(JSON.stringify([ownId]), borrower)
  const large = newBlock('Large')
  const attachment = { filename: 'a', mimeType: 'text/plain', dataBase64: btoa('x'.repeat(11)) }
  createExpectedOutput('block', large, { content: '', aiTool: 'a', aiModel: 'b', attachment })
  const withLarge = newPrompt('With large', [large])
  updateLibrary(blue, { settings: { attachmentMaxBytes: 10 } })

  assert.match(
    String((await planMove([{ entityType: 'block', id: used }], blue)).refusal),
    /^"Used" is used/,
  )
  assert.equal((await planMove([{ entityType: 'prompt', id: withLarge }], red)).refusal, null)

  for (const [what, move, expected] of [
    ['embedded', () => moveBlock(ownId, 'gone'), 'EMBEDDED_BLOCK'],
    [
      'embedded elsewhere',
      () => movePrompt(borrower, blue, null, { includeBlocks: true }),
      'EMBEDDED_BLOCK',
    ],
    ['unknown target', () => moveBlock(used, 'gone', inBlue), 'Library not found'],
    ['folder elsewhere', () => moveBlock(used, red, inBlue), 'FOLDER_IN_OTHER_LIBRARY'],
    ['unknown folder', () => moveBlock(large, red, 'gone'), 'Folder not found'],
    ['same library', () => moveBlock(used, red), 'SAME_LIBRARY'],
    [
      'prompts left behind',
      () => moveBlock(used, blue),
      '"Used" is used by prompts that can only use blocks from their own library: "One", "Two". Take it out of those prompts first, or move those prompts too.',
    ],
    ['attachment', () => moveBlock(large, blue), 'ATTACHMENT_TOO_LARGE'],
    [
      'attachment taken along',
      () => movePrompt(withLarge, blue, null, { includeBlocks: true }),
      'ATTACHMENT_TOO_LARGE',
    ],
  ] as const) {
    assert.throws(
      move,
      (error: { code?: string; message: string }) => [error.code, error.message].includes(expected),
      what,
    )
  }
  assert.equal(moveBlock(large, red)?.libraryId, red)

  applyLibraryRecord(red, {
    name: 'Red',
    role: 'reader',
    settings: updateLibrary(red, {}).settings,
  })
  assert.throws(() => moveBlock(used, blue, inBlue), { code: 'LIBRARY_READ_ONLY' })
  // Nor does a prompt of the person's own take a block out of there.
  const take = () => movePrompt(withLarge, blue, null, { includeBlocks: true })
  assert.throws(take, { code: 'LIBRARY_READ_ONLY' })
})

test('of several items, those that can’t go are told before anything moves', async (t) => {
  const [red, blue] = openLibraries(t)
  const [shared, own] = [newBlock('Times', red), newBlock('Own', red)]
  const prompts = [newPrompt('Mail', [shared, own], red), newPrompt('Menu', [own], red)]
  const others = newPrompt('Others', [shared], red)
  const ref = (entityType: EntityType) => (id: string) => ({ entityType, id })
  const chosen = [...[shared, own].map(ref('block')), ...prompts.map(ref('prompt'))]
  const plan = await planMove(chosen, blue)
  assert.deepEqual(plan.refusedIds, [shared, prompts[0]])
  assert.match(String(plan.refusal), /^"Times" is also used by .*"Others".*"Convert to embedded/)
  // The rest is judged anew: these share a block with what stays.
  const rest = chosen.filter(({ id }) => !plan.refusedIds.includes(id))
  assert.deepEqual((await planMove(rest, blue)).refusedIds, [own, prompts[1]])
  assert.equal((await planMove([...chosen, ref('prompt')(others)], blue)).refusal, null)
  assert.deepEqual(
    (await planMove(chosen, 'local')).refusedIds,
    [shared],
    'a personal prompt may use it',
  )
})

test('before a move, what its variables say in the other library is told where that changes the text', async (t) => {
  const [red] = openLibraries(t)
  const add = (name: string, value: string, there: string, runtime = [false, false]) => {
    createVariable({ name, value, runtime: runtime[0]! })
    createVariable({ name, value: there, runtime: runtime[1]! }, red)
  }
  add('date', 'the {{day}}th', 'the {{day}}th')
  add('day', '12', '13')
  add('place', 'Rome', 'Rome')
  add('fee', '5', '', [false, true])
  add('side', '', 'left', [true, false])
  add('guest', 'Ann', 'Bob', [true, true])
  add('unused', '1', '2')
  createVariable({ name: 'city', value: 'Rome' })
  const content = '{{Date}} {{place}} {{fee}} {{side}} {{guest}} {{city}}'
  const id = newBlock('Mail', 'local', { content })
  const { variables, otherValues } = await planMove([{ entityType: 'block', id }], red)
  assert.deepEqual(
    variables.map(({ name }) => name),
    ['city'],
  )
  assert.deepEqual(otherValues, [
    { name: 'fee', value: null },
    { name: 'side', value: 'left' },
    { name: 'day', value: '13' },
  ])
})

test('a prompt of a team gets no block of another library, in whatever way', (t) => {
  const [red] = openLibraries(t)
  const blockId = newBlock('Writer', red)
  const [id, deleted] = [newPrompt('Ask', [blockId], red), newPrompt('Deleted', [blockId], red)]
  const [version] = getPromptVersions(id, red)
  updatePrompt(id, { blockRefs: [] }, red)
  deletePrompt(deleted, red)
  moveBlock(blockId, 'local')

  const prompt = { ...base, name: 'New', saveMode: 'dynamic' } as const
  const blockRefs = [refTo(blockId)]
  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks: [{ id: blockId }] })
  for (const way of [
    () => createPrompt({ ...prompt, blockRefs }, red),
    () => createPromptFromCode({ ...prompt, code }, red),
    () => updatePrompt(id, { blockRefs }, red),
    () => updatePromptFromCode(id, { ...prompt, code }, red),
    () => restorePromptVersion(id, version!.id, red),
    () => restoreDeletedItem('prompt', deleted),
  ]) {
    assert.throws(way, { code: 'CROSS_LIBRARY_REF' }, String(way))
  }
})

test('what is linked stays in one library', async (t) => {
  const [red] = openLibraries(t)
  const text: Omit<PromptInput, 'name'> = { ...base, saveMode: 'static' }
  const documentId = createPrompt({ ...text, name: 'Guide', format: 'markdown' }).id
  const files = [{ path: 'guide.md', documentId }]
  const skill = createPrompt({ ...text, name: 'Writing', kind: 'skill', files })
  const step = createPrompt({ ...text, name: 'Step' })
  const set = { ...text, name: 'Set', saveMode: 'dynamic', format: 'set' } as const
  const { id: setId } = createPrompt({ ...set, promptIds: [step.id] })
  for (const [id, code, message] of [
    [
      skill.id,
      'SKILL_FILE_LINK',
      '"Writing" links to a document in its library: "Guide". A Skill can only link to documents in its own library. Take the link out of the Skill first.',
    ],
    [
      documentId,
      'SKILL_FILE_LINK',
      '"Guide" is linked from a Skill: "Writing". A Skill can only link to documents in its own library. Take the link out of that Skill first.',
    ],
    [step.id, 'PROMPT_SET_LINK', /^"Step" is a step of a prompt set: "Set"\./],
    [setId, 'PROMPT_SET_LINK', /^"Set" uses a prompt in its library: "Step"\./],
  ] as const) {
    assert.throws(() => movePrompt(id, red), { code, message })
    const { refusal } = await planMove([{ entityType: 'prompt', id }], red)
    assert.ok(refusal?.match(message), 'said before the move')
    assert.match(String(refusal), /move them together\.$/)
  }
  const together = [setId, step.id].map((id) => ({ entityType: 'prompt' as const, id }))
  assert.equal((await planMove(together, red)).refusal, null)
  const plain = createPrompt({
    ...text,
    name: 'Plain',
    kind: 'skill',
    files: [{ path: 'a.md', text: '' }],
  })
  movePrompt(plain.id, red)
  assert.equal(getPromptFiles(plain.id, red)?.length, 1)
  assert.equal(
    getDb()
      .prepare("SELECT 1 FROM prompt_files WHERE path = 'a.md' AND workspace_id = 'local'")
      .get(),
    undefined,
  )
})

test('an AI app hears no name from a library that is closed to it', (t) => {
  const [red, blue] = openLibraries(t)
  const secret = newBlock('Secret', red)
  const id = newPrompt('Ask', [secret])
  updateLibrary(red, { settings: { aiAppAccess: 'off' } })
  updateLibrary(blue, { settings: { aiAppAccess: 'full' } })
  const input: PromptInput = {
    ...base,
    name: 'New',
    saveMode: 'dynamic',
    blockRefs: [refTo(secret)],
  }
  const attempts: (() => unknown)[] = [() => movePrompt(id, blue), () => createPrompt(input, blue)]
  for (const attempt of attempts) {
    assert.throws(attempt, { message: /"Secret"/ })
    assert.throws(() => runAsClient('mcp', attempt), { status: 404, message: 'Library not found' })
  }
})

/** Of those that name an item and its library, apart from the state of sync. */
function tablesWithout(itemId: string, libraryId: string): string[] {
  const tables = getDb()
    .prepare(`
      SELECT t.name, l.name AS library, i.name AS item FROM sqlite_schema AS t
      JOIN pragma_table_info(t.name) AS l JOIN pragma_table_info(t.name) AS i
      WHERE t.type = 'table' AND t.name NOT LIKE 'sync_%'
        AND l.name IN ('workspace_id', 'library_id')
        AND i.name IN ('entity_id', 'item_id', 'block_id', 'prompt_id')`)
    .all()
  const rowsOf = ({ name, library, item }: (typeof tables)[number]) =>
    getDb()
      .prepare(`SELECT 1 FROM ${name} WHERE ${library} = ? AND ${item} = ?`)
      .all(libraryId, itemId)
  return tables.filter((table) => rowsOf(table).length === 0).map(({ name }) => String(name))
}
