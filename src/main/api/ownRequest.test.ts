import assert from 'node:assert/strict'
import { test } from 'node:test'
import { LIBRARY_TOOLS } from '../../shared/chat/tools/table.ts'
import { runLibraryTool } from '../../shared/chat/tools/tool.ts'
import { createLibrary, updateLibrary } from '../storage/libraries.ts'
import { chatRequest } from './ownRequest.ts'
import { openTestApi } from './testApi.ts'

test('each tool of the library works over the API', async (t) => {
  await openTestApi(t)
  const team = createLibrary({ name: 'Team' })
  updateLibrary(team.id, { settings: { aiAppAccess: 'full' } })
  const used = new Set<string>()

  // biome-ignore lint/suspicious/noExplicitAny: each tool answers something else
  async function use(name: string, given: object = {}): Promise<any> {
    const tool = LIBRARY_TOOLS.find((tool) => tool.name === name)
    assert.ok(tool, name)
    const { text, isError } = await runLibraryTool(tool, tool.input.parse(given), chatRequest)
    assert.equal(isError, undefined, `${name}: ${text}`)
    used.add(name)
    return /^[[{]/.test(text) ? JSON.parse(text) : text
  }

  const folder = await use('create_folder', { name: 'Drafts', parentId: null })
  await use('rename_folder', { id: folder.id, name: 'Ideas' })
  const block = await use('create_block', { type: 'Role', name: 'Editor', content: 'Edit {{x}}.' })
  await use('update_block', { id: block.id, content: 'You edit {{topic}}.' })
  const copy = await use('copy_block', { id: block.id, folderId: null })
  await use('create_variable', { name: 'topic', value: 'news' })
  const [variable] = await use('list_variables')
  await use('update_variable', { id: variable.id, value: 'sport' })

  const prompt = await use('create_prompt', {
    name: 'Article',
    description: '',
    tags: [],
    saveMode: 'dynamic',
    blockRefs: [{ blockId: block.id, includeName: false, includeType: false }],
  })
  assert.match((await use('resolve_prompt', { id: prompt.id })).text, /You edit sport\./)
  await use('update_prompt', { id: prompt.id, description: 'About anything' })
  const composition = { brindlewickFormat: 'blocks/v1', blocks: [{ id: block.id }] }
  const code = JSON.stringify(composition)
  const fromCode = { description: '', tags: [], saveMode: 'dynamic', code }
  const built = await use('create_prompt_from_code', { ...fromCode, name: 'Built' })
  await use('update_prompt_from_code', { ...fromCode, id: built.id, name: 'Rebuilt' })
  const second = await use('copy_prompt', { id: prompt.id, folderId: null })
  const set = await use('create_prompt_set', { name: 'Set', promptIds: [prompt.id] })
  await use('update_prompt_set', { id: set.id, promptIds: [prompt.id, second.id] })
  assert.equal((await use('get_prompt_set', { id: set.id })).steps.length, 2)

  const skillMd = '---\nname: pdf\ndescription: Reads PDFs\n---\nRead them.'
  const skill = await use('save_skill', { skillMd })
  await use('update_skill', { id: skill.id, skillMd: `${skillMd} Twice.` })
  assert.match((await use('get_skill', { id: skill.id })).skillMd, /Twice/)
  const document = await use('create_prompt', {
    name: 'Notes',
    description: '',
    tags: [],
    saveMode: 'static',
    format: 'markdown',
    staticText: '# {{x}}',
  })
  assert.equal(await use('get_markdown', { id: document.id }), '# {{x}}')

  const onBlock = { entityType: 'block', entityId: block.id }
  const note = await use('create_note', { ...onBlock, content: 'Works' })
  await use('update_note', { id: note.id, content: 'Works well' })
  assert.equal((await use('list_notes', onBlock)).length, 1)
  const output = await use('create_expected_output', {
    ...onBlock,
    content: 'An article',
    aiTool: 'Chat',
    aiModel: 'm',
  })
  assert.equal((await use('list_expected_outputs', onBlock)).length, 1)
  assert.ok((await use('list_versions', onBlock)).length >= 2)

  await use('add_tags', { itemType: 'block', id: block.id, tags: ['press'] })
  assert.deepEqual((await use('get_block', { id: block.id })).tags, ['press'])
  await use('remove_tags', { itemType: 'block', id: block.id, tags: ['PRESS'] })
  const into = { folderId: folder.id }
  await use('move_block_to_folder', { id: block.id, ...into })
  await use('move_prompt_to_folder', { id: prompt.id, ...into })
  const moved = await use('move_items_to_folder', { itemType: 'block', ids: [copy.id], ...into })
  assert.equal(moved.moved, 1)
  await use('move_to_library', { entityType: 'block', id: copy.id, libraryId: team.id })
  assert.equal((await use('get_block', { id: copy.id })).libraryId, team.id)

  await use('archive_block', { id: copy.id })
  await use('restore_block', { id: copy.id })
  await use('archive_prompt', { id: built.id })
  await use('restore_prompt', { id: built.id })
  assert.ok((await use('search', { query: 'editor' })).total > 0)
  assert.equal((await use('get_prompt', { id: prompt.id })).name, 'Article')
  for (const list of ['list_folders', 'list_libraries', 'list_blocks', 'list_prompts']) {
    assert.ok((await use(list)).length > 0, list)
  }
  assert.ok((await use('list_blocks')).every((block: object) => !('content' in block)))
  assert.equal('aiInstructions' in (await use('get_settings')), false)
  await use('get_config')

  await use('delete_note', { id: note.id })
  await use('delete_expected_output', { id: output.id })
  await use('delete_variable', { id: variable.id })
  await use('delete_prompt', { id: built.id })
  await use('delete_block', { id: copy.id })
  await use('delete_folder', { id: folder.id, recursive: true })
  assert.equal((await use('list_folders')).length, 0)
  assert.deepEqual(
    LIBRARY_TOOLS.map(({ name }) => name).filter((name) => !used.has(name)),
    [],
  )
})
