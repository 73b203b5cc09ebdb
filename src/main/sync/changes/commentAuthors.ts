/**
 * A comment speaks in the name of the member who saved it last. Whoever takes its item to another
 * library and brings it back sends all comments anew, and has written none of them by that.
 */

import type { DatabaseSync } from 'node:sqlite'
import { UNREADABLE } from '../../storage/encryption.ts'
import type { Row } from '../../storage/records.ts'
import { captureItem } from './capture.ts'
import { readClock, writeClock } from './clocks.ts'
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
  return author?.rowHash === payloadHash(payload) ? author.deviceId : null
}
