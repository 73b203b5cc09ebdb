/*
 * Pins down which tools go with a chat message and in what words, for the local model and for
 * cloud ones. The local checks go from the groups switched on, through routing by words, to tool
 * names; the cloud checks go from the allowed names to the split into everyday and loadable tools.
 * They run against the real tool tables, so adding, renaming or regrouping a tool can change an
 * expected list here.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { CHAT_TOOL_CATEGORY_IDS } from '../categoryIds.ts'
import { LIBRARY_TOOLS } from '../tools/table.ts'
import { chatToolDescription } from '../words/descriptions.ts'
import { CHAT_TOOL_INFO, LIBRARY_TOOL_NAMES } from '../words/toolInfo.ts'
import { CHAT_TOOL_CATEGORIES, localToolCategoriesOn, offeredToolsLine } from './categories.ts'
import { offeredTool } from './definitions.ts'
import { anthropicDefersTools, loadTools, loadToolsDescription, splitCoreTools } from './loading.ts'
import { chatToolsOffered } from './offered.ts'
import { routeToolCategories } from './routing.ts'

const ALL = new Set(CHAT_TOOL_CATEGORY_IDS)
const SMALL = localToolCategoriesOn({}, 'small')

test('chat has words for each tool, in the order of the tools, and asks before each change', () => {
  assert.deepEqual(
    LIBRARY_TOOL_NAMES,
    LIBRARY_TOOLS.map(({ name }) => name),
  )
  for (const { name, access } of LIBRARY_TOOLS) {
    const { ask } = CHAT_TOOL_INFO[name as (typeof LIBRARY_TOOL_NAMES)[number]]
    // Read-only mode hides a tool by its ask entry alone, so a writing tool without one would be
    // offered there.
    assert.equal(ask !== undefined, access === 'write', name)
  }
  assert.deepEqual(
    CHAT_TOOL_CATEGORIES.map(({ id }) => id),
    [...CHAT_TOOL_CATEGORY_IDS],
  )
})

// Each row holds the messages, oldest first, the groups switched on and the groups expected. Find
// comes along once a keyword has routed another group: {{ brings variables and then find under
// ALL, but SMALL lacks variables, so nothing is routed and find stays away too. Language is judged
// by the first part, up to a colon or line break, that has countable words: German behind an
// English request changes nothing, while a German request with English text behind it gets the
// basic groups.
for (const [texts, on, expected] of [
  [['Create a block called Tone'], ALL, 'find, blocks'],
  [['How do I create a block?'], ALL, 'guides'],
  [["Where's the backup folder?"], ALL, 'guides'],
  [['Where’s the backup folder?'], ALL, ''],
  [['What can you do?'], SMALL, [...SMALL].join(', ')],
  [['Can you tag my prompts about email?', 'yes'], SMALL, 'find, buildPrompts, tags'],
  [['Add {{tone}} to it'], ALL, 'find, variables'],
  [['Add {{tone}} to it'], SMALL, ''],
  [['Show my folders'], SMALL, 'find, organize'],
  [['How do I sync?', 'What is it for?'], ALL, 'guides'],
  [['Write about a blockade'], ALL, ''],
  [['Write a poem'], ALL, ''],
  [['Hello'], ALL, ''],
  [['Translate this into English: Ich habe meinen Schlüssel verloren'], ALL, ''],
  [['Proofread “Der Bericht ist für die Kunden”'], ALL, ''],
  [['「挨拶」という名前のブロックを作って'], ALL, 'guides, find, blocks, buildPrompts'],
  [['「挨拶」という名前のブロックを作って', 'OK'], ALL, 'guides, find, blocks, buildPrompts'],
  [['ابحث عن قالب الترحيب'], ALL, 'guides, find, blocks, buildPrompts'],
  [['Busca mi plantilla sobre reembolsos'], ALL, 'guides, find, blocks, buildPrompts'],
  [['Suche meinen Prompt zu Kosten'], ALL, 'guides, find, blocks, buildPrompts'],
  [['Find min prompt om refusioner'], ALL, 'guides, find, blocks, buildPrompts'],
  [['Hi, schreib mir einen Block'], ALL, 'guides, find, blocks, buildPrompts'],
  [['Cari templat pengembalian dana'], ALL, 'guides, find, blocks, buildPrompts'],
  [['Suche meine Prompts'], new Set(['guides', 'find'] as const), 'guides, find'],
  [
    ['Erstelle einen Block mit diesem Text: You are a helpful assistant for our customers.'],
    ALL,
    'guides, find, blocks, buildPrompts',
  ],
] as const) {
  test(`"${texts.join('", then "')}" takes along ${expected || 'nothing'}`, () => {
    const routed = routeToolCategories(texts, on)
    // Routing adds find after the groups matched by keyword, so the result is put in the order of
    // the ids: a block request routes blocks, then find, but is compared as "find, blocks".
    assert.equal(CHAT_TOOL_CATEGORY_IDS.filter((id) => routed.has(id)).join(', '), expected)
  })
}

test('a small model gets few groups of tools, unless the person chose others', () => {
  assert.deepEqual(
    [...localToolCategoriesOn({ delete: true, find: false }, 'small')],
    ['guides', 'blocks', 'buildPrompts', 'organize', 'tags', 'archive', 'delete'],
  )
  // Thirteen is every group: the twelve that routing has keywords for, and the guides.
  assert.equal(localToolCategoriesOn({}, 'large').size, 13)
  assert.equal(
    offeredToolsLine(['search_guides', 'create_block', 'search']),
    'Tools that go with this message: Brindlewick guides, Find, Blocks.',
  )
})

test('a local model gets the tools that the message calls for, and no others', () => {
  const routingTexts = ['Tag this as done']
  const names = chatToolsOffered({ local: true, mode: 'full', localOn: ALL, routingTexts })
  assert.ok(names.includes('add_tags') && names.includes('search'))
  assert.ok(!names.includes('delete_folder') && names.length < 10, `${names}`)
})

test('a cloud model gets the everyday tools, and loads the others by name', () => {
  // The cloud path returns before any routing, so the empty groups and texts have no effect.
  const offered = (mode: 'off' | 'read-only' | 'full') =>
    chatToolsOffered({ local: false, mode, localOn: new Set(), routingTexts: [] })
  assert.deepEqual(offered('off'), ['search_guides'])
  assert.deepEqual(splitCoreTools(offered('read-only')).core, [
    'search_guides',
    'get_block',
    'get_prompt',
    'list_folders',
    'search',
  ])
  const { core, more } = splitCoreTools(offered('full'))
  assert.deepEqual([...core, ...more].sort(), offered('full').sort())
  assert.ok(core.includes('update_block') && !core.includes('move_to_library'), `${core}`)
  // Find follows the opening sentence directly because the guide tool is a core tool, which leaves
  // the guides without a loadable member and so without a line.
  assert.match(
    loadToolsDescription(more),
    /step on\. Find: get_config \(block types and prompt categories\), list_libraries\b.*\. Blocks: copy_block\b.*\. Libraries: move_to_library\b/,
  )
  assert.deepEqual(
    loadTools(['copy_block', 'copy_block', 'search'], ['copy_block', 'get_config']),
    {
      found: ['copy_block'],
      text: 'Loaded copy_block. Use them from your next step. Not a tool you can load: search. You can load: copy_block, get_config.',
    },
  )
})

test('Claude defers tools from 4.5 on', () => {
  // A minor version has at most two digits, so the tail of claude-sonnet-4-20250514 is read as a
  // date and the version as 4.0, below 4.5. In claude-3-5-sonnet the number stands before the
  // family name, so the pattern doesn't match and the answer is false.
  for (const [model, defers] of [
    ['claude-sonnet-4-5', true],
    [' Claude-Sonnet-4-5-20250929', true],
    ['claude-opus-5', true],
    ['claude-opus-4-1', false],
    ['claude-sonnet-4-20250514', false],
    ['claude-3-5-sonnet', false],
  ] as const) {
    assert.equal(anthropicDefersTools(model), defers, model)
  }
})

test('models read short schemas, and what they send is checked by the whole one', () => {
  const { json, schema } = offeredTool('move_block_to_folder', false)
  assert.deepEqual(json, {
    type: 'object',
    properties: { id: { type: 'string' }, folderId: { type: ['string', 'null'] } },
    required: ['id', 'folderId'],
  })
  // The short schema calls id just a string; the whole one is what turns down the empty text.
  assert.equal(schema.safeParse({ id: '', folderId: null }).success, false)

  const prompt = offeredTool('create_prompt', false).json as { properties: object }
  assert.equal('files' in prompt.properties, false)
  assert.partialDeepStrictEqual(prompt.properties, { skill: { type: ['object', 'null'] } })
  // A local definition isn't compacted but narrowed to the tool's localFields, where it has them,
  // in the order they are listed there.
  const forLocal = offeredTool('create_block', true).json as { properties: object }
  assert.deepEqual(Object.keys(forLocal.properties), ['name', 'type', 'content', 'folderId'])
})

test('chat models hear nothing of what only AI apps must know', () => {
  for (const tool of LIBRARY_TOOLS) {
    assert.doesNotMatch(
      chatToolDescription(tool),
      /Full access|connected apps may do| {2}/,
      tool.name,
    )
  }
  const described = LIBRARY_TOOLS.find(({ name }) => name === 'delete_block')
  assert.equal(described && chatToolDescription(described), 'Delete a prompt block by id.')
})
