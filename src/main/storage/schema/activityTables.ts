/** What happens around the library on this computer: list changes, chats, visited pages, AI runs. */

import type { Index, Table } from './table.ts'

/**
 * AUTOINCREMENT on `seq` matters because recording a change deletes the old row and inserts a new
 * one: were the highest row 7 deleted, a plain INTEGER PRIMARY KEY could hand out 7 again, and a
 * reader who had got as far as 7 would miss the change, while here it becomes 8.
 * `list_change_state` is filled by position with three values, so its columns can't be added to or
 * reordered without changing that insert. Columns under later versions can be null here, since
 * SQLite refuses to add a NOT NULL column without a default. Messages go with their conversation
 * while foreign keys are enforced.
 */
export const ACTIVITY_TABLES: readonly Table[] = [
  {
    name: 'list_changes',
    columns: {
      31: [
        'seq INTEGER PRIMARY KEY AUTOINCREMENT',
        'kind TEXT NOT NULL',
        'entity_id TEXT NOT NULL',
      ],
    },
  },
  {
    name: 'list_change_state',
    columns: {
      31: [
        'singleton INTEGER PRIMARY KEY CHECK (singleton = 1)',
        'db_id TEXT NOT NULL',
        'generation INTEGER NOT NULL',
      ],
    },
  },
  {
    name: 'chat_conversations',
    columns: {
      22: [
        'id TEXT PRIMARY KEY',
        "workspace_id TEXT NOT NULL DEFAULT 'local'",
        'title TEXT NOT NULL', // encrypted
        'provider TEXT NOT NULL',
        'model TEXT NOT NULL',
        'created_at TEXT NOT NULL',
        'updated_at TEXT NOT NULL',
      ],
      24: ['summary TEXT', 'summary_through TEXT', 'summary_at TEXT'], // encrypted: summary
      25: ['skill_id TEXT'],
      32: ['loaded_tools TEXT'],
    },
  },
  {
    name: 'chat_messages',
    columns: {
      22: [
        'id TEXT PRIMARY KEY',
        'conversation_id TEXT NOT NULL REFERENCES chat_conversations (id) ON DELETE CASCADE',
        'role TEXT NOT NULL',
        'content TEXT NOT NULL', // encrypted
        'provider TEXT',
        'model TEXT',
        'prompt_id TEXT',
        'status TEXT NOT NULL',
        'error TEXT', // encrypted
        'created_at TEXT NOT NULL',
      ],
      25: ['tool_calls TEXT'], // encrypted
    },
  },
  {
    name: 'web_history',
    columns: {
      23: [
        'id TEXT PRIMARY KEY',
        "workspace_id TEXT NOT NULL DEFAULT 'local'",
        'url TEXT NOT NULL', // encrypted
        'title TEXT NOT NULL', // encrypted
        'visited_at TEXT NOT NULL',
      ],
    },
  },
  {
    name: 'runtime_variable_history',
    columns: {
      20: [
        'id INTEGER PRIMARY KEY AUTOINCREMENT',
        'name TEXT NOT NULL',
        'value TEXT NOT NULL', // encrypted
        'used_at TEXT NOT NULL',
      ],
    },
  },
  {
    name: 'ai_runs',
    columns: {
      8: [
        'id TEXT PRIMARY KEY',
        "workspace_id TEXT NOT NULL DEFAULT 'local'",
        'created_at TEXT NOT NULL',
        'provider TEXT NOT NULL',
        'model TEXT NOT NULL',
        'target TEXT NOT NULL',
        'item_id TEXT',
        'outcome TEXT NOT NULL',
        'error_message TEXT',
        'input_tokens INTEGER',
        'output_tokens INTEGER',
        'reasoning_tokens INTEGER',
        'tokens_estimated INTEGER NOT NULL DEFAULT 0',
        'duration_ms INTEGER NOT NULL',
      ],
      30: ['cache_read_tokens INTEGER', 'cache_write_tokens INTEGER'],
    },
  },
]

/**
 * An index is made in the one step whose version equals `since`, and IF NOT EXISTS goes by name
 * alone, so editing `on` here leaves files that have the index as they were. `since` can't be
 * lower than the version of a column the index names. The unique `list_changes_item` keeps one row
 * for each thing: the feed's triggers must delete the old row before they insert, or the insert
 * would fail and take the write that fired the trigger with it.
 */
export const ACTIVITY_INDEXES: readonly Index[] = [
  { name: 'idx_ai_runs_created_at', since: 8, on: 'ai_runs (created_at)' },
  {
    name: 'idx_runtime_variable_history_name',
    since: 20,
    on: 'runtime_variable_history (name, used_at)',
  },
  { name: 'idx_chat_conversations_updated_at', since: 22, on: 'chat_conversations (updated_at)' },
  {
    name: 'idx_chat_messages_conversation',
    since: 22,
    on: 'chat_messages (conversation_id, created_at)',
  },
  { name: 'idx_web_history_visited_at', since: 23, on: 'web_history (visited_at)' },
  { name: 'list_changes_item', since: 31, on: 'list_changes (kind, entity_id)', unique: true },
]
