/**
 * What cloud models read about each tool in a chat. They see fewer fields than outside agents,
 * and nothing of what AI apps may do.
 */
import { OUTSIDE_SENTENCES } from '../tools/notes.ts'
import type { LibraryTool } from '../tools/tool.ts'
import type { LibraryToolName } from './toolInfo.ts'

const CHAT_BLOCKS_CODE =
  '`code` is blocks/v1 JSON text: {"brindlewickFormat":"blocks/v1","blocks":[...]}. Each entry is one of three kinds. (1) {"id":"<block id>"}: an existing block. (2) A new shared block: no id, "saveToBlocksLibrary": true, with name, type, content and optional tags; it is saved to the Blocks library for any prompt to use. (3) A new embedded block: the same without saveToBlocksLibrary (or with false); it belongs to this prompt only and is hidden from the Blocks library and search. Any entry may set includeName / includeType (default false): this prompt\'s own choice to put the block\'s name or type as a header before it. On an id entry, saveToBlocksLibrary true makes this prompt\'s own embedded block shared; false on a shared block is an error. A {{! ... }} comment in content is saved as written and removed only when the prompt is filled in (resolve_prompt). saveMode "dynamic" keeps the blocks linked, so the prompt follows their current text; "static" saves the composed text as it is now.'

/** The others keep the words that outside agents read. */
const CHAT_TOOL_DESCRIPTIONS: Partial<Record<LibraryToolName, string>> = {
  list_libraries:
    'List the libraries: the personal one and any team libraries on this computer, each with id, name, kind (personal or team), role (owner, editor or reader; a reader cannot change it) and settings.aiAppAccess (full or read-only). A library hidden from AI apps is not listed, and a read-only one refuses changes. Use an id from here as libraryId to create or move items. Libraries themselves are managed in the app, not here.',
  list_blocks:
    'List every block in every library, each with only id, libraryId, name, type, folderId and tags (no text: call get_block for one block). Prefer search to find something specific.',
  get_block:
    "Get one block by id, with its full content (ids come from search or a prompt's blockRefs).",
  create_block:
    'Create a reusable block. It goes in the personal library unless libraryId names another.',
  update_block: 'Change a block. Only the fields you send change; `tags` replaces the whole list.',
  copy_block:
    'Copy a block, with its expected outputs and attachments, into folderId. Notes are not copied; rating and favorite reset. name defaults to "<name> (copy)".',
  archive_block:
    'Archive a block: hidden from the block list, not deleted, history kept, restorable. Prefer this to delete_block when it may be needed again.',
  list_prompts:
    'List every prompt in every library, each with only id, libraryId, name, kind (prompt, skill, set or document), category, format, folderId and tags (no text: call get_prompt for one prompt). `kind` or `format` lists only those. Prefer search to find something specific.',
  get_prompt:
    'Get one prompt by id, with its full details. A Markdown document also has `filename`, the name to save it as; get_markdown returns its text. get_skill reads a Skill.',
  get_markdown:
    "Get a Markdown document's text exactly as stored, as plain text (the file name is get_prompt's `filename`). A prompt that is not a Markdown document is refused: use resolve_prompt for it, or get_skill for a Skill.",
  create_prompt:
    'Save a new prompt. saveMode "static" takes staticText, the text. saveMode "dynamic" takes blockRefs, existing blocks in order as {blockId, includeName, includeType}, and the prompt follows the blocks\' current text; includeName and includeType are this prompt\'s choice of header for each block. A Markdown document (release notes or a guide, for example) takes format "markdown", saveMode "static" and the Markdown in staticText: it is stored exactly as given (no {{variable}} filled in, no {{! comment}} removed), has no character limit, can\'t be Dynamic, and its format can\'t change later. It goes in the personal library unless libraryId names another; a prompt in a team library can only use blocks from that library. To create new blocks in the same call, use create_prompt_from_code.',
  update_prompt:
    "Change a prompt: name, description, tags, category, folder, rating, favorite, its saved text or its blockRefs. Only the fields you send change; `tags` replaces the whole list. To put a text in place of the blocks, or blocks in place of the text, send saveMode too. A Markdown document can change its name, category, tags, folder, description and staticText. `format` can't be changed (a call that sends another one is refused), and a document can't be made Dynamic.",
  create_prompt_from_code: `Save a new prompt from blocks/v1 code: one call can create new blocks and use existing ones. ${CHAT_BLOCKS_CODE} When every block already exists, create_prompt with blockRefs is simpler. The prompt and its new blocks go in the personal library unless libraryId names another.`,
  update_prompt_from_code: `Replace a prompt's whole composition from blocks/v1 code, as saving the app's Code view does: every field sent is applied, not a partial change. An id that is this prompt's own embedded block edits that block in place. ${CHAT_BLOCKS_CODE} A Markdown document has no composition: use update_prompt for one.`,
  copy_prompt:
    'Copy a prompt, with its expected outputs and attachments, into folderId; a Dynamic prompt keeps the same blocks. Notes are not copied; rating and favorite reset. name defaults to "<name> (copy)".',
  archive_prompt:
    'Archive a prompt: hidden from the prompt list, not deleted, history kept, restorable. Prefer this to delete_prompt when it may be needed again.',
  resolve_prompt:
    "Get a prompt's finished text. A Dynamic prompt is composed from its blocks' current text (archived blocks still count and are listed in `archived`); a static one returns its saved text. A deleted block shows as [Block removed: <name>] and is listed in `removed`; a block whose library is hidden or out of reach shows as [Block unavailable] and is listed in `unavailable`. `unresolved` lists unknown variables. Runtime variables ask for a value each time: while any is unanswered there is no text, only `needsInput` (each name, hasDefault, default, and for a list choices, choicesOnly and any choiceLabels) and a `message`. Ask the person, then call again with the same id and `values` (name to text), or `useDefaults: true` to accept every default not given; never use a default silently. Values (never labels) go in as given, and a choicesOnly value outside its choices is refused. For several inputs, make one call per input. Over the prompt's character limit, `charLimit` and a `warning` are added; the text is still whole. A Markdown document comes back exactly as stored, with format and filename, and never asks for values. A Skill comes back as its finished SKILL.md, with `skill.problems`.",
  get_prompt_set:
    'Get a prompt set: its steps in order (promptId, name, kind; missing, archived or unavailable marks one that does not run as usual) and howToRun. Run it by resolving each step with resolve_prompt, in order.',
  create_prompt_set:
    'Save a prompt set: prompts to run in order, by id. It goes in the personal library unless libraryId names another; its prompts must be in that library.',
  update_prompt_set:
    'Change a prompt set. Only the fields you send change; promptIds or steps replace the list.',
  save_skill:
    'Save a Skill from its whole SKILL.md: --- front matter with name and description (what it does and when to use it), then the instructions. A bad name is fixed and reported in `fixes`; a missing description is refused. Use this, not create_prompt, to save a Skill.',
  update_skill:
    'Replace the text of a Skill saved with save_skill, from its whole SKILL.md, made from what get_skill gives. One that was saved to a folder has its variables filled in and lacks the hidden comments: carry over only what was changed there. A new version is recorded. A Skill built from blocks is refused.',
  get_skill: "Get a Skill's SKILL.md exactly as saved, with its files and warnings.",
  create_folder:
    'Create a folder; parentId null for a top-level one. It goes in the personal library unless libraryId names another, and a parent must be in the same library.',
  rename_folder: 'Rename a folder and/or move it under another parent folder.',
  delete_folder:
    'Delete a folder. It must be empty (no subfolders, blocks or prompts) unless recursive is true, which deletes everything in it too.',
  move_block_to_folder: 'Move a block into a folder, or out of every folder with folderId null.',
  move_prompt_to_folder: 'Move a prompt into a folder, or out of every folder with folderId null.',
  move_items_to_folder:
    'Move many blocks or many prompts into one folder in one call (folderId null for none): itemType "block" or "prompt", and their ids; call once per kind. Use it instead of moving items one by one. An item in a library that refuses changes is named in `refused` and the rest still move; at the hourly change limit it stops and lists the rest in `notTried`.',
  move_to_library:
    'Move a block or a prompt to another library (ids from list_libraries) with its history, notes, expected outputs and attachments; its favorite resets. folderId files it in a folder of that library; leave it out for none. A prompt in a team library can only use blocks from that library, so a prompt using blocks from elsewhere is refused with them named; call again with includeBlocks: true to move them too (prompts only). A block used by a prompt in another library is refused the same way. An embedded block only moves with its prompt. Both libraries must allow changes.',
  list_variables:
    'List every variable (used as {{name}} in blocks and prompts) with id, name, value, description, runtime, hasDefault, hasChoices, choices, choiceLabels, choicesOnly, libraryId and usedBy. runtime: true asks for the value each time the prompt is filled in; `value` is then the default, used only when hasDefault. hasChoices means the value is picked from `choices`, choicesOnly allows only those, and choiceLabels are their labels in the same order. usedBy lists every block, prompt and document that uses the variable (entityType, id, name, libraryId, archived; a prompt\'s kind; viaBlocks for a Dynamic prompt that uses it through its blocks). Use it to answer "where is this variable used?".',
  create_variable:
    'Create a variable, used as {{name}} in blocks and prompts (the name may have spaces; a value may use other variables). runtime: true asks for its value each time, and hasDefault: true offers `value` as the default; both are false by default (a fixed value). For a list, send hasChoices: true and choices (in order; trimmed, blanks and repeats dropped), optional choiceLabels (same order, shown only), and choicesOnly: true to allow only those. With a list, a default must be one of choices.',
  update_variable:
    'Change a variable: name (texts keep the old one: search for {{old name}} and change it there, too), value, description, runtime, hasDefault, hasChoices, choices, choiceLabels, choicesOnly. Without choiceLabels each value keeps its label. With a list, a default must be one of choices. Switching runtime keeps the value; turning hasChoices off keeps choices.',
  delete_variable:
    'Delete a variable. Any {{name}} left in blocks or prompts then shows as an undefined variable.',
  list_versions:
    'List the saved versions of a block or prompt, newest first, each with its full content: to see how it changed or recover earlier text.',
  create_note: 'Add a timestamped note to a block or prompt, such as test results or usage notes.',
  update_note: "Change a note's content and/or author.",
  list_expected_outputs:
    'List the expected outputs (saved example answers) on a block or prompt, newest first. They are only ever added or deleted, never edited.',
  create_expected_output:
    'Save an expected output (an AI answer kept as an example) on a block or prompt, with the AI tool and model that wrote it.',
  search:
    'Search blocks, prompts and variables in every library. Each result has entityType, libraryId and matchedIn (which field matched: name, description, content, tags, note, expected_output or value; a match in a note or expected output returns its block or prompt). Use it instead of list_blocks or list_prompts to find something. No query and no filters returns everything, paged by limit and offset. Archived items come only with includeArchived: true. Blocks and variables carry usedBy. unresolvedVariables: true returns only blocks and prompts with a {{variable}} their library does not define, each listing them in unresolvedVariables (a Dynamic prompt is checked in its composed text); false returns only those without; either value returns no variables. A Markdown document is a prompt with format "markdown" (always saveMode "static").',
  get_settings:
    "Get the app's settings (theme, spellcheck, App Lock, connected-app access, home screen and more). Read-only: settings change in the app.",
}

export function chatToolDescription({
  name,
  description,
}: Pick<LibraryTool, 'name' | 'description'>): string {
  const own: string | undefined = CHAT_TOOL_DESCRIPTIONS[name as LibraryToolName]
  return own ?? withoutOutsideSentences(description)
}

function withoutOutsideSentences(description: string): string {
  const kept = OUTSIDE_SENTENCES.reduce(
    (text, sentence) => text.replaceAll(sentence, ''),
    description,
  )
  return kept.replace(/\s{2,}/g, ' ').trim()
}
