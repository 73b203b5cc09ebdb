import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ApiRequest } from '../tools/tool.ts'
import { describeChange } from './approvals.ts'
import { describeToolCall, toolCallsNote } from './toolCalls.ts'

const ANSWERS: Record<string, unknown> = {
  '/blocks/b1': { name: 'Old intro' },
  '/blocks/b2': { name: `${'Long '.repeat(14)}name` },
  '/prompts/p1': { name: 'Weekly' },
  '/prompts/p2': { name: '\u202Eylkeew' },
  '/folders': [
    { id: 'f1', name: 'Drafts', libraryId: 'local' },
    { id: 'f2', name: 'Shared', libraryId: 'team' },
  ],
  '/libraries': [{ id: 'team', name: 'Design' }],
}
const request: ApiRequest = async (path) => {
  if (path in ANSWERS) return ANSWERS[path]
  throw new Error('Not found')
}

for (const [tool, input, action, detail] of [
  ['delete_block', { id: 'b1' }, 'Delete block "Old intro"', null],
  ['delete_block', { id: '../secret' }, 'Delete a block', null],
  ['delete_block', { id: 'hidden' }, 'Delete a block', null],
  ['delete_prompt', { id: 'p2' }, 'Delete prompt "ylkeew"', null],
  ['archive_block', { id: 'b2' }, `Archive block "${'Long '.repeat(11)}Long…"`, null],
  [
    'create_block',
    { name: 'Role', content: 'x'.repeat(300) },
    'Create block "Role"',
    `${'x'.repeat(239)}…`,
  ],
  [
    'create_block',
    { name: 'Role', libraryId: 'team' },
    'Create block "Role" in library "Design"',
    null,
  ],
  // The folder decides, too.
  [
    'create_block',
    { name: 'Role', folderId: 'f2' },
    'Create block "Role" in library "Design"',
    null,
  ],
  ['create_block', { name: 'Role', folderId: 'f1' }, 'Create block "Role"', null],
  [
    'create_folder',
    { name: 'New', libraryId: 'gone' },
    'Create folder "New" in another library',
    null,
  ],
  ['rename_folder', { id: 'f1', name: 'Done' }, 'Rename folder "Drafts" to "Done"', null],
  // What a call changes besides is told, and before a text that fills the card.
  ['rename_folder', { id: 'f1', parentId: null }, 'Change folder "Drafts"', 'Folder: none'],
  [
    'rename_folder',
    { id: 'f1', name: 'Done', parentId: 'f2' },
    'Rename folder "Drafts" to "Done"',
    'Folder: "Shared"',
  ],
  [
    'update_prompt',
    { id: 'p1', name: 'New', blockRefs: [], folderId: 'hidden' },
    'Change prompt "Weekly"',
    'Folder: another one\nMade of 0 blocks\nNew name: New',
  ],
  ['update_note', { id: 'n', content: 'Better' }, 'Change a note', 'Better'],
  ['delete_expected_output', { id: 'o' }, 'Delete an expected output', null],
  [
    'create_note',
    { entityType: 'prompt', entityId: 'p1', content: 'Works' },
    'Add a note to prompt "Weekly"',
    'Works',
  ],
  [
    'move_block_to_folder',
    { id: 'b1', folderId: null },
    'Move block "Old intro" out of its folder',
    null,
  ],
  [
    'move_block_to_folder',
    { id: 'b1', folderId: 'f1' },
    'Move block "Old intro" to folder "Drafts"',
    null,
  ],
  [
    'move_items_to_folder',
    { itemType: 'block', ids: ['a', 'a', ''], folderId: null },
    'Move 1 block out of their folders',
    null,
  ],
  [
    'move_to_library',
    { entityType: 'prompt', id: 'p1', libraryId: 'team', includeBlocks: true },
    'Move prompt "Weekly" to library "Design"',
    'Blocks that it uses can move with it.',
  ],
  [
    'add_tags',
    { itemType: 'block', id: 'b1', tags: ['a', 7, 'b'] },
    'Add tags to block "Old intro": a, b',
    null,
  ],
  ['save_skill', { skillMd: '\uFEFF# Pdf tools\nRead.' }, 'Save a Skill called "Pdf tools"', null],
  [
    'save_skill',
    { skillMd: '---\nname: "pdf"\ndescription: Reads PDFs\n---\n# Other' },
    'Save a Skill called "pdf"',
    'Reads PDFs',
  ],
  [
    'update_skill',
    { id: 'p1', skillMd: '---\ndescription: >\n---', files: [] },
    'Replace the text of "Weekly"',
    'All its files are removed.',
  ],
  [
    'create_prompt_from_code',
    { name: 'P', code: '{"blocks":[{"name":"Role","type":"Role"},{"id":"b1"}]}' },
    'Create prompt "P"',
    'Made of 2 blocks: Role "Role", a block you already have',
  ],
  ['update_prompt', { id: 'p1', category: '' }, 'Change prompt "Weekly"', 'Category:'],
  [
    'delete_folder',
    { id: 'f1', recursive: true },
    'Delete folder "Drafts"',
    'Everything in it is deleted too.',
  ],
  ['no_such_tool', null, 'Change your library', null],
] as const) {
  test(`the card of ${tool} says "${action.slice(0, 60)}"`, async () => {
    assert.deepEqual(await describeChange(tool, input, request), { action, detail })
  })
}

const item = { id: 'i', name: 'Intro' }
for (const [tool, input, result, label, kind] of [
  ['create_block', {}, item, 'Created block "Intro"', 'block'],
  ['copy_block', {}, item, 'Copied to "Intro"', 'block'],
  ['rename_folder', {}, item, 'Renamed folder to "Intro"', 'folder'],
  ['save_skill', {}, item, 'Saved Skill "Intro"', 'prompt'],
  ['delete_prompt', {}, 'Prompt i deleted.', 'Deleted a prompt', undefined],
  ['create_variable', {}, item, 'Created variable', undefined],
  ['search', { query: ' tone ' }, { total: 0 }, 'Searched the library for "tone"', undefined],
  [
    'search_guides',
    { question: 'Why?' },
    'See the guide',
    'Searched the guides for "Why?"',
    undefined,
  ],
  ['add_tags', { itemType: 'prompt', tags: ['a'] }, item, 'Tagged prompt "Intro": a', 'prompt'],
  [
    'move_items_to_folder',
    { itemType: 'block' },
    { moved: 3, refused: [1, 2] },
    'Moved 3 blocks, 2 not moved',
    undefined,
  ],
  ['new_tool', {}, item, 'Used a tool', undefined],
] as const) {
  test(`the line of ${tool} is "${label}"`, () => {
    const text = typeof result === 'string' ? result : JSON.stringify(result)
    const call = describeToolCall(tool, input, { text })
    assert.deepEqual([call.label, call.item?.kind, call.ok], [label, kind, true])
  })
}

test('a failed call tells why, and later turns hear only of what was done', () => {
  const failed = describeToolCall('get_block', {}, { text: 'Block not found', isError: true })
  assert.partialDeepStrictEqual(failed, {
    label: "Couldn't read a block",
    error: 'Block not found',
  })
  const done = describeToolCall('search', {}, { text: '{}' })
  assert.equal(toolCallsNote([failed, done]), '[Done in Brindlewick: Searched the library]')
  assert.equal(toolCallsNote([failed]), '')
})
