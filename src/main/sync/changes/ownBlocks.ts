/**
 * A prompt's own blocks are deleted with it, each by a line of its own. Where a newer change brings
 * the prompt back, they have to come along, or it would be full of holes. Whoever made that change
 * and whoever had deleted the prompt send them again, as old as that change: what was done to a block
 * later still counts.
 */

import type { DatabaseSync } from 'node:sqlite'
import { waitingRow } from './outbox.ts'

export function bringBackOwnBlocks(
  db: DatabaseSync,
  libraryId: string,
  promptId: string,
  // The blocks that were deleted with the prompt have its time to the millisecond.
  { deletedAt, backAt }: { deletedAt: string; backAt: string },
) {
  const blocks = db
    .prepare(`
      UPDATE blocks SET deleted_at = NULL, deleted_by = NULL
      WHERE scoped_to_prompt_id = ? AND workspace_id = ? AND coalesce(deleted_at, :deletedAt) = :deletedAt
      RETURNING id`)
    .all({ deletedAt }, promptId, libraryId)
  // Also those that are here as they were: the lines that delete them may be still to come.
  const forget = db.prepare(`
    UPDATE sync_item_clock SET row_hash = ''
    WHERE library_id = ? AND kind = 'block' AND item_id = ? AND row_hash IS NOT NULL`)
  const note = db.prepare(`
    INSERT INTO sync_outbox (library_id, kind, item_id, op, created_at)
    VALUES (?, 'block', ?, 'upsert', ?)`)
  for (const { id } of blocks) {
    const waiting = waitingRow(db, libraryId, 'block', String(id))?.created_at ?? ''
    forget.run(libraryId, id)
    note.run(libraryId, id, waiting > backAt ? waiting : backAt)
  }
}
