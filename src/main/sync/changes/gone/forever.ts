import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../../../shared/items.ts'
import { textHashes } from '../../../library/deletedForever.ts'
import { ITEM_TABLES, markDeleted, markPromptsDeleted } from '../../../library/itemState.ts'
import { removeForGood } from '../../../library/recentlyDeleted.ts'
import type { Row } from '../../../storage/records.ts'
import type { ChangeMeta, ItemPayload } from '../items/payload.ts'

/** Whether the line is the person's own word that an item is deleted forever. */
export function isForever(
  libraryId: string,
  { textsSeen }: ItemPayload,
  { ownMember }: ChangeMeta,
) {
  return textsSeen !== undefined && libraryId === PERSONAL_LIBRARY_ID && ownMember
}

/**
 * Another of the person's computers has deleted the item forever. What is in use again here, or has
 * texts that nobody there has seen, stays among the deleted items.
 */
export function deleteForever(
  db: DatabaseSync,
  { kind, id, textsSeen = [] }: ItemPayload,
  { ts }: ChangeMeta,
  here: Row,
) {
  if (kind !== 'block' && kind !== 'prompt') return
  if (here.deleted_at === null) {
    if (kind === 'prompt') markPromptsDeleted(db, [id], ts)
    else markDeleted(db, ITEM_TABLES[kind], [id], ts)
  } else if (textHashes(db, kind, id).every((text) => textsSeen.includes(text))) {
    removeForGood(db, kind, [id])
    db.prepare('DELETE FROM sync_early_versions WHERE library_id = ? AND item_id = ?').run(
      PERSONAL_LIBRARY_ID,
      id,
    )
  }
}
