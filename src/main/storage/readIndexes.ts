import type { DatabaseSync } from 'node:sqlite'

/**
 * These only speed up reads, so they belong to no version of the schema. What they hold stands
 * behind the text in its row: without them, every text is passed over to get there.
 */
const READ_INDEXES = {
  read_active_blocks: `blocks (created_at)
    WHERE scoped_to_prompt_id IS NULL AND archived_at IS NULL AND deleted_at IS NULL`,
  read_recent_blocks: `blocks (workspace_id, updated_at, type)
    WHERE scoped_to_prompt_id IS NULL AND archived_at IS NULL AND deleted_at IS NULL`,
  read_block_order: `blocks (workspace_id, name, type, favorite, rating)
    WHERE scoped_to_prompt_id IS NULL AND archived_at IS NULL AND deleted_at IS NULL`,
  read_archived_blocks: 'blocks (archived_at) WHERE archived_at IS NOT NULL',
  read_deleted_blocks: 'blocks (deleted_at) WHERE deleted_at IS NOT NULL',
  read_embedded_blocks: 'blocks (scoped_to_prompt_id) WHERE scoped_to_prompt_id IS NOT NULL',
  // A folder that is deleted is looked for in every row that could name it.
  read_filed_blocks: 'blocks (folder_id) WHERE folder_id IS NOT NULL',
  read_filed_prompts: 'prompts (folder_id) WHERE folder_id IS NOT NULL',
  read_item_notes: 'notes (entity_id)',
  read_note_times: 'notes (created_at)',
  read_item_outputs: 'expected_outputs (entity_id)',
  read_active_prompts: 'prompts (created_at) WHERE archived_at IS NULL AND deleted_at IS NULL',
  read_prompt_order: `prompts (workspace_id, updated_at, created_at, name, favorite, rating)
    WHERE archived_at IS NULL AND deleted_at IS NULL`,
  read_archived_prompts: 'prompts (archived_at) WHERE archived_at IS NOT NULL',
  read_deleted_prompts: 'prompts (deleted_at) WHERE deleted_at IS NOT NULL',
  read_block_authors: 'block_versions (block_id, created_at, author_id, via)',
  read_prompt_authors: 'prompt_versions (prompt_id, created_at, author_id, via)',
  read_block_version_times: 'block_versions (created_at, author_id, block_id)',
  read_prompt_version_times: 'prompt_versions (created_at, author_id, prompt_id)',
  read_chat_prompts: 'chat_messages (conversation_id, prompt_id) WHERE prompt_id IS NOT NULL',
  read_refused_lines: 'sync_refused_live (library_id, device_id, judged_head, seq)',
  read_waiting_changes: 'sync_outbox (library_id, kind, item_id)',
}

export function createReadIndexes(db: DatabaseSync) {
  for (const [name, on] of Object.entries(READ_INDEXES)) {
    try {
      db.exec(`CREATE INDEX IF NOT EXISTS ${name} ON ${on}`)
    } catch {
      // On a full disk, say. The library can be read without it, only slower.
    }
  }
}
