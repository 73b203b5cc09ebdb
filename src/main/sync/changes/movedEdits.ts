/**
 * Somebody moved an item to another library while it was edited here. It goes where it was moved to,
 * and the edit stays where others may read it: as a copy that says so. Whoever made the edit parts the
 * two, once everything that came with the move has been read.
 */

import type { DatabaseSync } from 'node:sqlite'
import { copyBlock, deleteBlock, getBlock } from '../../library/blocks/blocks.ts'
import { copyPrompt, deletePrompt, getPrompt } from '../../library/prompts/prompts.ts'
import { thisDeviceId } from '../../storage/device.ts'
import { getLibrary } from '../../storage/libraries.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { readClock, writeClock } from './clocks.ts'
import { waitingRow } from './outbox.ts'
import { heldTimes } from './partTimes.ts'
import type { ChangeMeta, ChangePayload } from './payload.ts'

type MovedKind = 'block' | 'prompt'

export function noteMovedEdit(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: Pick<ChangePayload, 'kind' | 'id'>,
  { ts, deviceId }: ChangeMeta,
) {
  const moved = { ts, deviceId, rowHash: null, seed: 0 }
  writeClock(db, libraryId, 'moved', `${id}:${kind}`, moved)
}

export function partMovedEdits(db: DatabaseSync, libraryId: string) {
  const moved = db.prepare(`
      DELETE FROM sync_item_clock WHERE library_id = ? AND kind = 'moved'
      RETURNING item_id AS key, ts`)
  if (getLibrary(libraryId)?.role === 'reader') return
  withTransaction(db, () => {
    for (const { key, ts } of moved.all(libraryId)) {
      const [id, kind] = String(key).split(':')
      partMovedEdit(db, libraryId, kind as MovedKind, id, String(ts))
    }
  })
}

function partMovedEdit(
  db: DatabaseSync,
  libraryId: string,
  kind: MovedKind,
  id: string,
  movedAt: string,
) {
  const item = kind === 'block' ? getBlock(id, libraryId) : getPrompt(id, libraryId)
  const isEdit =
    waitingRow(db, libraryId, kind, id) !== null ||
    readClock(db, libraryId, kind, id)?.deviceId === thisDeviceId(db)
  // It may have come back, or be changed by others, since.
  if (!item || !isEdit) return
  const hasNewWords = heldTimes(db, libraryId, kind, id)
    .entries()
    .some(([part, { ts }]) => ts > movedAt && part !== 'place' && part !== 'archive')
  const copy = { folderId: item.folderId, name: `${item.name} (edited while it was moved)` }
  if (kind === 'block') {
    if (hasNewWords && !item.unreadable) copyBlock(id, copy, libraryId)
    deleteBlock(id, libraryId)
    return
  }
  // They have left before their prompt, each by a line of its own.
  db.prepare(`
    UPDATE blocks SET deleted_at = NULL, deleted_by = NULL
    WHERE scoped_to_prompt_id = ? AND workspace_id = ? AND deleted_at >= ?`).run(
    id,
    libraryId,
    movedAt,
  )
  if (hasNewWords && !item.unreadable) copyPrompt(id, copy, libraryId)
  deletePrompt(id, libraryId)
}
