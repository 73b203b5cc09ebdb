import assert from 'node:assert/strict'
import { test } from 'node:test'
import { buildInterface } from '../../../scripts/build.js'
import { GivenItems } from '../../shared/chat/tools/GivenItems.ts'
import { CHANGED_SINCE_ASKED, READ_IN_PART } from '../../shared/chat/tools/results.ts'
import { LIBRARY_TOOLS } from '../../shared/chat/tools/table.ts'
import type { ApiRequest } from '../../shared/chat/tools/tool.ts'
import { chatRequest } from '../api/ownRequest.ts'
import { openTestApi } from '../api/testApi.ts'
import { createBlock, updateBlock } from '../library/blocks/blocks.ts'
import { createFolder } from '../library/folders.ts'
import { moveBlock } from '../library/moves.ts'
import { createNote, updateNote } from '../library/notes.ts'
import { createPrompt } from '../library/prompts/prompts.ts'
import { createVariable, updateVariable } from '../library/variables/variables.ts'
import { createLibrary, updateLibrary } from '../storage/libraries.ts'
import { type ChatToolHooks, planChatTools } from './tools.ts'

/** Every tool finds in it what it needs for a request. */
const INPUT = {
  ...{ id: 'x', ids: ['x'], entityId: 'x', folderId: 'x', libraryId: 'x', promptIds: ['x'] },
  ...{
    entityType: 'prompt',
    itemType: 'block',
    name: 'x',
    tags: ['x'],
    skillMd: 'x',
    recursive: true,
  },
}

function buildTools(
  request: ApiRequest,
  approve: ChatToolHooks['approve'],
  onDone: ChatToolHooks['onDone'] = () => {},
) {
  const plan = planChatTools({
    ...{ provider: 'anthropic', model: 'claude-opus-5', mode: 'full', loaded: [] },
    ...{ localOn: new Set(), routingTexts: [] },
  })
  const hooks = { approve, onStart() {}, onDone, onLoad() {} }
  return plan!.build(request, new GivenItems(), hooks)
}

test('no tool changes the library without the person’s yes, and each does with it', async () => {
  for (const isAllowed of [false, true]) {
    const changed = new Set<string>()
    let running = ''
    const request: ApiRequest = async (path, init) => {
      // A prompt is resolved with the answers that are sent, and stays as it is.
      if (init && !path.endsWith('/resolve')) changed.add(running)
      return { format: 'set', runtime: [], missing: [] }
    }
    const tools = buildTools(request, async () => isAllowed)
    for (const { name, input } of LIBRARY_TOOLS) {
      running = name
      const known = Object.entries(INPUT).filter(([field]) => field in input.shape)
      await tools.find((tool) => tool.name === name)?.run(Object.fromEntries(known), 'call')
    }
    const writing = LIBRARY_TOOLS.filter(({ access }) => access === 'write')
    assert.deepEqual([...changed], isAllowed ? writing.map(({ name }) => name) : [])
  }
})

for (const [what, prepare] of Object.entries({
  'the text of a comment'(block: string) {
    const { id } = createNote('block', block, { content: 'Old' })!
    const change = () => updateNote(id, { content: 'New' })
    return { name: 'delete_note', input: { id }, change, shown: ['Old', 'New'] }
  },
  'what goes along'(id: string) {
    const { id: libraryId } = createLibrary({ name: 'Team' })
    updateLibrary(libraryId, { settings: { aiAppAccess: 'full' } })
    createNote('block', id, { content: 'Harmless' })
    const change = () => createNote('block', id, { content: 'For me alone' })
    const input = { entityType: 'block', id, libraryId }
    return { name: 'move_to_library', input, change, shown: ['1 comment', '2 comments'] }
  },
  'a name'(id: string) {
    const change = () => updateBlock(id, { name: 'Salaries' })
    return { name: 'delete_block', input: { id }, change, shown: ['Draft', 'Salaries'] }
  },
})) {
  test(`a yes is for what its card said, and nothing is done where that has changed: ${what}`, async (t) => {
    await openTestApi(t)
    const block = createBlock({ type: 'Role', name: 'Draft', content: '' }).id
    const { name, input, change, shown } = prepare(block)
    const cards: string[] = []
    const tools = buildTools(chatRequest, async ({ describe }) => {
      cards.push(JSON.stringify(await describe()))
      if (cards.length === 1) change()
      return true
    })
    const use = (name: string, input: object) =>
      tools.find((tool) => tool.name === name)!.run(input, 'call')
    await use('list_notes', { entityType: 'block', entityId: block })
    assert.equal((await use(name, input)).text, CHANGED_SINCE_ASKED)
    assert.equal((await use(name, input)).isError, undefined)
    for (const [index, word] of shown.entries()) assert.ok(cards[index]!.includes(word), word)
  })
}

test('the line of a deleted variable has the value that has gone, not the one that the chat had read', async (t) => {
  await openTestApi(t)
  const { id } = createVariable({ name: 'address', value: 'Old Street' })
  const lines: string[] = []
  const approve: ChatToolHooks['approve'] = async ({ describe }) => Boolean(await describe())
  const tools = buildTools(chatRequest, approve, (_id, { label }) => lines.push(label))
  const use = (name: string) => tools.find((tool) => tool.name === name)!.run({ id }, 'call')
  await use('list_variables')
  updateVariable(id, { value: 'New Street' })
  await use('delete_variable')
  assert.equal(lines[1], 'Deleted a variable "address". It was: New Street')
})

test('a variable isn’t deleted with a yes for the value that it had before', async (t) => {
  await openTestApi(t)
  const { id } = createVariable({ name: 'address', value: 'Old Street' })
  const tools = buildTools(chatRequest, async ({ describe }) => {
    await describe()
    updateVariable(id, { value: 'New Street' })
    return true
  })
  const remove = () => tools.find(({ name }) => name === 'delete_variable')!.run({ id }, 'call')
  assert.match((await remove()).text, /changed this meanwhile(.|\n)*New Street/)
  assert.equal((await remove()).isError, undefined)
})

test('a small model doesn’t replace a text that it has read only in part', async (t) => {
  await openTestApi(t)
  const plan = planChatTools({
    ...{ provider: 'local', model: '', mode: 'full', loaded: [] },
    ...{ localOn: new Set(['blocks', 'find']), routingTexts: ['Find my block and change it'] },
  })
  const hooks = { approve: async () => true, onStart() {}, onDone() {}, onLoad() {} }
  const tools = plan!.build(chatRequest, new GivenItems(), hooks)
  const use = (name: string, input: object) =>
    tools.find((tool) => tool.name === name)!.run(input, 'call')
  const [short, long] = ['Old. ', 'Old. '.repeat(2000)].map(
    (content) => createBlock({ type: 'Role', name: 'A', content }).id,
  )
  for (const [id, isLost] of [
    [short, false],
    [long, true],
  ] as const) {
    await use('get_block', { id })
    await use('search', {})
    assert.equal((await use('update_block', { id, name: 'B' })).isError, undefined)
    const { text } = await use('update_block', { id, content: 'New. ' })
    assert.equal(text === READ_IN_PART, isLost, text)
  }
})

for (const [what, first, second] of [
  [
    'an item',
    (id) => ['update_block', { id, name: 'Letter' }],
    (id) => ['add_tags', { itemType: 'block', id, tags: ['a'] }],
  ],
  [
    'what is in a folder',
    (id) => ['delete_block', { id }],
    (_id, folderId) => ['delete_folder', { id: folderId, recursive: true }],
  ],
  [
    'what goes along',
    (id) => ['create_note', { entityType: 'block', entityId: id, content: 'Works' }],
    (id, _folderId, libraryId) => ['move_to_library', { entityType: 'block', id, libraryId }],
  ],
  [
    'an item that goes to another library',
    (id, _folderId, libraryId) => ['move_to_library', { entityType: 'block', id, libraryId }],
    (id) => ['update_block', { id, content: 'Works' }],
  ],
  [
    'who uses it',
    (id) => [
      'create_prompt',
      {
        ...{ name: 'New', description: '', tags: [], saveMode: 'dynamic' },
        blockRefs: [{ blockId: id, includeName: false, includeType: false }],
      },
    ],
    (id) => ['update_block', { id, content: 'Works' }],
  ],
  [
    'a comment that goes along',
    (id, _folderId, libraryId) => ['move_to_library', { entityType: 'block', id, libraryId }],
    (_id, _folderId, _libraryId, noteId) => ['update_note', { id: noteId, content: 'Works' }],
  ],
] as [string, ...((...ids: string[]) => [name: string, input: object])[]][]) {
  test(`what a chat has changed itself, with a yes, stops none of its other cards: ${what}`, async (t) => {
    await openTestApi(t)
    const { id: libraryId } = createLibrary({ name: 'Team' })
    updateLibrary(libraryId, { settings: { aiAppAccess: 'full' } })
    const { id: folderId } = createFolder({ name: 'Old', parentId: null })
    const { id } = createBlock({ type: 'Role', name: 'Draft', content: '', folderId })
    // Its card tells the two apart, by what the first call may change.
    createBlock({ type: 'Role', name: 'Draft', content: 'Another' })
    const noteId = createNote('block', id, { content: 'Hm' })!.id
    const calls = [first!, second!].map((call) => call(id, folderId, libraryId, noteId))
    const isAsked = Promise.withResolvers<void>()
    const isDone = Promise.withResolvers<void>()
    const tools = buildTools(chatRequest, async ({ name, describe }) => {
      await describe()
      const isSecond = name === calls[1]![0]
      if (isSecond) isAsked.resolve()
      await (isSecond ? isDone : isAsked).promise
      return true
    })
    const [one, other] = calls.map(([name, input]) =>
      tools.find((tool) => tool.name === name)!.run(input, name),
    )
    assert.equal((await one!).isError, undefined)
    isDone.resolve()
    const { isError, text } = await other!
    assert.equal(isError, undefined, text)
  })
}

test('a chat that has moved an item goes on from where others have put it since, once it has read that', async (t) => {
  await openTestApi(t)
  const { id: libraryId } = createLibrary({ name: 'Team' })
  updateLibrary(libraryId, { settings: { aiAppAccess: 'full' } })
  const { id } = createBlock({ type: 'Role', name: 'Draft', content: '' })
  const tools = buildTools(chatRequest, async () => true)
  const use = async (name: string, input: object) => {
    const { isError, text } = await tools.find((tool) => tool.name === name)!.run(input, 'call')
    return isError ? text : 'done'
  }
  const update = () => use('update_block', { id, content: 'Works' })
  assert.equal(await use('move_to_library', { entityType: 'block', id, libraryId }), 'done')
  moveBlock(id, 'local')
  assert.match(await update(), /moved to another library/)
  assert.equal(await use('get_block', { id }), 'done')
  assert.equal(await update(), 'done')
})

test('nobody is asked about a change that its tool refuses', async (t) => {
  await openTestApi(t)
  const text = { saveMode: 'static', staticText: 'Old' } as const
  const { id } = createPrompt({ name: 'Trip', description: '', tags: [], ...text })
  const folderId = createFolder({ name: 'Old', parentId: null }).id
  const { id: blockId } = createBlock({ type: 'Role', name: 'A', content: '', folderId })
  const tools = buildTools(chatRequest, async ({ describe }) => {
    await describe()
    assert.fail('a card was shown')
  })
  const blockRefs = [{ blockId, includeName: true, includeType: true }]
  for (const [name, input, refusal] of [
    ['update_prompt', { id, blockRefs }, /^This prompt is a text\./],
    ['delete_folder', { id: folderId, recursive: false }, /^Folder is not empty/],
  ] as const) {
    const { text: answer } = await tools.find((tool) => tool.name === name)!.run(input, 'call')
    assert.match(answer, refusal)
  }
})

test('a question about the application is answered from its guides', async () => {
  // What the guides are searched by is built with it.
  await buildInterface()
  const plan = planChatTools({
    ...{ provider: 'local', model: 'small', mode: 'off', loaded: [] },
    ...{ localOn: new Set(['guides']), routingTexts: ['How do I restore a backup?'] },
  })
  const calls: string[] = []
  const [tool] = plan!.build(async () => null, new GivenItems(), {
    approve: async () => false,
    onStart() {},
    onDone: (_id, { label }) => calls.push(label),
    onLoad() {},
  })
  const { text } = await tool!.run({ question: 'How do I restore a backup?' }, 'call')
  assert.match(text, /^Guide sections for "How do I restore a backup\?":\n\n## \S/)
  assert.deepEqual(calls, ['Searched the guides for "How do I restore a backup?"'])
})
