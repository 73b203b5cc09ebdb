/** One person deleted an item, or moved it away, and another has changed it later: so it is still here, or again. */

import type { DatabaseSync } from 'node:sqlite'
import { thisDeviceId } from '../../../storage/device.ts'
import type { Row } from '../../../storage/records.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import { recall } from '../../../storage/remembered/recall.ts'
import { keepMovedBlocks, keepOwnBlocks, sendOwnBlocks } from '../belongings/ownBlocks.ts'
import { sendBelongings } from '../belongings/sendAgain.ts'
import { heldClock } from '../items/clocks.ts'
import type { ChangeMeta, ItemPayload } from '../items/payload.ts'
import { noteToSplit } from '../moved/splitting.ts'

/** The item was changed later than somebody else deleted it, or moved it away. `isMine`: by this computer. */
export function overruleDeletion(
  db: DatabaseSync,
  libraryId: string,
  { kind, id, op, row, rowAbsent, textsSeen, heard }: ItemPayload,
  meta: ChangeMeta,
  { here, isMine }: { here: Row; isMine: boolean },
) {
  if ((kind !== 'block' && kind !== 'prompt') || op !== 'delete' || here.deleted_at !== null) return
  if (rowAbsent && !textsSeen) {
    if (kind === 'prompt') keepMovedBlocks(db, libraryId, id)
    if (isMine) noteToSplit(db, libraryId, { kind, id, heard }, meta)
    return
  }
  if (kind === 'prompt' && !rowAbsent) {
    const own = keepOwnBlocks(db, libraryId, id, String(row.deleted_at))
    if (isMine) sendOwnBlocks(db, libraryId, own, heldClock(db, libraryId, kind, id)!.ts)
  }
  if (isMine) sendBelongings(db, libraryId, { kind, id })
}

/** Somebody has changed the prompt later than it was deleted, or put it back. */
export function undoDeletion(
  db: DatabaseSync,
  libraryId: string,
  { id }: ItemPayload,
  { ts: backAt }: ChangeMeta,
  { deleted_at: deletedAt, deleted_by: deletedBy }: Row,
) {
  if (typeof deletedAt !== 'string') return
  const isMine = deletedBy === thisDeviceId(db)
  if (!isMine && recall(db, libraryId, 'movedAway', [id, 'prompt'])) {
    keepMovedBlocks(db, libraryId, id)
    return
  }
  const own = keepOwnBlocks(db, libraryId, id, deletedAt).filter((blockId) => {
    // Whoever was the last to write a block may have told that it went, too.
    const isTeller =
      isMine || readClock(db, libraryId, 'block', blockId)?.deviceId === thisDeviceId(db)
    // What was moved away with the prompt would outlast it here once the two are split.
    return isTeller && !recall(db, libraryId, 'movedAway', [blockId, 'block'])
  })
  sendOwnBlocks(db, libraryId, own, backAt)
}
