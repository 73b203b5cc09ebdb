/**
 * A comment speaks in the name of the member who saved it last. Whoever takes its item to another
 * library and brings it back sends all comments anew, and has written none of them by that. The same
 * holds for the files of a Skill.
 */

import type { DatabaseSync } from 'node:sqlite'
import type { EntityType } from '../../../../shared/items.ts'
import { idOfReturned, idsOfReturned } from '../../../library/becomeAnother.ts'
import { UNREADABLE } from '../../../storage/encryption.ts'
import type { Row } from '../../../storage/records.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import { recall, remember } from '../../../storage/remembered/recall.ts'
import { plainValue, readItemRow } from '../items/columns.ts'
import { captureItem } from '../items/itemPayload.ts'
import { KINDS } from '../items/kinds.ts'
import type { ChangePayload } from '../items/payload.ts'
import { payloadHash } from '../items/payloadHash.ts'

/** For a comment or a Skill's file that is removed here until its line comes. */
export function rememberAuthor(
  db: DatabaseSync,
  libraryId: string,
  kind: 'note' | 'skillFile',
  row: Row,
) {
  const removed = captureItem(db, kind, row, 'upsert')
  if (removed === UNREADABLE || typeof row.updated_by !== 'string') return
  const written = { deviceId: row.updated_by, rowHash: payloadHash(removed) }
  remember(db, libraryId, 'author', [removed.id], written)
}

/** For a comment that this computer has told to be gone: with its item in another library, it may be changed there. */
export function rememberMovedAuthor(db: DatabaseSync, libraryId: string, id: string) {
  const row = readItemRow(db, 'note', id)
  if (row) rememberAuthor(db, libraryId, 'note', row)
}

/** The computer on which something that arrives was written, if it is the same as before. */
export function rememberedAuthor(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
): string | null {
  if (payload.kind !== 'note' && payload.kind !== 'skillFile') return null
  const author = recall(db, libraryId, 'author', [payload.id])
  if (author) return author.rowHash === payloadHash(payload) ? author.deviceId : null
  return payload.kind === 'note' ? authorBeforeReturn(db, libraryId, payload) : null
}

/**
 * An item that somebody moved away and an owner restored goes on under another id, and so do its comments.
 * They are here under their old ones: with the deleted item, or where it was taken.
 */
function authorBeforeReturn(
  db: DatabaseSync,
  libraryId: string,
  { id, row, via }: ChangePayload,
): string | null {
  const returned = wholeItemOf(db, row)
  const note = db
    .prepare('SELECT * FROM notes WHERE created_at = ?')
    .all(String(row.created_at))
    .find((known) => idOfReturned(String(known.id), returned.id) === id)
  if (!note) return null
  const taken = recall(db, libraryId, 'author', [String(note.id)])
  const asTaken = { op: 'upsert', via, row: { ...row, entity_id: note.entity_id } } as const
  const isSame = taken
    ? taken.rowHash === payloadHash(asTaken)
    : plainValue(KINDS.note, 'content', note.content) === row.content
  // Else anybody could put a colleague's words beside another item.
  const isBack = isSame && hasReturnedAs(db, libraryId, wholeItemOf(db, note), returned.id)
  return isBack ? (taken?.deviceId ?? (note.updated_by as string | null)) : null
}

type WholeItem = { kind: EntityType; id: string }

/** What is embedded in a prompt comes and goes with that. */
function wholeItemOf(db: DatabaseSync, note: Readonly<Record<string, unknown>>): WholeItem {
  const [kind, id] = [note.entity_type as EntityType, String(note.entity_id)]
  const block = db.prepare('SELECT scoped_to_prompt_id AS promptId FROM blocks WHERE id = ?')
  const promptId = kind === 'block' ? block.get(id)?.promptId : null
  return promptId ? { kind: 'prompt', id: String(promptId) } : { kind, id }
}

function hasReturnedAs(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: WholeItem,
  returnedId: string,
): boolean {
  // Whoever moved it away knows that by the item's own clock.
  const movedAt =
    recall(db, libraryId, 'movedAway', [id, kind])?.movedAt ??
    readClock(db, libraryId, kind, id)?.ts
  return movedAt !== undefined && idsOfReturned(db, kind, id, movedAt).includes(returnedId)
}
