/**
 * A prompt's own blocks are deleted with it, each by a line of its own. Where a newer change brings
 * the prompt back, they have to come along, or it would be full of holes. Whoever made that change
 * and whoever had deleted the prompt send them again, as old as that change: what was done to a block
 * later still counts. Everybody else has them back at once, and doesn't wait for that.
 */

import type { DatabaseSync } from 'node:sqlite'
import { readClock, writeClock } from './clocks.ts'
import { waitingRow } from './outbox.ts'

/** For a prompt that is there again, or still, after it was deleted at that time. Gives the ids of its blocks. */
export function keepOwnBlocks(
  db: DatabaseSync,
  libraryId: string,
  promptId: string,
  deletedAt: string,
): string[] {
  // The lines that delete them may be still to come.
  const deletion = { ts: deletedAt, deviceId: '', rowHash: null, seed: 0 }
  writeClock(db, libraryId, 'undone', promptId, deletion)
  // The blocks that were deleted with the prompt have its time to the millisecond.
  return db
    .prepare(`
      UPDATE blocks SET deleted_at = NULL, deleted_by = NULL
      WHERE scoped_to_prompt_id = ? AND workspace_id = ? AND coalesce(deleted_at, :deletedAt) = :deletedAt
      RETURNING id`)
    .all({ deletedAt }, promptId, libraryId)
    .map(({ id }) => String(id))
}

/** For a prompt that is here although somebody moved it away: its blocks left before it, each by a line of its own. */
export function keepLeftBlocks(db: DatabaseSync, libraryId: string, promptId: string) {
  db.prepare(`
    UPDATE blocks SET deleted_at = NULL, deleted_by = NULL
    WHERE scoped_to_prompt_id = :promptId AND workspace_id = :libraryId AND deleted_at IS NOT NULL
      AND EXISTS (SELECT 1 FROM sync_item_clock
        WHERE library_id = :libraryId AND kind = 'left' AND item_id = blocks.id || ':block')`).run({
    promptId,
    libraryId,
  })
}

/** Whether a block, as a line has it, was only deleted with a prompt that is there again. */
export function isKeptByPrompt(
  db: DatabaseSync,
  libraryId: string,
  { scoped_to_prompt_id: promptId, deleted_at: deletedAt }: Readonly<Record<string, unknown>>,
): boolean {
  if (typeof promptId !== 'string' || deletedAt === null) return false
  return readClock(db, libraryId, 'undone', promptId)?.ts === deletedAt
}

export function sendOwnBlocks(
  db: DatabaseSync,
  libraryId: string,
  ids: readonly string[],
  backAt: string,
) {
  const forget = db.prepare(`
    UPDATE sync_item_clock SET row_hash = ''
    WHERE library_id = ? AND kind = 'block' AND item_id = ? AND row_hash IS NOT NULL`)
  const note = db.prepare(`
    INSERT INTO sync_outbox (library_id, kind, item_id, op, created_at)
    VALUES (?, 'block', ?, 'upsert', ?)`)
  for (const id of ids) {
    const waiting = waitingRow(db, libraryId, 'block', id)?.created_at ?? ''
    forget.run(libraryId, id)
    note.run(libraryId, id, waiting > backAt ? waiting : backAt)
  }
}
