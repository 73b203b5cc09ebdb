// A model or AI app works on while the person does: what it writes from an old text never replaces
// a new one.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { describeChange } from '../../shared/chat/cards/describeChange.ts'
import { GivenItems } from '../../shared/chat/tools/GivenItems.ts'
import { LIBRARY_TOOLS } from '../../shared/chat/tools/table.ts'
import { chatRequest } from '../api/ownRequest.ts'
import { openTestApi } from '../api/testApi.ts'
import { createBlock, getBlock, updateBlock } from '../library/blocks/blocks.ts'
import { createFolder, updateFolder } from '../library/folders.ts'
import { createNote, updateNote } from '../library/notes.ts'
import {
  createPrompt,
  getPrompt,
  getPromptFilesWithText,
  updatePrompt,
} from '../library/prompts/prompts.ts'
import { createPromptFromCode, updatePromptFromCode } from '../library/prompts/saveFromCode.ts'
import { createVariable, updateVariable } from '../library/variables/variables.ts'
import { createLibrary, updateLibrary } from '../storage/libraries.ts'

function openTools() {
  const given = new GivenItems()
  const begin = (name: string, sent: object) => {
    const tool = LIBRARY_TOOLS.find((tool) => tool.name === name)!
    const input = tool.input.loose().parse(sent)
    return { tool, input, call: given.begin(tool, input, chatRequest) }
  }
  const use = (name: string, sent: object) => begin(name, sent).call.run()
  /** Its card, as a chat would show it. */
  const describe = async (name: string, sent: object) => {
    const { tool, input, call } = begin(name, sent)
    return describeChange(tool, input, call)
  }
  return Object.assign(use, { describe })
}

const code = (...blocks: object[]) => JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })
const written = { name: 'Trip', description: '', tags: [] as string[], saveMode: 'static' as const }
const skillMd = (text: string) => `---\nname: trip\ndescription: Plans\n---\n\n# Trip\n\n${text}`

type Case = { read: string; input: object; write: string; change: object; person: () => unknown }

function builtPrompt() {
  const own = { name: 'Own', type: 'Role', content: 'Old' }
  const built = createPromptFromCode({ ...written, saveMode: 'dynamic', code: code(own) })
  const [{ blockId }] = built.blockRefs!
  const changed = code({ id: blockId, content: 'Short, 2*3*4' })
  return {
    blockId,
    write: 'update_prompt_from_code',
    change: { ...written, id: built.id, saveMode: 'dynamic', code: changed },
    person: () => updateBlock(blockId, { content: 'By hand' }),
  }
}

const CASES: Record<string, () => Case> = {
  'the text of a block'() {
    const { id } = createBlock({ type: 'Role', name: 'A', content: 'Keep 2\\*3 and `__init__`.' })
    const person = () => updateBlock(id, { content: 'By hand' })
    return {
      read: 'get_block',
      input: { id },
      write: 'update_block',
      change: { id, content: 'Short' },
      person,
    }
  },
  'the text of a prompt'() {
    const { id } = createPrompt({ ...written, staticText: 'Old' })
    const person = () => updatePrompt(id, { staticText: 'By hand' })
    const change = { id, staticText: 'Short' }
    return { read: 'get_prompt', input: { id }, write: 'update_prompt', change, person }
  },
  'a prompt that was only filled in'() {
    const { id } = createPrompt({ ...written, staticText: 'Old' })
    const person = () => updatePrompt(id, { staticText: 'By hand' })
    const change = { id, staticText: 'Short' }
    return { read: 'resolve_prompt', input: { id }, write: 'update_prompt', change, person }
  },
  'a prompt of which the versions were read'() {
    const { id } = createPrompt({ ...written, staticText: 'Old' })
    const person = () => updatePrompt(id, { staticText: 'By hand' })
    const input = { entityType: 'prompt', entityId: id }
    const change = { id, staticText: 'Short' }
    return { read: 'list_versions', input, write: 'update_prompt', change, person }
  },
  'a SKILL.md'() {
    const skill = { kind: 'skill', description: 'Plans', skill: { name: 'trip' } } as const
    const { id } = createPrompt({ ...written, ...skill, staticText: '# Trip\n\nOld' })
    const person = () => updatePrompt(id, { staticText: '# Trip\n\nBy hand' })
    const change = { id, skillMd: skillMd('Short') }
    return { read: 'get_skill', input: { id }, write: 'update_skill', change, person }
  },
  'the words of a prompt’s own block'() {
    const { blockId, ...rest } = builtPrompt()
    return { ...rest, read: 'get_block', input: { id: blockId } }
  },
  'the words of a prompt’s own block, read in its text'() {
    const built = builtPrompt()
    return { ...built, read: 'resolve_prompt', input: { id: built.change.id } }
  },
  'a comment'() {
    const block = createBlock({ type: 'Role', name: 'A', content: '' }).id
    const { id } = createNote('block', block, { content: 'Old' })!
    const person = () => updateNote(id, { content: 'By hand' })
    const input = { entityType: 'block', entityId: block }
    return {
      read: 'list_notes',
      input,
      write: 'update_note',
      change: { id, content: 'Short' },
      person,
    }
  },
  'a variable'() {
    const { id } = createVariable({ name: 'tone', value: 'Old' })
    const person = () => updateVariable(id, { value: 'By hand' })
    return {
      read: 'list_variables',
      input: {},
      write: 'update_variable',
      change: { id, value: 'Short' },
      person,
    }
  },
  'the name of a folder'() {
    const { id } = createFolder({ name: 'Old', parentId: null })
    const person = () => updateFolder(id, { name: 'By hand' })
    return {
      read: 'list_folders',
      input: {},
      write: 'rename_folder',
      change: { id, name: 'Short' },
      person,
    }
  },
}

for (const [what, prepare] of Object.entries(CASES)) {
  test(`what a person wrote meanwhile isn’t replaced before it is read: ${what}`, async (t) => {
    await openTestApi(t)
    const use = openTools()
    const { read, input, write, change, person } = prepare()
    await use(read, input)
    person()
    await assert.rejects(use.describe(write, change), /changed this meanwhile(.|\n)*By hand/)
    for (let attempt = 0; attempt < 2; attempt += 1) {
      const { isError, text } = await use(write, change)
      assert.ok(isError, text)
      assert.match(text, /changed this meanwhile(.|\n)*By hand(.|\n)*Read it again/)
    }
    await use(read, input)
    // Its own change is known to it: the next one goes on from there.
    for (const round of [1, 2]) {
      const next = JSON.parse(JSON.stringify(change).replace('Short', `Short ${round}`))
      assert.equal((await use(write, next)).isError, undefined)
    }

    // An AI app that is started again has read nothing yet: not what another one has written since …
    const late = await openTools()(write, change)
    assert.match(late.text, /changed this meanwhile(.|\n)*Short 2/)
    // … nor what a person has, whoever has sorted it after that.
    person()
    const { id } = change as { id: string }
    const itemType = getPrompt(id) ? 'prompt' : getBlock(id) && 'block'
    if (itemType) await openTools()('add_tags', { itemType, id, tags: ['new'] })
    const again = openTools()
    const { text } = await again(write, change)
    assert.match(text, /changed this meanwhile(.|\n)*By hand(.|\n)*Read it again/)
    if (itemType === 'prompt') await again('get_prompt', { id })
    await again(read, input)
    assert.equal((await again(write, change)).isError, undefined)
  })
}

test('an AI app that starts anew for each call says what it has read by its updatedAt', async (t) => {
  await openTestApi(t)
  const { id } = createBlock({ type: 'Role', name: 'A', content: 'By hand' })
  const { updatedAt } = JSON.parse((await openTools()('get_block', { id })).text)
  const write = (fields: object) => openTools()('update_block', { id, content: 'Short', ...fields })
  assert.match((await write({})).text, /By hand(.|\n)*with its updatedAt/)
  assert.ok((await write({ updatedAt: '2020-01-01T00:00:00.000Z' })).isError)
  assert.equal((await write({ updatedAt })).isError, undefined)
  const folder = createFolder({ name: 'By hand', parentId: null })
  const rename = { id: folder.id, name: 'Short' }
  assert.match((await openTools()('rename_folder', rename)).text, /By hand/)
  const read = { ...rename, updatedAt: folder.updatedAt }
  assert.equal((await openTools()('rename_folder', read)).isError, undefined)

  // That says nothing of a Skill's files, nor of the words in a prompt's own blocks.
  const skill = { kind: 'skill', skill: { name: 'trip' }, staticText: 'Old' } as const
  const trip = createPrompt({ ...written, ...skill, files: [{ path: 'mine.md', text: 'By hand' }] })
  const files = [{ path: 'a.md', text: 'Short' }]
  await openTools()('update_prompt', { id: trip.id, files, updatedAt: trip.updatedAt })
  assert.equal(getPromptFilesWithText(trip.id)?.length, 2)
  const own = code({ name: 'Own', type: 'Role', content: 'By hand' })
  const built = createPromptFromCode({ ...written, saveMode: 'dynamic', code: own })
  const changed = code({ id: built.blockRefs![0].blockId, content: 'Short' })
  const change = { ...written, id: built.id, code: changed, updatedAt: built.updatedAt }
  assert.ok((await openTools()('update_prompt_from_code', change)).isError)
})

test('an AI app that is started again may fill what is empty, and replaces no text by code and no list', async (t) => {
  await openTestApi(t)
  const { id } = createPrompt({ ...written, staticText: '' })
  assert.equal((await openTools()('update_prompt', { id, staticText: 'Old' })).isError, undefined)
  updatePrompt(id, { staticText: 'By hand' })
  const change = { ...written, id, code: code({ name: 'A', type: 'Role', content: 'Short' }) }
  const { text } = await openTools()('update_prompt_from_code', change)
  assert.match(text, /changed this meanwhile(.|\n)*By hand/)

  const list = { runtime: true, hasChoices: true, choices: ['S', 'By hand'] }
  const { id: size } = createVariable({ name: 'size', value: '', ...list })
  const changeSize = (patch: object) => openTools()('update_variable', { id: size, ...patch })
  assert.match((await changeSize({ choices: ['S', 'L'] })).text, /meanwhile(.|\n)*By hand/)
  assert.equal((await changeSize({ value: 'S', hasDefault: true })).isError, undefined)
  const { id: other } = createPrompt({ ...written, staticText: 'Short' })
  const { id: set } = createPrompt({
    ...written,
    saveMode: 'dynamic',
    format: 'set',
    promptIds: [id],
  })
  for (const others of [{ promptIds: [other] }, { steps: [{ promptId: other }] }]) {
    const late = await openTools()('update_prompt_set', { id: set, ...others })
    assert.match(late.text, /changed this meanwhile/)
  }

  // Of tags and files, it takes none away that it hasn't heard of.
  const skill = { kind: 'skill', skill: { name: 'trip' }, staticText: 'Old' } as const
  const mine = { path: 'mine.md', text: 'By hand' }
  const { id: trip } = createPrompt({ ...written, ...skill, tags: ['mine'], files: [mine] })
  const files = [{ path: 'a.md', text: 'Short' }]
  await openTools()('update_prompt', { id: trip, tags: ['theirs'], files })
  assert.deepEqual(getPrompt(trip)?.tags, ['mine', 'theirs'])
  const texts = getPromptFilesWithText(trip)?.map(({ text }) => text)
  assert.deepEqual(texts, ['Short', 'By hand'])
  // To empty something is to take it away, too.
  for (const none of [{ tags: [] }, { files: [] }, { staticText: '' }]) {
    assert.match((await openTools()('update_prompt', { id: trip, ...none })).text, /Read it again/)
  }
})

test('a tag that a person has added since is removed for them', async (t) => {
  await openTestApi(t)
  const use = openTools()
  const { id } = createBlock({ type: 'Role', name: 'A', content: '', tags: ['a'] })
  await use('get_block', { id })
  updateBlock(id, { tags: ['a', 'mine'] })
  await use('remove_tags', { itemType: 'block', id, tags: ['mine'] })
  assert.deepEqual(getBlock(id)?.tags, ['a'])
})

test('a prompt that has only asked for its values isn’t read yet', async (t) => {
  await openTestApi(t)
  const use = openTools()
  createVariable({ name: 'who', value: '', runtime: true })
  const { id } = createPrompt({ ...written, staticText: 'By hand, for {{who}}' })
  assert.match((await use('resolve_prompt', { id })).text, /needsInput/)
  assert.match((await use('update_prompt', { id, staticText: 'Short' })).text, /Read it again/)
})

test('an AI app’s own saves of a Skill don’t stop its next ones, in whichever form', async (t) => {
  await openTestApi(t)
  // Stands in a Skill without its backslash.
  createBlock({ type: 'Role', name: 'A', content: 'Read src/\\*.ts' })
  const use = openTools()
  const files = (text: string) => [{ path: 'a.md', text }]
  const made = await use('save_skill', { skillMd: skillMd('Read src/\\*.ts'), files: files('1') })
  const { id } = JSON.parse(made.text)
  const saves: [string, object][] = [
    ['update_skill', { skillMd: skillMd('Read src/\\*.ts twice'), files: files('2') }],
    ['update_skill', { skillMd: skillMd('Short'), files: files('3') }],
    ['update_prompt', { name: 'My trip', description: 'Plans trips', staticText: 'One\r\nTwo' }],
    ['update_skill', { skillMd: skillMd('Short'), files: files('4') }],
  ]
  for (const [index, [name, change]] of saves.entries()) {
    // Whoever sorts it meanwhile has left its words alone.
    updatePrompt(id, { tags: [`${index}`] })
    const { isError, text } = await use(name, { id, ...change })
    assert.equal(isError, undefined, text)
  }

  // What the person adds stays beside it, however often it saves.
  updatePrompt(id, { files: [...files('4'), { path: 'mine.md', text: 'By hand' }] })
  for (const text of ['5', '6']) {
    await use('update_skill', { id, skillMd: skillMd(text), files: files(text) })
  }
  const texts = getPromptFilesWithText(id)?.map(({ text }) => text)
  assert.deepEqual(texts, ['6', 'By hand'])
  updatePrompt(id, { staticText: 'By hand' })
  const late = await use('update_skill', { id, skillMd: skillMd('7') })
  assert.match(late.text, /changed this meanwhile(.|\n)*By hand/)
})

test('what a person wrote in a new Skill, or a block that came in code, isn’t replaced by who made it', async (t) => {
  await openTestApi(t)
  const use = openTools()
  const skill = JSON.parse((await use('save_skill', { skillMd: skillMd('Old') })).text)
  const built = { ...written, saveMode: 'dynamic' }
  const own = code({ name: 'Own', type: 'Role', content: 'Old' })
  const prompt = JSON.parse((await use('create_prompt_from_code', { ...built, code: own })).text)
  const [{ blockId }] = prompt.blockRefs
  updatePrompt(skill.id, { staticText: 'By hand' })
  updateBlock(blockId, { content: 'By hand' })
  // To name it says nothing of its words, nor does it to send them as they were.
  for (const words of [{}, { content: 'Old' }]) {
    const same = code({ id: blockId, ...words })
    await use('update_prompt_from_code', { ...built, id: prompt.id, code: same })
  }
  const changed = code({ id: blockId, content: 'Short' })
  const late = await use('update_skill', { id: skill.id, skillMd: skillMd('Short') })
  assert.match(late.text, /changed this meanwhile(.|\n)*By hand/)
  // The prompt itself doesn't tell the words of its blocks.
  await use('get_prompt', { id: prompt.id })
  const { text } = await use('update_prompt_from_code', { ...built, id: prompt.id, code: changed })
  assert.match(
    text,
    /changed this meanwhile(.|\n)*By hand(.|\n)*Read it again, and its blocks with get_block/,
  )
})

test('a prompt that was made a text of its blocks, or blocks of its text, can be changed once it is read', async (t) => {
  await openTestApi(t)
  const use = openTools()
  const { id: blockId } = createBlock({ type: 'Role', name: 'A', content: 'Old' })
  const blockRefs = [{ blockId, includeName: false, includeType: false }]
  const changed = { static: { staticText: 'Short' }, dynamic: { blockRefs: [] } }
  for (const [from, to] of [
    ['dynamic', 'static'],
    ['static', 'dynamic'],
  ] as const) {
    const { id } = createPrompt({
      ...{ ...written, saveMode: from },
      ...(from === 'static' ? { staticText: 'Old' } : { blockRefs }),
    })
    await use('get_prompt', { id })
    updatePromptFromCode(id, { ...written, saveMode: to, code: code({ id: blockId }) }, 'local')
    const change = { id, ...changed[to] }
    assert.match((await use('update_prompt', change)).text, /changed this meanwhile/)
    await use('get_prompt', { id })
    const { isError, text } = await use('update_prompt', change)
    assert.equal(isError, undefined, text)
  }
})

test('a comment or variable that a person has changed since isn’t deleted before it is read', async (t) => {
  await openTestApi(t)
  const use = openTools()
  for (const [prepare, write] of [
    [CASES['a comment'], 'delete_note'],
    [CASES['a variable'], 'delete_variable'],
  ] as const) {
    const { read, input, change, person } = prepare!()
    const { id } = change as { id: string }
    await use(read, input)
    person()
    for (const reader of [use, openTools()]) {
      assert.match((await reader(write, { id })).text, /changed this meanwhile(.|\n)*By hand/)
    }
    await use(read, input)
    assert.equal((await use(write, { id })).isError, undefined)
  }
})

test('changes of other things go in beside the person’s, also of many at once', async (t) => {
  await openTestApi(t)
  const use = openTools()
  const [one, two] = ['One', 'Two'].map(
    (name) => createBlock({ type: 'Role', name, content: 'Old', tags: ['a'] }).id,
  )
  const folder = createFolder({ name: 'Drafts', parentId: null }).id
  await use('list_blocks', {})
  await use('get_block', { id: one })
  updateBlock(one!, { content: 'By hand', tags: ['a', 'mine'] })
  await use('update_block', { id: one, name: 'Uno', tags: ['a', 'theirs'] })
  const move = (folderId: string | null) =>
    use('move_items_to_folder', { itemType: 'block', ids: [one, two], folderId })
  await move(folder)
  assert.partialDeepStrictEqual(getBlock(one!), {
    ...{ name: 'Uno', content: 'By hand', folderId: folder },
    tags: ['a', 'theirs', 'mine'].sort(),
  })
  assert.equal(JSON.parse((await move(null)).text).moved, 2)
  assert.equal(getBlock(two!)?.folderId, null)
})

test('who has moved items to another library goes on with them, and with what went along', async (t) => {
  await openTestApi(t)
  const use = openTools()
  const team = createLibrary({ name: 'Sales' }).id
  updateLibrary(team, { settings: { aiAppAccess: 'full' } })
  const block = createBlock({ type: 'Role', name: 'A', content: 'For {{team}}' }).id
  const blockRefs = [{ blockId: block, includeName: false, includeType: false }]
  createVariable({ name: 'team', value: 'Sales' })
  const prompt = createPrompt({ ...written, saveMode: 'dynamic', blockRefs }).id
  const note = createNote('prompt', prompt, { content: 'Old' })!.id
  const content = 'New'
  await use('get_prompt', { id: prompt })
  await use('get_block', { id: block })
  await use('list_notes', { entityType: 'prompt', entityId: prompt })
  for (const libraryId of [team, 'local']) {
    const target = { libraryId, includeBlocks: true }
    for (const [name, input] of [
      ['move_to_library', { entityType: 'prompt', id: prompt, ...target }],
      ['add_tags', { itemType: 'prompt', id: prompt, tags: [libraryId] }],
      ['update_prompt', { id: prompt, name: `In ${libraryId}` }],
      ['update_block', { id: block, content }],
      ['update_note', { id: note, content }],
    ] as const) {
      const { text, isError, note = '' } = await use(name, input)
      assert.equal(isError, undefined, `${name}: ${text}`)
      // The person's own variables stay behind.
      if (name === 'move_to_library') assert.equal(note.includes('{{team}}'), libraryId === team)
    }
  }
  assert.deepEqual(getPrompt(prompt)?.tags, [team, 'local'])
})

test('what an answer brings later isn’t what a call began from', async (t) => {
  await openTestApi(t)
  const { id } = createPrompt({ ...written, staticText: 'Old' })
  const given = new GivenItems()
  const begin = (name: string, input: object) => {
    const tool = LIBRARY_TOOLS.find((tool) => tool.name === name)!
    return given.begin(tool, input, chatRequest)
  }
  await begin('get_prompt', { id }).run()
  const waiting = begin('update_prompt', { id, staticText: 'Short' })
  updatePrompt(id, { staticText: 'By hand' })
  await begin('get_prompt', { id }).run()
  assert.equal((await waiting.run()).isError, true)
  assert.equal(getPrompt(id)?.staticText, 'By hand')
})

test('a yes deletes what the card named, and nothing that came after it', async (t) => {
  await openTestApi(t)
  const folderId = createFolder({ name: 'Drafts', parentId: null }).id
  const block = (name: string) => createBlock({ type: 'Role', name, content: '', folderId }).id
  const named = block('Named')
  const tool = LIBRARY_TOOLS.find(({ name }) => name === 'delete_folder')!
  const call = new GivenItems().begin(tool, { id: folderId, recursive: true }, chatRequest)
  const { changes } = await describeChange(tool, { id: folderId, recursive: true }, call)
  assert.equal(changes[0]?.before, 'Named')
  const later = block('Later')
  assert.match((await call.run()).text, /“Drafts” stays, with what has come into it meanwhile/)
  assert.deepEqual([getBlock(named), getBlock(later)?.folderId], [null, folderId])
})

test('a card shows a comment as it is now, and none is asked about with an old text', async (t) => {
  await openTestApi(t)
  const block = createBlock({ type: 'Role', name: 'A', content: '' }).id
  const { id } = createNote('block', block, { content: 'Old' })!
  const given = new GivenItems()
  const begin = (name: string, input: object) => {
    const tool = LIBRARY_TOOLS.find((tool) => tool.name === name)!
    const call = given.begin(tool, input, chatRequest)
    return { run: () => call.run(), describe: () => describeChange(tool, input, call) }
  }
  await begin('list_notes', { entityType: 'block', entityId: block }).run()
  updateNote(id, { content: 'By hand' })
  const { changes } = await begin('delete_note', { id }).describe()
  assert.deepEqual(changes, [{ label: 'Text', before: 'By hand', after: null }])
  const change = begin('update_note', { id, content: 'Short' })
  await assert.rejects(change.describe(), /changed this meanwhile(.|\n)*By hand/)
})
