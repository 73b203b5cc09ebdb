// Texts that several tools tell models.

/** Told to outside AI apps only. Our chat takes these sentences out by their exact words. */
export const LIBRARY_ACCESS_NOTE =
  'Each library sets what connected apps may do in it: a team library can be read-only for AI apps (writes to it are refused) or hidden from them entirely (it does not appear at all).'
export const FULL_ACCESS = 'Requires Full access in Brindlewick.'
/** The pane is named by an older title here: two texts must agree to the letter. */
export const FULL_ACCESS_IN_SETTINGS =
  'Requires Full access in Brindlewick (Settings → Connected apps).'
export const FULL_EXTERNAL_ACCESS = 'Requires Full external API access.'

export const OUTSIDE_SENTENCES = [
  LIBRARY_ACCESS_NOTE,
  FULL_ACCESS,
  FULL_ACCESS_IN_SETTINGS,
  FULL_EXTERNAL_ACCESS,
] as const

export const LIST_LIBRARY_NOTE = ` Every item carries a \`libraryId\` — the library it lives in (see list_libraries). ${LIBRARY_ACCESS_NOTE}`

export const LIBRARY_ID_TEXT =
  'Id of the library to create this in (from list_libraries). Omit for the personal library. Refused if the library is read-only or hidden for AI apps.'

export const CATEGORY_NOTE =
  'The category: a label such as User Prompt or System Prompt (get_config lists them), or an empty text for none. It never changes what the item is.'
export const CATEGORY_ALIAS_NOTE =
  'The older name of `category`. "Skill" here makes the prompt a Skill.'
export const KIND_NOTE = 'What a standard prompt is: a prompt or a skill.'

export const PROMPT_FILES_NOTE =
  "A Skill's supporting files: the complete list the Skill should have. Each is { path, text } (a file kept in the Skill) or { path, documentId } (a Markdown document in the library, linked)."

export const MARKDOWN_DOCUMENT_NOTE =
  'A Markdown document is any other `.md` file you want to keep, such as release notes or a guide (save a Skill with save_skill). It is a prompt with `format` "markdown", `saveMode` "static" and the Markdown source in `staticText`. Its text is stored and returned exactly as given: no `{{variable}}` is filled in and no `{{! comment }}` is removed, so a document can safely contain `{{`. Its category can be anything, or none.'

export const BLOCKS_CODE_FORMAT_DESCRIPTION = [
  '`code` is `blocks/v1` JSON text, the format of the Code view of the Build screen\'s canvas: an object whose `brindlewickFormat` is "blocks/v1" and whose `blocks` is a list. Each entry is one of three kinds.',
  "A reference has an `id`: it points at an existing block. `name`, `type`, `content` and `tags` on it are ignored unless the id is this same prompt's own embedded block.",
  'A new shared block has no `id`, `saveToBlocksLibrary` true, and `name`, `type`, `content` and `tags`: it creates a real block of the Blocks library that every prompt can use.',
  'A new embedded block has no `id`, and `saveToBlocksLibrary` left out or false (the default): it creates a block of this prompt only, hidden from the Blocks library, every other prompt and search.',
  "Every entry also takes `includeName` and `includeType` (false when left out), which put the block's name or type as a header into the composed text. They belong to this prompt's use of the block, not to the block: the same block can have its header on in one prompt (or one reference) and off in another.",
  "`saveToBlocksLibrary` on a reference is an instruction: true makes this prompt's own embedded block shared (nothing happens when it already is); false on a block that is already shared is a save error, since nothing tells this call what else uses it.",
  "A block's `content` may hold `{{! ... }}` comments: they are removed only when a prompt is rendered (resolve_prompt), never when it is saved, and read back unchanged in get_prompt and in the Code view.",
  'With `saveMode` "static" the blocks are flattened into a text snapshot when saving; with "dynamic" they stay linked and are composed again from their current content on every resolve_prompt.',
].join(' ')
