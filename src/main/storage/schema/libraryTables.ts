/**
 * The library itself: items with their history, settings, libraries and this computer.
 * Texts that people write are stored encrypted; names, tags and times are not.
 */

import type { Index, Table } from './table.ts'

/**
 * Each definition must start with the column's name and a space, as the name is cut off there to
 * see whether a file has the column. One added later as NOT NULL needs a default for the rows
 * already stored, as `copied` has under 28. `blocks` refers to `folders` before that table is
 * made, which SQLite allows, since it looks for the parent when rows are written. While foreign
 * keys are enforced, a folder still referred to can't be deleted, and versions of blocks and
 * prompts go with their item; `prompt_files` and `prompt_file_versions` declare no reference, so
 * no cascade clears them.
 */
export const LIBRARY_TABLES: readonly Table[] = [
  {
    name: 'blocks',
    columns: {
      1: [
        'id TEXT PRIMARY KEY',
        "workspace_id TEXT NOT NULL DEFAULT 'local'",
        'type TEXT NOT NULL',
        'name TEXT NOT NULL',
        'content TEXT NOT NULL', // encrypted
        'author TEXT',
        'icon TEXT',
        'icon_image BLOB',
        'created_at TEXT NOT NULL',
        'updated_at TEXT NOT NULL',
        'folder_id TEXT REFERENCES folders (id)',
        'include_name INTEGER NOT NULL DEFAULT 0',
        'include_type INTEGER NOT NULL DEFAULT 0',
        "tags TEXT NOT NULL DEFAULT '[]'",
        'archived_at TEXT',
        'rating INTEGER',
        'favorite INTEGER NOT NULL DEFAULT 0',
      ],
      5: ['scoped_to_prompt_id TEXT'],
      10: ['updated_by TEXT', 'updated_via TEXT', 'deleted_at TEXT', 'deleted_by TEXT'],
    },
  },
  {
    name: 'block_versions',
    columns: {
      1: [
        'id TEXT PRIMARY KEY',
        'block_id TEXT NOT NULL REFERENCES blocks (id) ON DELETE CASCADE',
        'name TEXT NOT NULL',
        'type TEXT NOT NULL',
        'content TEXT NOT NULL', // encrypted
        "tags TEXT NOT NULL DEFAULT '[]'",
        'include_name INTEGER NOT NULL DEFAULT 0',
        'include_type INTEGER NOT NULL DEFAULT 0',
        'created_at TEXT NOT NULL',
      ],
      9: ['ai_run_id TEXT', 'ai_provider TEXT', 'ai_model TEXT'],
      10: ['author_id TEXT', 'via TEXT'],
      28: ['copied INTEGER NOT NULL DEFAULT 0'],
    },
  },
  {
    name: 'prompts',
    columns: {
      1: [
        'id TEXT PRIMARY KEY',
        "workspace_id TEXT NOT NULL DEFAULT 'local'",
        'name TEXT NOT NULL',
        "description TEXT NOT NULL DEFAULT ''",
        'prompt_type TEXT NOT NULL',
        "tags TEXT NOT NULL DEFAULT '[]'",
        'save_mode TEXT NOT NULL',
        'static_text TEXT', // encrypted
        'block_ids TEXT',
        'created_at TEXT NOT NULL',
        'updated_at TEXT NOT NULL',
        'folder_id TEXT REFERENCES folders (id)',
        'archived_at TEXT',
        'max_char_count INTEGER',
        'rating INTEGER',
        'favorite INTEGER NOT NULL DEFAULT 0',
      ],
      10: ['updated_by TEXT', 'updated_via TEXT', 'deleted_at TEXT', 'deleted_by TEXT'],
      21: ["format TEXT NOT NULL DEFAULT 'standard'"],
      33: ['skill TEXT'], // encrypted
      39: ['prompt_ids TEXT'],
      42: ['category TEXT'],
    },
  },
  {
    name: 'prompt_versions',
    columns: {
      1: [
        'id TEXT PRIMARY KEY',
        'prompt_id TEXT NOT NULL REFERENCES prompts (id) ON DELETE CASCADE',
        'name TEXT NOT NULL',
        'prompt_type TEXT NOT NULL',
        'save_mode TEXT NOT NULL',
        'static_text TEXT', // encrypted
        'block_ids TEXT',
        "tags TEXT NOT NULL DEFAULT '[]'",
        'created_at TEXT NOT NULL',
      ],
      7: ['embedded_blocks TEXT'], // encrypted
      9: ['ai_run_id TEXT', 'ai_provider TEXT', 'ai_model TEXT'],
      10: ['author_id TEXT', 'via TEXT'],
      28: ['copied INTEGER NOT NULL DEFAULT 0'],
      33: ['skill TEXT'], // encrypted
      34: ['files TEXT'], // encrypted
      39: ['prompt_ids TEXT'],
      42: ['category TEXT'],
    },
  },
  {
    name: 'folders',
    columns: {
      1: [
        'id TEXT PRIMARY KEY',
        "workspace_id TEXT NOT NULL DEFAULT 'local'",
        'name TEXT NOT NULL',
        'parent_id TEXT REFERENCES folders (id)',
        'created_at TEXT NOT NULL',
        'updated_at TEXT NOT NULL',
      ],
      10: ['updated_by TEXT', 'updated_via TEXT'],
    },
  },
  {
    name: 'variables',
    columns: {
      1: [
        'id TEXT PRIMARY KEY',
        "workspace_id TEXT NOT NULL DEFAULT 'local'",
        'name TEXT NOT NULL',
        'value TEXT NOT NULL', // encrypted
        'created_at TEXT NOT NULL',
        'updated_at TEXT NOT NULL',
        "description TEXT NOT NULL DEFAULT ''",
      ],
      10: ['updated_by TEXT', 'updated_via TEXT'],
      19: ['runtime INTEGER NOT NULL DEFAULT 0', 'has_default INTEGER NOT NULL DEFAULT 0'],
      26: [
        'has_choices INTEGER NOT NULL DEFAULT 0',
        "choices TEXT NOT NULL DEFAULT ''", // encrypted
        'choices_only INTEGER NOT NULL DEFAULT 0',
      ],
      38: ["choice_labels TEXT NOT NULL DEFAULT ''"], // encrypted
    },
  },
  {
    name: 'notes',
    columns: {
      1: [
        'id TEXT PRIMARY KEY',
        "workspace_id TEXT NOT NULL DEFAULT 'local'",
        'entity_type TEXT NOT NULL',
        'entity_id TEXT NOT NULL',
        'author TEXT',
        'content TEXT NOT NULL', // encrypted
        'created_at TEXT NOT NULL',
        'updated_at TEXT NOT NULL',
      ],
      10: ['updated_by TEXT', 'updated_via TEXT'],
    },
  },
  {
    name: 'expected_outputs',
    columns: {
      1: [
        'id TEXT PRIMARY KEY',
        "workspace_id TEXT NOT NULL DEFAULT 'local'",
        'entity_type TEXT NOT NULL',
        'entity_id TEXT NOT NULL',
        "content TEXT NOT NULL DEFAULT ''", // encrypted
        "ai_tool TEXT NOT NULL DEFAULT ''",
        "ai_model TEXT NOT NULL DEFAULT ''",
        'attachment_filename TEXT',
        'attachment_mime TEXT',
        'attachment_size INTEGER',
        'attachment_path TEXT',
        'created_at TEXT NOT NULL',
      ],
      10: ['updated_by TEXT', 'updated_via TEXT'],
    },
  },
  {
    name: 'prompt_files',
    columns: {
      34: [
        'id TEXT PRIMARY KEY',
        'workspace_id TEXT NOT NULL',
        'prompt_id TEXT NOT NULL',
        'path TEXT NOT NULL',
        "kind TEXT NOT NULL CHECK (kind IN ('text', 'link'))",
        'content TEXT', // encrypted
        'linked_prompt_id TEXT',
        'bytes INTEGER NOT NULL DEFAULT 0',
        'created_at TEXT NOT NULL',
        'updated_at TEXT NOT NULL',
        'updated_by TEXT',
        'updated_via TEXT',
      ],
    },
  },
  {
    name: 'prompt_file_versions',
    columns: {
      34: [
        'id TEXT PRIMARY KEY',
        'file_id TEXT NOT NULL',
        'prompt_id TEXT NOT NULL',
        'workspace_id TEXT NOT NULL',
        'content TEXT NOT NULL', // encrypted
        'bytes INTEGER NOT NULL DEFAULT 0',
        'created_at TEXT NOT NULL',
        'author_id TEXT',
        'via TEXT',
      ],
      35: ['copied INTEGER NOT NULL DEFAULT 0'],
    },
  },
  {
    name: 'settings',
    columns: {
      1: ['key TEXT PRIMARY KEY', 'value TEXT NOT NULL'],
    },
  },
  {
    name: 'libraries',
    columns: {
      10: [
        'id TEXT PRIMARY KEY',
        'name TEXT NOT NULL',
        "kind TEXT NOT NULL CHECK (kind IN ('personal', 'team'))",
        'location TEXT',
        "role TEXT NOT NULL CHECK (role IN ('owner', 'editor', 'reader'))",
        'created_by TEXT',
        'connected INTEGER NOT NULL DEFAULT 1',
        "ai_app_access TEXT NOT NULL CHECK (ai_app_access IN ('full', 'read-only', 'off'))",
        'attachment_max_bytes INTEGER NOT NULL',
        'ai_app_changes_per_hour INTEGER',
        'created_at TEXT NOT NULL',
        'updated_at TEXT NOT NULL',
      ],
    },
  },
  {
    name: 'this_device',
    columns: {
      10: [
        'singleton INTEGER PRIMARY KEY CHECK (singleton = 1)',
        'device_id TEXT NOT NULL',
        'display_name TEXT',
        'created_at TEXT NOT NULL',
      ],
      13: ['device_name TEXT'],
    },
  },
  {
    name: 'identity_state',
    columns: {
      10: [
        'singleton INTEGER PRIMARY KEY CHECK (singleton = 1)',
        'created_at TEXT NOT NULL',
        'first_need TEXT NOT NULL',
        'kit_confirmed_at TEXT',
      ],
    },
  },
  {
    name: 'item_ratings',
    primaryKey: 'entity_type, entity_id, member_id',
    columns: {
      10: [
        'library_id TEXT NOT NULL',
        'entity_type TEXT NOT NULL',
        'entity_id TEXT NOT NULL',
        'member_id TEXT NOT NULL',
        'rating INTEGER NOT NULL CHECK (rating BETWEEN 1 AND 5)',
        'updated_at TEXT NOT NULL',
      ],
    },
  },
  {
    name: 'ai_app_changes',
    primaryKey: 'library_id, hour',
    columns: {
      10: ['library_id TEXT NOT NULL', 'hour TEXT NOT NULL', 'count INTEGER NOT NULL'],
    },
  },
  {
    name: 'deleted_libraries',
    columns: {
      18: [
        'library_id TEXT PRIMARY KEY',
        'library_name TEXT NOT NULL',
        'deleted_by TEXT NOT NULL',
        'by_me INTEGER NOT NULL DEFAULT 0',
        'deleted_at TEXT NOT NULL',
      ],
    },
  },
]

/**
 * The condition on `idx_libraries_one_personal` leaves team libraries out of the unique index: a
 * second personal library fails to insert, while teams may be many. SQLite uses a partial index
 * just for queries whose own WHERE implies its condition, so a list of blocks that doesn't ask for
 * `scoped_to_prompt_id IS NULL` gets nothing from `list_changes_blocks_order`. Names are shared by
 * the whole database, and a name already taken is skipped without an error. An index may come long
 * after its table: the version tables date from 1, and their indexes by item and time from 16.
 */
export const LIBRARY_INDEXES: readonly Index[] = [
  {
    name: 'idx_libraries_one_personal',
    since: 10,
    on: "libraries (kind) WHERE kind = 'personal'",
    unique: true,
  },
  { name: 'idx_block_versions_block', since: 16, on: 'block_versions (block_id, created_at)' },
  { name: 'idx_prompt_versions_prompt', since: 16, on: 'prompt_versions (prompt_id, created_at)' },
  {
    name: 'list_changes_blocks_order',
    since: 31,
    on: 'blocks (workspace_id, created_at, archived_at, deleted_at, id) WHERE scoped_to_prompt_id IS NULL',
  },
  { name: 'idx_prompt_files_prompt', since: 34, on: 'prompt_files (prompt_id)' },
  { name: 'idx_prompt_files_workspace', since: 34, on: 'prompt_files (workspace_id)' },
  {
    name: 'idx_prompt_files_linked',
    since: 34,
    on: 'prompt_files (linked_prompt_id) WHERE linked_prompt_id IS NOT NULL',
  },
  {
    name: 'idx_prompt_file_versions_file',
    since: 34,
    on: 'prompt_file_versions (file_id, created_at)',
  },
  { name: 'idx_prompt_file_versions_prompt', since: 34, on: 'prompt_file_versions (prompt_id)' },
]
