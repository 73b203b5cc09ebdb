/**
 * Dan deletes a prompt, and its own blocks go with it, each by a line of its own. Eva changes the prompt
 * later, before she hears of that, and so brings it back. Its blocks have to come along, or it would be
 * full of holes: Eva's computer and Dan's send them again, as old as Eva's change, since what was done to
 * a block later still counts. Everybody else has them back at once, and doesn't wait for that.
 */

import type { DatabaseSync } from 'node:sqlite'
import { haveToldAgain } from '../../../storage/remembered/clocks.ts'
import { recall, remember } from '../../../storage/remembered/recall.ts'
import { updateRow } from '../../../storage/rows.ts'
import { waitingRow } from '../items/outbox.ts'

/** For a prompt that is there again, or still, after it was deleted at that time. Gives the ids of its blocks. */
export function keepOwnBlocks(
  db: DatabaseSync,
  libraryId: string,
  promptId: string,
  deletedAt: string,
): string[] {
  // The lines that delete them may be still to come.
  remember(db, libraryId, 'undeleted', [promptId], { deletedAt })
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
export function keepMovedBlocks(db: DatabaseSync, libraryId: string, promptId: string) {
  const deleted = db
    .prepare(`
      SELECT id FROM blocks
      WHERE scoped_to_prompt_id = ? AND workspace_id = ? AND deleted_at IS NOT NULL`)
    .all(promptId, libraryId)
    .map(({ id }) => String(id))
  for (const id of deleted) {
    if (!recall(db, libraryId, 'movedAway', [id, 'block'])) continue
    updateRow(db, 'blocks', id, { deleted_at: null, deleted_by: null })
  }
}

/** Whether a block, as a line has it, was only deleted with a prompt that is there again. */
export function isKeptByPrompt(
  db: DatabaseSync,
  libraryId: string,
  { scoped_to_prompt_id: promptId, deleted_at: deletedAt }: Readonly<Record<string, unknown>>,
): boolean {
  if (typeof promptId !== 'string' || deletedAt === null) return false
  return recall(db, libraryId, 'undeleted', [promptId])?.deletedAt === deletedAt
}

export function sendOwnBlocks(
  db: DatabaseSync,
  libraryId: string,
  ids: readonly string[],
  backAt: string,
) {
  const note = db.prepare(`
    INSERT INTO sync_outbox (library_id, kind, item_id, op, created_at)
    VALUES (?, 'block', ?, 'upsert', ?)`)
  for (const id of ids) {
    const waiting = waitingRow(db, libraryId, 'block', id)?.created_at ?? ''
    haveToldAgain(db, libraryId, { kind: 'block', id })
    note.run(libraryId, id, waiting > backAt ? waiting : backAt)
  }
}
