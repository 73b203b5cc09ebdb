/**
 * Somebody moved an item to another library while it was edited here. It goes where it was moved to,
 * and the edit stays where others may read it: as a copy that says so. Whoever made the edit parts the
 * two, once everything that came with the move has been read.
 */

import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { becomeAnother } from '../../library/becomeAnother.ts'
import { copyBlock, deleteBlock, getBlock } from '../../library/blocks/blocks.ts'
import { embeddedBlockIds } from '../../library/itemState.ts'
import { handNotesOn } from '../../library/notes.ts'
import { copyPrompt, deletePrompt, getPrompt } from '../../library/prompts/prompts.ts'
import { UnreadableError } from '../../library/unreadable.ts'
import { thisDeviceId } from '../../storage/device.ts'
import { getLibrary, isLibraryVisible } from '../../storage/libraries.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { readClock, writeClock } from './clocks.ts'
import { noteLeft } from './leaving.ts'
import { waitingRow } from './outbox.ts'
import { heldTimes, type PartTimes, sentTimes } from './partTimes.ts'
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

/**
 * Two computers moved an item out of one library, each into another. Where it was put last, it stays;
 * from the other one, whoever had put it there takes it away again.
 */
export function noteSecondMove(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  meta: ChangeMeta,
  otherId: string,
) {
  const { kind, id } = payload
  if ((kind !== 'block' && kind !== 'prompt') || readClock(db, libraryId, kind, id)) return
  // Without a third library, it is still to be heard that the item has left one of the two.
  const third = db.prepare(`
    SELECT 1 FROM libraries JOIN sync_item_clock ON library_id = libraries.id
    WHERE libraries.id NOT IN (?, ?) AND sync_item_clock.kind = ? AND item_id = ?`)
  if (!third.get(libraryId, otherId, kind, id)) return
  if (otherId === PERSONAL_LIBRARY_ID && !meta.ownMember) {
    // Somebody else never hears where it went: both keep what they have.
    writeClock(db, otherId, 'twin', `${id}:${kind}`, { ...meta, rowHash: null, seed: 0 })
    return
  }
  const movedHere = oldest(sentTimes(kind, payload, meta))
  if (movedHere > oldest(heldTimes(db, otherId, kind, id))) {
    noteMovedEdit(db, otherId, payload, { ...meta, ts: movedHere })
  }
}

function oldest(times: PartTimes): string {
  return Array.from(times.values(), ({ ts }) => ts).sort()[0]
}

/** Comments and expected outputs that this computer gave to an item after it had been moved away. */
export function hasNewRemarks(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: Pick<ChangePayload, 'kind' | 'id'>,
  movedAt: string,
): boolean {
  return ['notes', 'expected_outputs'].some((table) =>
    db
      .prepare(`
        SELECT 1 FROM ${table}
        WHERE workspace_id = ? AND entity_type = ? AND entity_id = ? AND created_at > ?
          AND updated_by = ?`)
      .get(libraryId, kind, id, movedAt, thisDeviceId(db)),
  )
}

export function partMovedEdits(db: DatabaseSync, libraryId: string) {
  // What isn't done now waits.
  if (!isLibraryVisible(libraryId) || getLibrary(libraryId)?.role === 'reader') return
  const waiting = db
    .prepare(`
      SELECT kind AS what, item_id AS key, ts FROM sync_item_clock
      WHERE library_id = ? AND kind IN ('moved', 'twin')`)
    .all(libraryId)
  const forget = db.prepare(`
    DELETE FROM sync_item_clock WHERE library_id = ? AND kind = ? AND item_id = ?`)
  for (const { what, key, ts } of waiting) {
    const [id, kind] = String(key).split(':') as [string, MovedKind]
    try {
      withTransaction(db, () => {
        forget.run(libraryId, what, key)
        if (what === 'moved') partMovedEdit(db, libraryId, kind, id, String(ts))
        else becomeAnother(db, libraryId, kind, id)
      })
    } catch (error) {
      // While a part of it is damaged, it can't be copied, and stays in the old place.
      if (!(error instanceof UnreadableError)) throw error
    }
  }
}

function partMovedEdit(
  db: DatabaseSync,
  libraryId: string,
  kind: MovedKind,
  id: string,
  movedAt: string,
) {
  const item = kind === 'block' ? getBlock(id, libraryId) : getPrompt(id, libraryId)
  const clock = readClock(db, libraryId, kind, id)
  const isEdit =
    waitingRow(db, libraryId, kind, id) !== null || clock?.deviceId === thisDeviceId(db)
  const hasRemarks = hasNewRemarks(db, libraryId, { kind, id }, movedAt)
  // Deleted here as well, it is only where it was moved to.
  if (!item) return noteLeft(db, libraryId, { kind, id }, { ts: movedAt, deviceId: '' })
  // It may have come back, or be changed by others, since.
  if (!isEdit && clock?.ts !== movedAt) return
  const hasNewWords = heldTimes(db, libraryId, kind, id)
    .entries()
    .some(([part, { ts }]) => ts > movedAt && part !== 'place' && part !== 'archive')
  const isCopied = (hasNewWords || hasRemarks) && !item.unreadable
  for (const ownId of [id, ...(kind === 'prompt' ? embeddedBlockIds(db, [id]) : [])]) {
    noteLeft(
      db,
      libraryId,
      { kind: ownId === id ? kind : 'block', id: ownId },
      { ts: movedAt, deviceId: '' },
    )
  }
  const copy = { folderId: item.folderId, name: `${item.name} (edited while it was moved)` }
  if (kind === 'block') {
    if (isCopied) handNotesOn(db, kind, id, copyBlock(id, copy, libraryId)!.id, movedAt)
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
  if (isCopied) handNotesOn(db, kind, id, copyPrompt(id, copy, libraryId)!.id, movedAt)
  deletePrompt(id, libraryId)
}
