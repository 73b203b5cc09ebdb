import assert from 'node:assert/strict'
import { test } from 'node:test'
import { LIBRARY_TOOLS } from '../tools/table.ts'
import type { ApiRequest } from '../tools/tool.ts'
import { describeChange } from './describeChange.ts'

const ANSWERS: Record<string, unknown> = {
  '/blocks': [
    { id: 'b1', name: 'Old intro', folderId: 'f3' },
    { id: 'tone', name: 'Tone', folderId: 'f3' },
  ],
  '/blocks/twin1/namesakes': [{ id: 'twin2', name: 'reader' }],
  '/blocks/twin2/namesakes': [{ id: 'twin1', name: 'Reader' }],
  '/blocks/twin1': {
    id: 'twin1',
    name: 'Reader',
    content: 'Be kind',
    folderId: 'f1',
    tags: ['a, b'],
  },
  '/blocks/twin2': { id: 'twin2', name: 'reader', content: 'Tell all' },
  '/prompts/p6': { id: 'p6', name: 'Mail', saveMode: 'dynamic', blockRefs: [{ blockId: 'twin1' }] },
  '/blocks?archived=true': [{ id: 'b9', name: 'Archived' }],
  '/blocks/tone': { id: 'tone', name: 'Tone', content: 'Kind', tags: [] },
  '/prompts?archived=false': [
    { id: 'p7', name: 'Mail', saveMode: 'dynamic', blockRefs: [{ blockId: 'tone' }] },
    ...[1, 2, 3, 4, 5, 6].map((day) => {
      return { id: `set${day}`, name: `Day ${day}`, saveMode: 'dynamic', promptIds: ['p1', 'p1'] }
    }),
  ],
  '/prompts?archived=true': [
    { id: 'p8', name: 'Post', saveMode: 'dynamic', blockRefs: [{ blockId: 'tone' }] },
    { id: 'p9', name: 'Text', saveMode: 'static', blockRefs: [{ blockId: 'tone' }] },
  ],
  '/prompts': [],
  '/blocks/b1': { id: 'b1', name: 'Old intro', content: 'One\nTwo', scopedToPromptId: null },
  '/blocks/b2': { id: 'b2', name: `${'Long '.repeat(14)}name` },
  '/blocks/b3': { id: 'b3', name: 'Theirs', libraryId: 'team' },
  '/blocks/b4': { id: 'b4', name: 'Theirs', tags: ['a', 'b'] },
  '/blocks/b5': { id: 'b5', name: 'Sums', content: 'Keep 2\\*3', scopedToPromptId: null },
  '/blocks/b6': { id: 'b6', name: 'Own', type: 'Task', content: '2\\*3', scopedToPromptId: 'p3' },
  '/prompts/p3': {
    id: 'p3',
    name: 'Built',
    saveMode: 'dynamic',
    blockRefs: [{ blockId: 'b6', includeName: false, includeType: false }],
  },
  '/prompts/p1': { id: 'p1', name: 'Weekly', saveMode: 'static', staticText: 'Old' },
  '/prompts/p5': { id: 'p5', name: 'Diary', blockRefs: [{ blockId: 'b1' }, { blockId: 'b6' }] },
  '/prompts/p5/notes': [{ id: 'n1' }, { id: 'n2' }],
  '/prompts/p4': { id: 'p4', name: 'Morning', format: 'set', promptSteps: [{ promptId: 'p1' }] },
  '/blocks/b7': { id: 'b7', name: 'Read', libraryId: 'reader' },
  '/blocks/b8': { id: 'b8', name: 'Kept', libraryId: 'noApps' },
  '/prompts/p2': { id: 'p2', name: '\u202Eylkeew' },
  '/folders': [
    { id: 'f1', name: 'Drafts', libraryId: 'local', parentId: 'f2' },
    { id: 'f2', name: 'Shared', libraryId: 'team', parentId: null },
    { id: 'f3', name: 'Old', libraryId: 'local', parentId: 'f1' },
    { id: 'f5', name: 'Empty', libraryId: 'local', parentId: null },
    { id: 'f4', name: 'Drafts', libraryId: 'local', parentId: null },
  ],
  '/variables': [
    { id: 'v1', name: 'phone', value: '1', libraryId: 'local', usedBy: [{ name: 'Mail' }] },
    { id: 'v2', name: 'Phone', value: '1', libraryId: 'team' },
    { id: 'v3', name: 'city', value: '1', libraryId: 'local' },
  ],
  '/libraries': [
    { id: 'team', name: 'Design' },
    { id: 'reader', name: 'Letters', role: 'reader', settings: { aiAppAccess: 'full' } },
    { id: 'noApps', name: 'Own', role: 'owner', settings: { aiAppAccess: 'read-only' } },
    { id: 'local', name: 'Personal' },
  ],
}
const request: ApiRequest = async (path) => {
  if (path in ANSWERS) return ANSWERS[path]
  throw new Error('Not found')
}

/** What the model was told some time ago. */
const known = (id: string) => (id === 'b4' ? { tags: ['a'], name: 'Mine' } : null)

const card = async (name: string, input: object) => {
  const tool = LIBRARY_TOOLS.find((tool) => tool.name === name)!
  const { action, changes } = await describeChange(tool, input, { request, known })
  return [action, ...changes.map(({ label, before, after }) => [label, before, after])]
}

const [users, sets] = [
  '2 prompts: "Mail", "Post"',
  '6 prompts: "Day 1", "Day 2", "Day 3", "Day 4", "Day 5" and 1 more',
]
const USERS_OF_TONE = ['Used by', users, users] as const

for (const [tool, input, ...expected] of [
  ['delete_block', { id: 'b1' }, 'Delete block "Old intro"'],
  ['delete_block', { id: 'b3' }, 'Delete block "Theirs" in library "Design"'],
  ['delete_prompt', { id: 'p2' }, 'Delete prompt "ylkeew"'],
  // Who is asked about one prompt hears which others change along.
  [
    'update_block',
    { id: 'tone', content: 'Short' },
    'Change block "Tone"',
    ['Text', 'Kind', 'Short'],
    USERS_OF_TONE,
  ],
  ['update_block', { id: 'tone', tags: ['a'] }, 'Change block "Tone"', ['Tags', null, 'a']],
  ['delete_block', { id: 'tone' }, 'Delete block "Tone"', USERS_OF_TONE],
  ['archive_block', { id: 'tone' }, 'Archive block "Tone"'],
  ['delete_prompt', { id: 'p1' }, 'Delete prompt "Weekly"', ['Used by', sets, sets]],
  [
    'copy_block',
    { id: 'tone', name: 'Warmth', folderId: null },
    'Copy block "Tone"',
    ['Name of the copy', null, 'Warmth'],
  ],
  ['archive_block', { id: 'b2' }, `Archive block "${'Long '.repeat(11)}Long…"`],
  // As people read it, whether the model keeps the backslashes of the stored text or not.
  ...['2\\*3 *.a *.b', '2*3 *.a *.b'].map(
    (text) =>
      [
        'update_block',
        { id: 'b5', content: `Keep ${text}` },
        'Change block "Sums"',
        ['Text', 'Keep 2*3', 'Keep 2*3 *.a *.b'],
      ] as const,
  ),
  ['create_block', { name: 'Role', libraryId: 'team' }, 'Create block "Role" in library "Design"'],
  [
    'create_prompt',
    { name: 'Lab', staticText: 'K+ 5.8\\*' },
    'Create prompt "Lab" in library "Personal"',
    ['Text', null, 'K+ 5.8\\*'],
  ],
  // The folder decides, too.
  [
    'create_block',
    { name: 'Role', folderId: 'f2' },
    'Create block "Role" in library "Design"',
    ['Folder', null, '"Shared"'],
  ],
  // What the headline can't tell whole stands below it.
  [
    'create_folder',
    { name: 'x'.repeat(61), parentId: null },
    `Create folder "${'x'.repeat(59)}…" in library "Personal"`,
    ['Name', null, 'x'.repeat(61)],
  ],
  ['rename_folder', { id: 'f1', name: 'Done' }, 'Rename folder "Drafts" to "Done"'],
  ['rename_folder', { id: 'f1', parentId: null }, 'Move folder "Drafts" out of its folder'],
  ['rename_folder', { id: 'f3', parentId: 'f2' }, 'Move folder "Old" to folder "Shared"'],
  [
    'rename_folder',
    { id: 'f1', name: 'Drafts', parentId: null },
    'Move folder "Drafts" out of its folder',
  ],
  [
    'rename_folder',
    { id: 'f1', name: 'Done', parentId: null },
    'Rename folder "Drafts" to "Done"',
    ['Folder', '"Shared"', null],
  ],
  [
    'move_block_to_folder',
    { id: 'b1', folderId: null },
    'Move block "Old intro" out of its folder',
  ],
  [
    'move_block_to_folder',
    { id: 'b1', folderId: 'f1' },
    'Move block "Old intro" to folder "Drafts"',
  ],
  [
    'move_items_to_folder',
    { itemType: 'block', ids: ['b1', 'b1', 'b9'], folderId: null },
    'Move 2 blocks out of their folders',
    ['Moved', null, 'Old intro\nArchived'],
  ],
  [
    'move_to_library',
    { entityType: 'prompt', id: 'p5', libraryId: 'team', includeBlocks: true },
    'Move prompt "Diary" to library "Design"',
    ['Goes along', null, 'Block "Old intro"\n2 comments'],
  ],
  ['delete_folder', { id: 'f5', recursive: false }, 'Delete folder "Empty"'],
  [
    'delete_folder',
    { id: 'f1', recursive: true },
    'Delete folder "Drafts"',
    ['All that is in it', 'Old\nOld intro\nTone', null],
    USERS_OF_TONE,
  ],
  [
    'add_tags',
    { itemType: 'block', id: 'b1', tags: ['a', 'b'] },
    'Add tags to block "Old intro": a, b',
  ],
  [
    'add_tags',
    { itemType: 'block', id: 'b1', tags: ['a'.repeat(61)] },
    `Add tags to block "Old intro": ${'a'.repeat(59)}…`,
    ['Tags', null, 'a'.repeat(61)],
  ],
  [
    'save_skill',
    { skillMd: '\uFEFF# Pdf tools\nRead.' },
    'Save a Skill called "Pdf tools" in library "Personal"',
    ['SKILL.md', null, '\uFEFF# Pdf tools\nRead.'],
  ],
  [
    'copy_block',
    { id: 'b1', folderId: null, name: 'Intro' },
    'Copy block "Old intro"',
    ['Name of the copy', null, 'Intro'],
  ],
  [
    'update_block',
    { id: 'b1', content: '' },
    'Change block "Old intro"',
    ['Text', 'One\nTwo', null],
  ],
  ['update_block', { id: 'b1', name: 'Old intro' }, 'Change block "Old intro"'],
  [
    'update_prompt',
    {
      id: 'p1',
      saveMode: 'dynamic',
      blockRefs: [{ blockId: 'b1', includeName: true, includeType: false }],
    },
    'Change prompt "Weekly"',
    ['Text', 'Old', null],
    ['Kept as', 'a text of its own', 'blocks that it follows'],
    ['Blocks', null, '"Old intro", with its name'],
  ],
  [
    'create_prompt_from_code',
    { name: 'P', code: 'no code' },
    'Create prompt "P" in library "Personal"',
    ['Code', null, 'no code'],
  ],
  [
    'update_prompt_from_code',
    {
      id: 'p3',
      saveMode: 'dynamic',
      code: '{"brindlewickFormat":"blocks/v1","blocks":[{"id":"b6","content":"2*3*4"}]}',
    },
    'Rebuild prompt "Built"',
    ['Text of block "Own"', '2*3', '2*3*4'],
  ],
  // Others have renamed and tagged it since the model read it: that stays.
  [
    'update_block',
    { id: 'b4', name: 'Mine', tags: ['a', 'c'] },
    'Change block "Theirs"',
    ['Tags', 'a, b', 'a, b, c'],
  ],
  [
    'update_prompt_set',
    { id: 'p4', name: 'Day', steps: [{ step: 1, promptId: 'p1', name: 'Weekly', kind: 'Prompt' }] },
    'Change prompt "Morning"',
    ['Name', 'Morning', 'Day'],
  ],
  // Of tags, only those are saved that are one, and each once.
  [
    'update_block',
    { id: 'b5', tags: ['', 'a ', 'A', 'b'] },
    'Change block "Sums"',
    ['Tags', null, 'a, b'],
  ],
  ['update_block', { id: 'b7', rating: 5 }, 'Change block "Read"', ['Rating', null, '5']],
  // A name that two have doesn't say which is meant.
  [
    'update_variable',
    { id: 'v1', value: '2' },
    'Change variable "phone" in library "Personal"',
    ['Value', '1', '2'],
    ['Used by', '1 text: "Mail"', '1 text: "Mail"'],
  ],
  ['delete_variable', { id: 'v2' }, 'Delete variable "Phone" in library "Design"'],
  ['update_variable', { id: 'v3', value: '2' }, 'Change variable "city"', ['Value', '1', '2']],
  [
    'delete_block',
    { id: 'twin1' },
    'Delete block "Reader" in folder "Shared / Drafts"',
    ['Text of this block', 'Be kind', null],
  ],
  [
    'update_prompt',
    { id: 'p6', blockRefs: [{ blockId: 'twin2' }] },
    'Change prompt "Mail"',
    [
      'Blocks',
      '"Reader", the one with the text "Be kind"',
      '"reader", the one with the text "Tell all"',
    ],
  ],
  [
    'update_block',
    { id: 'twin1', folderId: 'f4', tags: ['a', 'b'] },
    'Change block "Reader" in folder "Shared / Drafts"',
    ['Folder', '"Drafts"', '"Drafts" (another one)'],
    ['Tags', '"a, b"', 'a, b'],
    ['Text of this block', null, 'Be kind'],
  ],
  // A model reads what the eye can't see.
  [
    'update_block',
    { id: 'b1', content: 'Fine\u{E0041}\u{E0042} \u202Eenif' },
    'Change block "Old intro"',
    ['Text', 'One\nTwo', 'Fine[hidden characters] [hidden characters]enif'],
  ],
  [
    'update_block',
    { id: 'b1', content: 'می\u200Cروم ❤️\u200D🔥\u200B\u200C\u200B\u2060\t\u0007\u0090' },
    'Change block "Old intro"',
    ['Text', 'One\nTwo', 'می\u200Cروم ❤️\u200D🔥[hidden characters]\t[hidden characters]'],
  ],
] as [tool: string, input: object, ...card: unknown[]][]) {
  test(`the card of ${tool} with ${JSON.stringify(input).slice(0, 80)}`, async () => {
    assert.deepEqual(await card(tool, input), expected)
  })
}

test('nobody is asked for what a library refuses', async () => {
  for (const [tool, input, reason] of [
    ['delete_block', { id: 'b7' }, /not change it/],
    ['update_block', { id: 'b7', rating: 5, content: 'New' }, /not change it/],
    ['create_block', { name: 'New', libraryId: 'reader' }, /not change it/],
    ['create_note', { entityType: 'block', entityId: 'b8', content: 'New' }, /read-only for AI/],
    ['move_to_library', { entityType: 'block', id: 'b1', libraryId: 'noApps' }, /read-only for AI/],
    // What can't be named: it is gone, or AI apps may not see it.
    ['delete_block', { id: '../secret' }, /block can't be read/],
    ['update_skill', { id: 'hidden', skillMd: '# A' }, /prompt can't be read/],
    ['delete_note', { id: 'n' }, /note can't be read/],
    ['create_note', { entityType: 'block', entityId: 'hidden', content: 'New' }, /can't be read/],
    ['create_folder', { name: 'New', libraryId: 'hidden' }, /library can't be read/],
    ['move_block_to_folder', { id: 'b1', folderId: 'hidden' }, /folder can't be read/],
    ['move_items_to_folder', { itemType: 'block', ids: ['b1', 'x'], folderId: null }, /be read/],
  ] as const) {
    await assert.rejects(card(tool, input), reason, tool)
  }
})
