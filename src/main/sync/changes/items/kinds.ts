/**
 * What of each kind of item travels. Capture, checks, apply and versions all read these tables;
 * the triggers of storage/schema/syncCapture.ts watch the same columns.
 */

/** As JSON has them; a blob is base64 text there. With "?" it may be null. */
export type ColumnType = 'text' | 'text?' | 'int' | 'int?' | 'blob?'
type Columns = Readonly<Record<string, ColumnType>>

export type Kind = {
  table: string
  /** As they travel. */
  columns: Columns
  /** Plain in a payload, under this computer's own key in a row. */
  encrypted: readonly string[]
  /** A deleted row stays, with its time in `deleted_at`; other kinds' rows are removed. */
  tombstone?: true
  /** A change of these makes a version. */
  versioned?: readonly string[]
  /** For columns that computers with an older version leave out. */
  defaults?: Readonly<Record<string, string | number | null>>
  /** Others that they leave out: in these the row here keeps what it has. */
  kept?: readonly string[]
  /** The column that says in which folder the item lies. */
  folder?: string
}

const TIMES = { created_at: 'text', updated_at: 'text' } as const

export const KINDS = {
  block: {
    table: 'blocks',
    columns: {
      type: 'text',
      name: 'text',
      content: 'text',
      author: 'text?',
      icon: 'text?',
      icon_image: 'blob?',
      ...TIMES,
      folder_id: 'text?',
      include_name: 'int',
      include_type: 'int',
      tags: 'text',
      archived_at: 'text?',
      scoped_to_prompt_id: 'text?',
      deleted_at: 'text?',
    },
    encrypted: ['content'],
    tombstone: true,
    versioned: ['name', 'type', 'content', 'tags'],
    folder: 'folder_id',
  },
  prompt: {
    table: 'prompts',
    columns: {
      name: 'text',
      description: 'text',
      prompt_type: 'text',
      category: 'text?',
      tags: 'text',
      save_mode: 'text',
      format: 'text',
      static_text: 'text?',
      block_ids: 'text?',
      prompt_ids: 'text?',
      skill: 'text?',
      ...TIMES,
      folder_id: 'text?',
      archived_at: 'text?',
      max_char_count: 'int?',
      deleted_at: 'text?',
    },
    encrypted: ['static_text', 'skill'],
    tombstone: true,
    versioned: [
      'name',
      'prompt_type',
      'category',
      'save_mode',
      'static_text',
      'block_ids',
      'prompt_ids',
      'skill',
      'tags',
    ],
    defaults: { format: 'standard' },
    kept: ['skill', 'prompt_ids', 'category'],
    folder: 'folder_id',
  },
  folder: {
    table: 'folders',
    columns: { name: 'text', parent_id: 'text?', ...TIMES },
    encrypted: [],
    folder: 'parent_id',
  },
  variable: {
    table: 'variables',
    columns: {
      name: 'text',
      value: 'text',
      description: 'text',
      runtime: 'int',
      has_default: 'int',
      has_choices: 'int',
      choices: 'text',
      choice_labels: 'text',
      choices_only: 'int',
      ...TIMES,
    },
    encrypted: ['value', 'choices', 'choice_labels'],
    defaults: {
      runtime: 0,
      has_default: 0,
      has_choices: 0,
      choices: '',
      choices_only: 0,
    },
    kept: ['choice_labels'],
  },
  note: {
    table: 'notes',
    columns: {
      entity_type: 'text',
      entity_id: 'text',
      author: 'text?',
      content: 'text',
      ...TIMES,
    },
    encrypted: ['content'],
  },
  expectedOutput: {
    table: 'expected_outputs',
    columns: {
      entity_type: 'text',
      entity_id: 'text',
      content: 'text',
      ai_tool: 'text',
      ai_model: 'text',
      attachment_filename: 'text?',
      attachment_mime: 'text?',
      attachment_size: 'int?',
      created_at: 'text',
    },
    encrypted: ['content'],
  },
  skillFile: {
    table: 'prompt_files',
    columns: {
      prompt_id: 'text',
      path: 'text',
      kind: 'text',
      content: 'text?',
      linked_prompt_id: 'text?',
      bytes: 'int',
      ...TIMES,
    },
    encrypted: ['content'],
    defaults: { content: null, linked_prompt_id: null },
  },
} as const satisfies Record<string, Kind>

/** The kind of the items in a table; undefined for a table whose rows don't travel so. */
export function kindIn(table: string): keyof typeof KINDS | undefined {
  const kinds = Object.keys(KINDS) as (keyof typeof KINDS)[]
  return kinds.find((kind) => KINDS[kind].table === table)
}

export function isItemKind(kind: string): kind is keyof typeof KINDS {
  return Object.hasOwn(KINDS, kind)
}

export type VersionKind = {
  itemKind: 'block' | 'prompt'
  table: string
  parent: string
  columns: Columns
  encrypted: readonly string[]
  /** By these a version is told to be the one that was made here from the same save. */
  compared: readonly string[]
}

/** The history of items, which travels in the personal library only. */
export const VERSIONS = {
  block: {
    itemKind: 'block',
    table: 'block_versions',
    parent: 'block_id',
    columns: {
      name: 'text',
      type: 'text',
      content: 'text',
      tags: 'text',
      include_name: 'int',
      include_type: 'int',
      created_at: 'text',
    },
    encrypted: ['content'],
    compared: ['name', 'type', 'content', 'tags'],
  },
  prompt: {
    itemKind: 'prompt',
    table: 'prompt_versions',
    parent: 'prompt_id',
    columns: {
      name: 'text',
      prompt_type: 'text',
      category: 'text?',
      save_mode: 'text',
      static_text: 'text?',
      block_ids: 'text?',
      prompt_ids: 'text?',
      tags: 'text',
      skill: 'text?',
      files: 'text?',
      embedded_blocks: 'text?',
      created_at: 'text',
    },
    encrypted: ['static_text', 'skill', 'files', 'embedded_blocks'],
    compared: [
      'name',
      'prompt_type',
      'save_mode',
      'static_text',
      'block_ids',
      'prompt_ids',
      'skill',
      'tags',
    ],
  },
  promptFile: {
    itemKind: 'prompt',
    table: 'prompt_file_versions',
    parent: 'prompt_id',
    columns: { file_id: 'text', content: 'text', bytes: 'int', created_at: 'text' },
    encrypted: ['content'],
    compared: [],
  },
} as const satisfies Record<string, VersionKind>

export function isVersionKind(kind: unknown): kind is keyof typeof VERSIONS {
  return typeof kind === 'string' && Object.hasOwn(VERSIONS, kind)
}

/** The columns that name other items. */
export const ID_COLUMNS = [
  'folder_id',
  'parent_id',
  'scoped_to_prompt_id',
  'entity_id',
  'prompt_id',
  'linked_prompt_id',
] as const

/**
 * Who made a change is known from the signature of its line. A payload that claims it too is
 * refused, so that no reader ever comes to trust one.
 */
export const IDENTITY_KEYS: ReadonlySet<string> = new Set([
  'memberId',
  'member_id',
  'personId',
  'person_id',
  'deviceId',
  'device_id',
  'updated_by',
  'deleted_by',
  'author_id',
])
