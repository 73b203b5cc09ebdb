/**
 * What chat says of each tool of the library: to the person in the lines and cards of a chat,
 * and to the local model, which gets short texts and few fields. The order is that of the tools.
 */

import type { ChatToolCategoryId } from '../categoryIds.ts'
import type { ToolItemKind } from '../chats.ts'
import type { ToolArguments } from './arguments.ts'

type ChatToolInfo = {
  category: ChatToolCategoryId
  /** Of a finished call. What it read or made is named when its result is an item of that kind. */
  line: { done: string; failed: string; kind?: ToolItemKind }
  /** Only tools that change the library have it: they ask first. An "item" is a block or prompt. */
  ask?: { does: string; kind: AskKind }
  /** The local model's description. */
  local: string
  /** The fields that the local model sees; all of them without this list. */
  localFields?: readonly string[]
}

type AskKind = ToolItemKind | 'item' | 'variable' | 'note' | 'expected output'

const BLOCKS_CODE_SHORT =
  '`code` is JSON text: {"brindlewickFormat":"blocks/v1","blocks":[...]}. Each entry in blocks is an existing block, {"id":"<block id>"}, or a new one, {"name":"...","type":"...","content":"...","saveToBlocksLibrary":true}.'

const CATALOGUE = {
  get_config: {
    category: 'find',
    line: { done: 'Looked at the block and prompt types', failed: 'read the types' },
    local: 'List the block types and prompt types that can be used.',
  },
  list_libraries: {
    category: 'find',
    line: { done: 'Looked at the libraries', failed: 'list the libraries' },
    local: 'List the libraries (personal and team) with their ids.',
  },
  list_blocks: {
    category: 'browse',
    line: { done: 'Listed the blocks', failed: 'list the blocks' },
    local:
      'List every block with its id, name, type, folderId and tags, but not its text. Prefer search: this returns the whole list.',
  },
  get_block: {
    category: 'find',
    line: { done: 'Read', failed: 'read a block', kind: 'block' },
    local: 'Read one block by its id.',
  },
  create_block: {
    category: 'blocks',
    line: { done: 'Created', failed: 'create a block', kind: 'block' },
    ask: { does: 'Create', kind: 'block' },
    local:
      'Save a new block: a reusable piece of a prompt. `type` is its kind, for example Role, Task, Context or Format.',
    localFields: ['name', 'type', 'content', 'folderId'],
  },
  update_block: {
    category: 'blocks',
    line: { done: 'Changed', failed: 'change a block', kind: 'block' },
    ask: { does: 'Change', kind: 'block' },
    local: "Change a block's name, type or text.",
    localFields: ['id', 'name', 'type', 'content'],
  },
  copy_block: {
    category: 'blocks',
    line: { done: 'Copied to', failed: 'copy a block', kind: 'block' },
    ask: { does: 'Copy', kind: 'block' },
    local: 'Make a copy of a block. folderId is where the copy goes (null for no folder).',
    localFields: ['id', 'name', 'folderId'],
  },
  delete_block: {
    category: 'delete',
    line: { done: 'Deleted a block', failed: 'delete a block' },
    ask: { does: 'Delete', kind: 'block' },
    local: 'Delete a block. Ask the person first.',
  },
  archive_block: {
    category: 'archive',
    line: { done: 'Archived', failed: 'archive a block', kind: 'block' },
    ask: { does: 'Archive', kind: 'block' },
    local: 'Archive a block: hide it without deleting it.',
  },
  restore_block: {
    category: 'archive',
    line: { done: 'Restored', failed: 'restore a block', kind: 'block' },
    ask: { does: 'Restore', kind: 'block' },
    local: 'Bring back an archived block.',
  },
  list_prompts: {
    category: 'browse',
    line: { done: 'Listed the prompts', failed: 'list the prompts' },
    local:
      'List every prompt with its id, name, type, folderId and tags, but not its text. Prefer search: this returns the whole list.',
  },
  get_prompt: {
    category: 'find',
    line: { done: 'Read', failed: 'read a prompt', kind: 'prompt' },
    local: 'Read one prompt by its id.',
  },
  get_markdown: {
    category: 'advancedPrompts',
    line: { done: 'Read a Markdown document', failed: 'read a Markdown document' },
    local: "Read a Markdown document's text by its id.",
  },
  create_prompt: {
    category: 'advancedPrompts',
    line: { done: 'Created', failed: 'create a prompt', kind: 'prompt' },
    ask: { does: 'Create', kind: 'prompt' },
    local:
      'Save a new prompt from existing blocks (blockRefs, saveMode "dynamic") or from text (staticText, saveMode "static").',
    localFields: ['name', 'description', 'category', 'tags', 'saveMode', 'staticText', 'blockRefs'],
  },
  update_prompt: {
    category: 'buildPrompts',
    line: { done: 'Changed', failed: 'change a prompt', kind: 'prompt' },
    ask: { does: 'Change', kind: 'prompt' },
    local: "Change a prompt's name, description or category.",
    localFields: ['id', 'name', 'description', 'category'],
  },
  create_prompt_from_code: {
    category: 'buildPrompts',
    line: { done: 'Created', failed: 'create a prompt', kind: 'prompt' },
    ask: { does: 'Create', kind: 'prompt' },
    local: `Save a new prompt made of blocks, creating any new blocks at the same time. ${BLOCKS_CODE_SHORT} saveMode "dynamic" keeps the blocks linked; "static" saves the text as it is now.`,
    localFields: ['name', 'description', 'category', 'tags', 'saveMode', 'code'],
  },
  update_prompt_from_code: {
    category: 'advancedPrompts',
    line: { done: 'Rebuilt', failed: 'rebuild a prompt', kind: 'prompt' },
    ask: { does: 'Rebuild', kind: 'prompt' },
    local: `Replace a prompt's whole composition. ${BLOCKS_CODE_SHORT}`,
  },
  copy_prompt: {
    category: 'advancedPrompts',
    line: { done: 'Copied to', failed: 'copy a prompt', kind: 'prompt' },
    ask: { does: 'Copy', kind: 'prompt' },
    local: 'Make a copy of a prompt. folderId is where the copy goes (null for no folder).',
    localFields: ['id', 'name', 'folderId'],
  },
  delete_prompt: {
    category: 'delete',
    line: { done: 'Deleted a prompt', failed: 'delete a prompt' },
    ask: { does: 'Delete', kind: 'prompt' },
    local: 'Delete a prompt. Ask the person first.',
  },
  archive_prompt: {
    category: 'archive',
    line: { done: 'Archived', failed: 'archive a prompt', kind: 'prompt' },
    ask: { does: 'Archive', kind: 'prompt' },
    local: 'Archive a prompt: hide it without deleting it.',
  },
  restore_prompt: {
    category: 'archive',
    line: { done: 'Restored', failed: 'restore a prompt', kind: 'prompt' },
    ask: { does: 'Restore', kind: 'prompt' },
    local: 'Bring back an archived prompt.',
  },
  resolve_prompt: {
    category: 'advancedPrompts',
    line: { done: 'Filled in a prompt', failed: 'fill in a prompt' },
    local:
      "Get a prompt's finished text with its variables filled in. If it asks for values, ask the person, then call again with values.",
  },
  get_prompt_set: {
    category: 'advancedPrompts',
    line: { done: 'Read a prompt set', failed: 'read a prompt set' },
    local: 'Read a prompt set: its steps in order and how to run them.',
  },
  create_prompt_set: {
    category: 'advancedPrompts',
    line: { done: 'Created', failed: 'create a prompt set', kind: 'prompt' },
    ask: { does: 'Create', kind: 'prompt' },
    local: 'Save a prompt set: prompts to run in order, by id (promptIds).',
    localFields: ['name', 'description', 'promptIds', 'steps', 'folderId', 'tags'],
  },
  update_prompt_set: {
    category: 'advancedPrompts',
    line: { done: 'Changed', failed: 'change a prompt set', kind: 'prompt' },
    ask: { does: 'Change', kind: 'prompt' },
    local: "Change a prompt set's name, description or steps (promptIds, the whole list).",
    localFields: ['id', 'name', 'description', 'promptIds', 'steps'],
  },
  save_skill: {
    category: 'advancedPrompts',
    line: { done: 'Saved Skill', failed: 'save a Skill', kind: 'prompt' },
    ask: { does: 'Save', kind: 'prompt' },
    local:
      'Save a Skill. skillMd is the whole SKILL.md: a --- front matter block with name and description (what it does and when to use it), then the instructions.',
    localFields: ['skillMd', 'files', 'folderId', 'tags'],
  },
  update_skill: {
    category: 'advancedPrompts',
    line: { done: 'Replaced the text of', failed: 'replace the text of a Skill', kind: 'prompt' },
    ask: { does: 'Replace the text of', kind: 'prompt' },
    local: "Replace a Skill's text. skillMd is the whole SKILL.md, front matter and instructions.",
    localFields: ['id', 'skillMd', 'files'],
  },
  get_skill: {
    category: 'advancedPrompts',
    line: { done: 'Read a Skill', failed: 'read a Skill' },
    local: "Read a Skill's SKILL.md and its files by its id.",
  },
  list_folders: {
    category: 'find',
    line: { done: 'Looked at the folders', failed: 'list the folders' },
    local: 'List every folder with its id and parentId.',
  },
  create_folder: {
    category: 'organize',
    line: { done: 'Created', failed: 'create a folder', kind: 'folder' },
    ask: { does: 'Create', kind: 'folder' },
    local: 'Create a folder. parentId is the folder to put it in, or null for a top-level folder.',
    localFields: ['name', 'parentId'],
  },
  rename_folder: {
    category: 'organize',
    line: { done: 'Renamed folder to', failed: 'rename a folder', kind: 'folder' },
    ask: { does: 'Rename', kind: 'folder' },
    local: 'Rename a folder.',
    localFields: ['id', 'name'],
  },
  delete_folder: {
    category: 'delete',
    line: { done: 'Deleted a folder', failed: 'delete a folder' },
    ask: { does: 'Delete', kind: 'folder' },
    local:
      'Delete a folder. It must be empty unless recursive is true, which deletes everything in it. Ask the person first.',
  },
  move_block_to_folder: {
    category: 'organize',
    line: { done: 'Moved', failed: 'move a block', kind: 'block' },
    ask: { does: 'Move', kind: 'block' },
    local: 'Move a block into a folder (folderId null for no folder).',
  },
  move_prompt_to_folder: {
    category: 'organize',
    line: { done: 'Moved', failed: 'move a prompt', kind: 'prompt' },
    ask: { does: 'Move', kind: 'prompt' },
    local: 'Move a prompt into a folder (folderId null for no folder).',
  },
  move_items_to_folder: {
    category: 'organize',
    line: { done: 'Moved', failed: 'move the items' },
    ask: { does: 'Move', kind: 'item' },
    local:
      'Move many blocks or many prompts into one folder in one call (itemType, ids, folderId; folderId null for no folder). Use it instead of moving them one by one.',
  },
  move_to_library: {
    category: 'libraries',
    line: { done: 'Moved to another library', failed: 'move to another library' },
    ask: { does: 'Move', kind: 'item' },
    local: 'Move a block or a prompt to another library (ids from list_libraries).',
  },
  list_variables: {
    category: 'variables',
    line: { done: 'Looked at the variables', failed: 'list the variables' },
    local: 'List every variable, used as {{name}} in blocks and prompts.',
  },
  create_variable: {
    category: 'variables',
    line: { done: 'Created variable', failed: 'create a variable' },
    ask: { does: 'Create', kind: 'variable' },
    local: 'Create a variable, used as {{name}} in blocks and prompts.',
  },
  update_variable: {
    category: 'variables',
    line: { done: 'Changed variable', failed: 'change a variable' },
    ask: { does: 'Change', kind: 'variable' },
    local: "Change a variable's name, value or description.",
  },
  delete_variable: {
    category: 'variables',
    line: { done: 'Deleted a variable', failed: 'delete a variable' },
    ask: { does: 'Delete', kind: 'variable' },
    local: 'Delete a variable. Ask the person first.',
  },
  list_versions: {
    category: 'browse',
    line: { done: 'Looked at the version history', failed: 'read the version history' },
    local: 'List the saved versions of a block or a prompt, newest first.',
  },
  list_notes: {
    category: 'notes',
    line: { done: 'Read the notes', failed: 'read the notes' },
    local: 'List the notes on a block or a prompt.',
  },
  create_note: {
    category: 'notes',
    line: { done: 'Added a note', failed: 'add a note' },
    ask: { does: 'Add a note to', kind: 'item' },
    local: 'Add a note to a block or a prompt.',
  },
  update_note: {
    category: 'notes',
    line: { done: 'Changed a note', failed: 'change a note' },
    ask: { does: 'Change', kind: 'note' },
    local: 'Change a note.',
  },
  delete_note: {
    category: 'notes',
    line: { done: 'Deleted a note', failed: 'delete a note' },
    ask: { does: 'Delete', kind: 'note' },
    local: 'Delete a note. Ask the person first.',
  },
  list_expected_outputs: {
    category: 'notes',
    line: { done: 'Read the expected outputs', failed: 'read the expected outputs' },
    local: 'List the expected outputs saved on a block or a prompt.',
  },
  create_expected_output: {
    category: 'notes',
    line: { done: 'Saved an expected output', failed: 'save an expected output' },
    ask: { does: 'Save an expected output on', kind: 'item' },
    local:
      'Save an expected output (an AI answer kept as an example) on a block or a prompt, with the AI tool and model that wrote it.',
  },
  delete_expected_output: {
    category: 'notes',
    line: { done: 'Deleted an expected output', failed: 'delete an expected output' },
    ask: { does: 'Delete', kind: 'expected output' },
    local: 'Delete an expected output. Ask the person first.',
  },
  search: {
    category: 'find',
    line: { done: 'Searched the library', failed: 'search the library' },
    local:
      'Search blocks, prompts and variables by words in their name, text or tags. Use it to find an item\'s id. Leave `query` out to list everything, with `entityType` ["prompt"] for every prompt.',
    localFields: ['query', 'entityType', 'limit'],
  },
  get_settings: {
    category: 'browse',
    line: { done: 'Read the settings', failed: 'read the settings' },
    local: "Read the app's settings.",
  },
  add_tags: {
    category: 'tags',
    line: { done: 'Tagged', failed: 'add tags' },
    ask: { does: 'Add tags to', kind: 'item' },
    local: 'Add tags to a block or a prompt. Its other tags stay.',
  },
  remove_tags: {
    category: 'tags',
    line: { done: 'Removed tags from', failed: 'remove tags' },
    ask: { does: 'Remove tags from', kind: 'item' },
    local: 'Remove tags from a block or a prompt. Its other tags stay.',
  },
} satisfies Record<string, ChatToolInfo>

export type LibraryToolName = keyof typeof CATALOGUE

export const CHAT_TOOL_INFO: Readonly<Record<LibraryToolName, ChatToolInfo>> = CATALOGUE

export const LIBRARY_TOOL_NAMES = Object.keys(CATALOGUE) as LibraryToolName[]

/** None for a tool of another name, as the guide search. */
export function chatToolInfo(name: string): ChatToolInfo | undefined {
  return Object.hasOwn(CATALOGUE, name) ? CHAT_TOOL_INFO[name as LibraryToolName] : undefined
}

/** What a call is about, in a word for the person. */
export function kindOfTarget(name: string, { itemType, entityType }: ToolArguments): AskKind {
  const kind = chatToolInfo(name)?.ask?.kind ?? 'item'
  if (kind !== 'item') return kind
  const type = itemType ?? entityType
  return type === 'block' || type === 'prompt' ? type : 'item'
}

/** The search of the guides, which is no tool of the library. */
export const GUIDE_TOOL = {
  name: 'search_guides',
  description:
    'Search the Brindlewick user guides: how to use the app, its screens, settings and features. Returns the guide sections that best match the question, each with its text and a link that opens the guide in Brindlewick. Use it for any question about using Brindlewick.',
  local: 'Search the Brindlewick guides. Use it for questions about using Brindlewick.',
  line: { done: 'Searched the guides', failed: 'search the guides' },
}
