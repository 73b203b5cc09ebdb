/**
 * A comment speaks in the name of the member who saved it last. Whoever takes its item to another
 * library and brings it back sends all comments anew, and has written none of them by that. The same
 * holds for the files of a Skill.
 */

import type { DatabaseSync } from 'node:sqlite'
import { idOfReturned } from '../../library/becomeAnother.ts'
import { UNREADABLE } from '../../storage/encryption.ts'
import type { Row } from '../../storage/records.ts'
import { captureItem } from './capture.ts'
import { readClock, writeClock } from './clocks.ts'
import { plainValue } from './columns.ts'
import { KINDS } from './kinds.ts'
import type { ChangePayload } from './payload.ts'
import { payloadHash } from './payloadHash.ts'

/** For a comment or a Skill's file that is removed here until its line comes. */
export function rememberAuthor(
  db: DatabaseSync,
  libraryId: string,
  kind: 'note' | 'skillFile',
  row: Row,
) {
  const removed = captureItem(db, kind, row, 'upsert')
  if (removed === UNREADABLE || typeof row.updated_by !== 'string') return
  writeClock(db, libraryId, 'author', removed.id, {
    ts: '',
    deviceId: row.updated_by,
    seed: 0,
    rowHash: payloadHash(removed),
  })
}

/** The computer on which something that arrives was written, if it is the same as before. */
export function rememberedAuthor(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
): string | null {
  if (payload.kind !== 'note' && payload.kind !== 'skillFile') return null
  const author = readClock(db, libraryId, 'author', payload.id)
  if (author) return author.rowHash === payloadHash(payload) ? author.deviceId : null
  return payload.kind === 'note' ? authorBeforeReturn(db, payload) : null
}

/**
 * An item that somebody took away and an owner restored goes on under another id, and so do its comments.
 * They are here under their old ones: with the deleted item, or where it was taken.
 */
function authorBeforeReturn(db: DatabaseSync, { id, row }: ChangePayload): string | null {
  const { entity_type: type, entity_id: itemId, content, created_at: at } = row
  const block = db.prepare('SELECT scoped_to_prompt_id AS promptId FROM blocks WHERE id = ?')
  // What is embedded in a prompt has its new ids from that.
  const promptId = type === 'block' ? block.get(String(itemId))?.promptId : null
  const returnedId = String(promptId ?? itemId)
  const note = db
    .prepare('SELECT * FROM notes WHERE created_at = ?')
    .all(String(at))
    .find((known) => idOfReturned(String(known.id), returnedId) === id)
  const isSame = note && plainValue(KINDS.note, 'content', note.content) === content
  return isSame ? (note.updated_by as string | null) : null
}
