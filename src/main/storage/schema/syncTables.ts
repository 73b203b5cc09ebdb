/**
 * What this computer knows of each library's shared folder. Every table but the guard
 * names the library, so that all of it can be found and removed by that id.
 */

import type { Index, Table } from './table.ts'

/**
 * The numbers under `columns` are schema versions: the lowest creates the table, later ones add to
 * it, as 27 adds `seed` to `sync_item_clock`. A column added later is nullable or has a default,
 * since SQLite can't add a NOT NULL column without one. A new table joins `SYNC_STATE_TABLES`
 * unless it is excluded there by name, so it needs a `library_id`. The key of `sync_item_clock` is
 * what the upserts of the part triggers conflict on. The CHECK holds `sync_guard` to one row, and
 * AUTOINCREMENT keeps outbox ids rising even after the table is emptied.
 */
export const SYNC_TABLES: readonly Table[] = [
  {
    name: 'sync_libraries',
    columns: {
      11: [
        'library_id TEXT PRIMARY KEY',
        'sync_id TEXT NOT NULL UNIQUE',
        'library_json BLOB',
        'head_version INTEGER NOT NULL DEFAULT 0',
        'head_hash TEXT',
        'member_id TEXT',
        'seq INTEGER NOT NULL DEFAULT 0',
        "prev_hash TEXT NOT NULL DEFAULT '0000000000000000000000000000000000000000000000000000000000000000'",
        'page TEXT',
        'acked_epoch INTEGER NOT NULL DEFAULT 0',
        'last_seen_ts TEXT',
        'stopped TEXT',
        'pending_request BLOB',
        'created_at TEXT NOT NULL',
        'updated_at TEXT NOT NULL',
      ],
      16: ['reemit INTEGER NOT NULL DEFAULT 0'],
      28: ['mirror_sent INTEGER NOT NULL DEFAULT 0'],
      35: ['skill_files_seen INTEGER NOT NULL DEFAULT 0'],
      37: ['reported_version TEXT', 'reporting_since TEXT'],
    },
  },
  {
    name: 'sync_records',
    primaryKey: 'library_id, hash',
    columns: {
      11: [
        'library_id TEXT NOT NULL',
        'hash TEXT NOT NULL',
        'version INTEGER NOT NULL',
        'bytes BLOB NOT NULL',
        'position INTEGER',
        'intent TEXT',
      ],
    },
  },
  {
    name: 'sync_epoch_keys',
    primaryKey: 'library_id, epoch',
    columns: {
      11: ['library_id TEXT NOT NULL', 'epoch INTEGER NOT NULL', 'key TEXT NOT NULL'], // encrypted: key
    },
  },
  {
    name: 'sync_signed',
    primaryKey: 'library_id, seq',
    columns: {
      11: [
        'library_id TEXT NOT NULL',
        'seq INTEGER NOT NULL',
        's TEXT NOT NULL',
        'prev TEXT NOT NULL',
        'page TEXT NOT NULL',
      ],
      12: ['kind TEXT', 'item_id TEXT'],
    },
  },
  {
    name: 'sync_own_pages',
    primaryKey: 'library_id, page',
    columns: {
      11: ['library_id TEXT NOT NULL', 'page TEXT NOT NULL', 'bytes BLOB NOT NULL'],
    },
  },
  {
    name: 'sync_applied',
    primaryKey: 'library_id, device_id',
    columns: {
      11: [
        'library_id TEXT NOT NULL',
        'device_id TEXT NOT NULL',
        'last_seq INTEGER NOT NULL',
        'last_hash TEXT',
      ],
      12: ['max_epoch INTEGER NOT NULL DEFAULT 0'],
      37: ['last_ts TEXT'],
    },
  },
  {
    name: 'sync_applied_changes',
    primaryKey: 'library_id, device_id, seq',
    columns: {
      11: [
        'library_id TEXT NOT NULL',
        'device_id TEXT NOT NULL',
        'seq INTEGER NOT NULL',
        's_hash TEXT NOT NULL',
      ],
    },
  },
  {
    name: 'sync_issues',
    primaryKey: 'library_id, code, key',
    columns: {
      11: [
        'library_id TEXT NOT NULL',
        'code TEXT NOT NULL',
        'key TEXT NOT NULL',
        'message TEXT NOT NULL',
        'detail TEXT',
        'first_seen TEXT NOT NULL',
        'last_seen TEXT NOT NULL',
      ],
    },
  },
  {
    name: 'sync_gaps',
    primaryKey: 'library_id, device_id',
    columns: {
      11: [
        'library_id TEXT NOT NULL',
        'device_id TEXT NOT NULL',
        'seq INTEGER NOT NULL',
        'first_seen TEXT NOT NULL',
      ],
    },
  },
  {
    name: 'sync_page_cache',
    primaryKey: 'library_id, path',
    columns: {
      11: ['library_id TEXT NOT NULL', 'path TEXT NOT NULL', 'tag TEXT NOT NULL'],
    },
  },
  {
    name: 'sync_declined',
    primaryKey: 'library_id, device_id',
    columns: {
      11: ['library_id TEXT NOT NULL', 'device_id TEXT NOT NULL'],
    },
  },
  {
    name: 'sync_item_clock',
    primaryKey: 'library_id, kind, item_id',
    columns: {
      12: [
        'library_id TEXT NOT NULL',
        'kind TEXT NOT NULL',
        'item_id TEXT NOT NULL',
        'ts TEXT NOT NULL',
        'device_id TEXT NOT NULL',
        'row_hash TEXT',
      ],
      27: ['seed INTEGER NOT NULL DEFAULT 0'],
    },
  },
  {
    name: 'sync_device_names',
    primaryKey: 'library_id, device_id',
    columns: {
      14: ['library_id TEXT NOT NULL', 'device_id TEXT NOT NULL', 'name TEXT', 'ts TEXT NOT NULL'],
    },
  },
  {
    name: 'sync_device_versions',
    primaryKey: 'library_id, device_id',
    columns: {
      37: [
        'library_id TEXT NOT NULL',
        'device_id TEXT NOT NULL',
        'app_version TEXT NOT NULL',
        'reported_at TEXT NOT NULL',
      ],
    },
  },
  {
    name: 'sync_early_ratings',
    primaryKey: 'library_id, entity_id, member_id',
    columns: {
      14: [
        'library_id TEXT NOT NULL',
        'entity_id TEXT NOT NULL',
        'member_id TEXT NOT NULL',
        'rating INTEGER NOT NULL CHECK (rating BETWEEN 1 AND 5)',
        'ts TEXT NOT NULL',
      ],
    },
  },
  {
    name: 'sync_early_favorites',
    primaryKey: 'library_id, entity_id',
    columns: {
      28: [
        'library_id TEXT NOT NULL',
        'entity_id TEXT NOT NULL',
        'favorite INTEGER NOT NULL',
        'ts TEXT NOT NULL',
      ],
    },
  },
  {
    name: 'sync_early_folders',
    primaryKey: 'library_id, kind, item_id',
    columns: {
      29: [
        'library_id TEXT NOT NULL',
        'kind TEXT NOT NULL',
        'item_id TEXT NOT NULL',
        'folder_id TEXT NOT NULL',
      ],
    },
  },
  {
    name: 'sync_early_versions',
    primaryKey: 'library_id, version_id',
    columns: {
      29: [
        'library_id TEXT NOT NULL',
        'version_id TEXT NOT NULL',
        'item_id TEXT NOT NULL',
        'device_id TEXT NOT NULL',
        'payload TEXT NOT NULL', // encrypted
      ],
    },
  },
  {
    name: 'sync_early_files',
    primaryKey: 'library_id, file_id',
    columns: {
      35: [
        'library_id TEXT NOT NULL',
        'file_id TEXT NOT NULL',
        'prompt_id TEXT NOT NULL',
        'linked_prompt_id TEXT',
        'device_id TEXT NOT NULL',
        'ts TEXT NOT NULL',
        'meta TEXT NOT NULL',
        'payload TEXT NOT NULL', // encrypted
      ],
    },
  },
  {
    name: 'sync_file_paths',
    primaryKey: 'library_id, file_id',
    columns: {
      35: [
        'library_id TEXT NOT NULL',
        'file_id TEXT NOT NULL',
        'intended_path TEXT NOT NULL',
        'effective_path TEXT NOT NULL',
      ],
    },
  },
  {
    name: 'sync_refused_live',
    primaryKey: 'library_id, device_id, seq',
    columns: {
      15: [
        'library_id TEXT NOT NULL',
        'device_id TEXT NOT NULL',
        'seq INTEGER NOT NULL',
        'line TEXT NOT NULL',
      ],
      17: ['path TEXT', 's_hash TEXT', 'judged_head TEXT'],
    },
  },
  {
    name: 'sync_outbox',
    columns: {
      12: [
        'id INTEGER PRIMARY KEY AUTOINCREMENT',
        'library_id TEXT NOT NULL',
        'kind TEXT NOT NULL',
        'item_id TEXT NOT NULL',
        'op TEXT NOT NULL',
        'created_at TEXT NOT NULL',
      ],
    },
  },
  {
    name: 'sync_guard',
    columns: {
      12: [
        'singleton INTEGER PRIMARY KEY CHECK (singleton = 1)',
        'applying INTEGER NOT NULL DEFAULT 0',
      ],
    },
  },
]

/** What this computer keeps about a shared library, by `library_id`: all of it goes with the library. */
export const SYNC_STATE_TABLES = SYNC_TABLES.map((table) => table.name).filter(
  (name) => name !== 'sync_outbox' && name !== 'sync_guard',
)

/**
 * `since` can't be lower than the version that brings the indexed columns. These serve lookups
 * that the primary keys can't: `sync_records` is keyed by hash within a library, so reading by
 * `position` needs its own index, and the outbox is keyed by `id` alone, so one library's rows in
 * order of noting need `(library_id, id)`. The last index leaves out files without a linked
 * prompt; SQLite can still use it for `linked_prompt_id = ?`, because an equality never matches
 * NULL.
 */
export const SYNC_INDEXES: readonly Index[] = [
  { name: 'idx_sync_records_chain', since: 11, on: 'sync_records (library_id, position)' },
  { name: 'idx_sync_outbox_library', since: 12, on: 'sync_outbox (library_id, id)' },
  {
    name: 'sync_early_folders_folder',
    since: 29,
    on: 'sync_early_folders (library_id, folder_id)',
  },
  { name: 'sync_early_versions_item', since: 29, on: 'sync_early_versions (library_id, item_id)' },
  { name: 'sync_early_files_prompt', since: 35, on: 'sync_early_files (library_id, prompt_id)' },
  {
    name: 'sync_early_files_linked',
    since: 35,
    on: 'sync_early_files (library_id, linked_prompt_id) WHERE linked_prompt_id IS NOT NULL',
  },
]
