import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { createLibrary, listLibraries, updateLibrary } from '../../storage/libraries.ts'
import { runAsClient } from '../../storage/requestContext.ts'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import { createBlock, deleteBlock, setBlockArchived, updateBlock } from '../blocks/blocks.ts'
import { createExpectedOutput } from '../expectedOutputs.ts'
import { createFolder } from '../folders.ts'
import { moveBlock } from '../moves.ts'
import { createNote } from '../notes.ts'
import { createPrompt, setPromptArchived, updatePrompt } from '../prompts/prompts.ts'
import { createPromptFromCode } from '../prompts/saveFromCode.ts'
import { getVariablesWithUsedBy } from '../variables/variableReports.ts'
import { createVariable } from '../variables/variables.ts'
import { type LibrarySearch, searchLibrary } from './search.ts'

const base = { description: '', tags: [], saveMode: 'static' as const }

/** Items whose names tell what they are. */
function fillLibrary(t: TestContext) {
  openTestLibrary(t)
  t.mock.timers.enable({ apis: ['Date'], now: Date.parse('2026-03-01') })
  const folderId = createFolder({ name: 'Work', parentId: null }).id
  const block = (name: string, content = '', more = {}, libraryId = 'local') =>
    createBlock({ type: 'Role', name, content, ...more }, libraryId).id
  const team = createLibrary({ name: 'Team' }).id
  const shared = block('shared', 'Zebra', {}, team)
  const red = block('red', 'A {{unknown}} cat', { tags: ['big', 'cat'], folderId, favorite: true })
  block('green', '', { type: 'Task' })
  for (const name of ['older', 'old']) {
    t.mock.timers.tick(1000)
    setBlockArchived(block(name, 'archived cat'), true)
  }
  deleteBlock(block('deleted', 'cat'))

  const refs = [shared, red].map((blockId) => ({ blockId, includeName: false, includeType: false }))
  createPrompt({ ...base, name: 'dynamic', saveMode: 'dynamic', blockRefs: refs })
  const fixed = createPrompt({ ...base, name: 'static', staticText: 'Dog', category: 'Mine' })
  createPrompt({ ...base, name: 'document', staticText: 'Cats', format: 'markdown', folderId })
  const files = [{ path: 'refs/Dogs.md', text: '' }]
  const skill = { name: 'mail-helper' }
  createPrompt({ ...base, name: 'skill', kind: 'skill', skill, files })
  setPromptArchived(createPrompt({ ...base, name: 'old prompt' }).id, true)
  createPrompt({ ...base, name: 'set', saveMode: 'dynamic', format: 'set', promptIds: [fixed.id] })
  const entry = { type: 'Task', name: 'embedded', content: 'Giraffe' }
  createPromptFromCode({
    ...base,
    name: 'own block',
    saveMode: 'dynamic',
    code: JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks: [entry] }),
  })

  createVariable({ name: 'animal', value: 'CAT' })
  createNote('prompt', fixed.id, { content: 'About whales' })
  createExpectedOutput('block', red, { content: 'Whale', aiTool: 'chat', aiModel: 'm' })
  return folderId
}

const found = (search: LibrarySearch) => searchLibrary(search).results.map((item) => item.name)

test('where the words are found', (t) => {
  fillLibrary(t)
  for (const [query, expected] of [
    ['RED', { red: ['name'] }],
    [
      ' cat ',
      { red: ['content', 'tags'], dynamic: ['content'], document: ['content'], animal: ['value'] },
    ],
    ['big cat', { red: ['tags'] }],
    ['zebra a {{', { dynamic: ['content'] }],
    ['whale', { red: ['expected_output'], static: ['note'] }],
    ['dog', { static: ['content'], skill: ['file'] }],
    ['giraffe', { 'own block': ['content'] }],
    ['mail-help', { skill: ['name'] }],
  ] as const) {
    const { results } = searchLibrary({ query })
    const places = Object.fromEntries(results.map((item) => [item.name, item.matchedIn]))
    assert.deepEqual(places, expected, query)
  }
})

test('nothing is found by a comment or result that stayed behind when it was moved', (t) => {
  openTestLibrary(t)
  const team = createLibrary({ name: 'Team' }).id
  const { id } = createBlock({ type: 'Role', name: 'block', content: '' })
  createNote('block', id, { content: 'Whale' })
  createExpectedOutput('block', id, { content: 'Whale', aiTool: 'chat', aiModel: 'm' })
  const total = () => searchLibrary({ query: 'whale' }, ['local', team]).total
  assert.equal(total(), 1)
  moveBlock(id, team, null, { withoutRemarks: true })
  assert.equal(total(), 0)
})

test('an AI app finds nothing by the words of a library that is closed to it', (t) => {
  fillLibrary(t)
  const zebra = () => runAsClient('mcp', () => found({ query: 'zebra' }))
  assert.deepEqual(zebra(), ['dynamic'])
  updateLibrary(listLibraries()[1]!.id, { settings: { aiAppAccess: 'off' } })
  assert.deepEqual(zebra(), [])
  assert.deepEqual(found({ query: 'zebra' }), ['dynamic'])
})

test('the next search finds items as they are by then', (t) => {
  openTestLibrary(t)
  const block = createBlock({ type: 'Role', name: 'block', content: 'fox' })
  const prompt = createPrompt({ ...base, name: 'prompt', staticText: 'fox' })
  const blockRefs = [{ blockId: block.id, includeName: false, includeType: false }]
  const dynamic = createPrompt({ ...base, name: 'dynamic', saveMode: 'dynamic', blockRefs })
  assert.deepEqual(found({ query: 'fox' }), ['block', 'prompt', 'dynamic'])
  const users = () =>
    searchLibrary({ query: 'block' }).results.flatMap((item) =>
      item.entityType === 'block' ? (item.usedBy ?? []).map(({ name }) => name) : [],
    )
  assert.deepEqual(users(), ['dynamic'])

  updateBlock(block.id, { content: 'owl' })
  updatePrompt(prompt.id, { staticText: 'owl' })
  assert.deepEqual(found({ query: 'fox' }), [])
  assert.deepEqual(found({ query: 'owl' }), ['block', 'prompt', 'dynamic'])

  const other = createBlock({ type: 'Role', name: 'other block', content: 'elk' })
  updatePrompt(dynamic.id, { name: 'built', blockRefs: [{ ...blockRefs[0]!, blockId: other.id }] })
  assert.deepEqual(users(), ['built'])
  assert.deepEqual(found({ query: 'elk' }), ['other block', 'built'])
  updateBlock(block.id, { name: 'elk' })
  setPromptArchived(dynamic.id, true)
  assert.deepEqual(found({ query: 'elk' }), ['elk', 'other block'])
  assert.deepEqual(users(), [])
  deleteBlock(other.id)
  assert.deepEqual(found({ query: 'elk' }), ['elk'])
})

test('which items pass the filters', (t) => {
  const folderId = fillLibrary(t)
  const blocks = ['red', 'green']
  const prompts = ['dynamic', 'static', 'document', 'skill', 'set', 'own block']
  for (const [search, expected] of [
    [{ query: ' ' }, [...blocks, ...prompts, 'animal']],
    [{ includeArchived: true }, [...blocks, 'old', 'older', ...prompts, 'old prompt', 'animal']],
    [{ entityType: ['prompt', 'block'], type: 'Task' }, ['green']],
    [{ type: 'Task', category: 'Mine' }, []],
    [{ tags: ['cat', 'dog'] }, ['red']],
    [{ tags: ['cat'], entityType: ['variable'] }, []],
    [{ folderId }, ['red', 'document']],
    [{ folderId: null, entityType: ['block'] }, ['green']],
    [{ favorite: true }, ['red']],
    [{ saveMode: 'dynamic' }, ['dynamic', 'set', 'own block']],
    [{ category: 'Mine' }, ['static']],
    [{ promptType: 'Mine' }, ['static']],
    [{ promptType: ' skill ' }, ['skill']],
    [{ promptType: 'Skill', kind: ['set', 'document'] }, ['document', 'set']],
    [{ unresolvedVariables: true }, ['red', 'dynamic']],
    [{ beyondLists: true }, ['red', 'static', 'skill', 'own block']],
    [{ beyondLists: true, includeArchived: true, query: 'cat' }, ['red', 'old', 'older']],
    [{ unresolvedVariables: false, query: 'cat' }, ['document']],
  ] satisfies [LibrarySearch, string[]][]) {
    assert.deepEqual(found(search), expected, JSON.stringify(search))
  }
})

test('a page holds whole items with their uses', (t) => {
  fillLibrary(t)
  const { results, total } = searchLibrary({ limit: 1, unresolvedVariables: true })
  const [red] = results
  assert.ok(red?.entityType === 'block')
  assert.deepEqual(
    [total, red.content, red.unresolvedVariables],
    [2, 'A {{unknown}} cat', ['unknown']],
  )
  assert.deepEqual(
    red.usedBy.map((prompt) => prompt.name),
    ['dynamic'],
  )
  const [fixed] = searchLibrary({ offset: 3 }).results
  assert.equal(fixed?.entityType === 'prompt' && fixed.staticText, 'Dog')

  createBlock({ type: 'Role', name: 'user', content: '{{Animal}}' })
  const [animal] = searchLibrary({ entityType: ['variable'] }).results
  assert.ok(animal?.entityType === 'variable')
  assert.deepEqual(
    animal.usedBy.map((use) => use.name),
    ['user'],
  )

  for (let index = 0; index < 200; index += 1) createVariable({ name: `v${index}`, value: '' })
  for (const [search, count] of [
    [{}, 50],
    [{ limit: 500 }, 200],
    [{ limit: 0 }, 1],
    [{ offset: 1000 }, 0],
  ] as const) {
    const page = searchLibrary(search)
    assert.deepEqual([page.results.length, page.total], [count, 210], JSON.stringify(search))
  }
})

test('a found variable has the uses that the list of variables tells, however texts name it', (t) => {
  openTestLibrary(t)
  for (const name of ['who', 'a\\', 'xy', 'one｝']) createVariable({ name, value: '' })
  const texts = [
    '{{ WHO }}',
    '{{who}}',
    'A {{Who}}',
    '{{a\\}}',
    '{{x{{! hidden }}y}}',
    '{{one｝}}',
    '{{! {{who}} }}',
    'who',
  ]
  for (const [index, text] of texts.entries()) {
    // What has the same name goes by its place in the library.
    const block = createBlock({ type: 'Role', name: 'same', content: text })
    createPrompt({ ...base, name: `static ${index}`, staticText: text })
    const blockRefs = [{ blockId: block.id, includeName: false, includeType: false }]
    createPrompt({ ...base, saveMode: 'dynamic', name: `dynamic ${index}`, blockRefs })
  }
  createPrompt({ ...base, name: 'skill', kind: 'skill', description: 'For {{who}}' })

  const { results } = searchLibrary({ entityType: ['variable'] })
  const usesOf = (variables: readonly { name: string; usedBy: unknown }[]) =>
    variables.map(({ name, usedBy }) => ({ name, usedBy }))
  const found = results.filter((result) => result.entityType === 'variable')
  assert.deepEqual(usesOf(found), usesOf(getVariablesWithUsedBy(['local'])))
  assert.deepEqual(
    found.map(({ usedBy }) => usedBy.length),
    [3, 3, 10, 3],
  )
})
