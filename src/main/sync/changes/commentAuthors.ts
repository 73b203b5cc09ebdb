/**
 * A comment speaks in the name of the member who saved it last. Whoever takes its item to another
 * library and brings it back sends all comments anew, and has written none of them by that.
 */

import type { DatabaseSync } from 'node:sqlite'
import { idOfReturned } from '../../library/becomeAnother.ts'
import { UNREADABLE } from '../../storage/encryption.ts'
import type { Row } from '../../storage/records.ts'
import { captureItem } from './capture.ts'
import { readClock, writeClock } from './clocks.ts'
import { plainValue } from './columns.ts'
import { KINDS } from './kinds.ts'
import type { ItemPayload } from './payload.ts'
import { payloadHash } from './payloadHash.ts'

/** For a comment that is removed here until its line comes. */
export function rememberAuthor(db: DatabaseSync, libraryId: string, note: Row) {
  const comment = captureItem(db, 'note', note, 'upsert')
  if (comment === UNREADABLE || typeof note.updated_by !== 'string') return
  writeClock(db, libraryId, 'author', comment.id, {
    ts: '',
    deviceId: note.updated_by,
    seed: 0,
    rowHash: payloadHash(comment),
  })
}

/** The computer on which a comment that arrives was written, if it is the same as before. */
export function rememberedAuthor(
  db: DatabaseSync,
  libraryId: string,
  payload: ItemPayload,
): string | null {
  if (payload.kind !== 'note') return null
  const author = readClock(db, libraryId, 'author', payload.id)
  if (author) return author.rowHash === payloadHash(payload) ? author.deviceId : null
  return authorBeforeReturn(db, libraryId, payload)
}

/** Of an item that an owner has restored under another id, the comments are here under their old ones. */
function authorBeforeReturn(
  db: DatabaseSync,
  libraryId: string,
  { id, row }: ItemPayload,
): string | null {
  const { entity_type: type, entity_id: itemId, content } = row as Record<string, string>
  const left = db
    .prepare(`
      SELECT item_id AS key FROM sync_item_clock
      WHERE library_id = ? AND kind = 'left' AND row_hash = ?`)
    .get(libraryId, itemId)
  if (!left) return null
  const [oldId] = String(left.key).split(':')
  const note = db
    .prepare('SELECT * FROM notes WHERE entity_type = ? AND entity_id = ? AND workspace_id = ?')
    .all(type, oldId, libraryId)
    .find((known) => idOfReturned(String(known.id), itemId) === id)
  const isSame = note && plainValue(KINDS.note, 'content', note.content) === content
  return isSame ? (note.updated_by as string | null) : null
}
