/**
 * Changes of one item that crossed: somebody changed it here, and somebody else there, before either
 * heard of the other. What of both counts is worked out by `mergeParts`; here is what has to follow,
 * so that nobody's words are gone.
 */

import type { DatabaseSync } from 'node:sqlite'
import { UNREADABLE } from '../../../storage/encryption.ts'
import { getLibrary } from '../../../storage/libraries.ts'
import type { Row } from '../../../storage/records.ts'
import { updateRow } from '../../../storage/rows.ts'
import {
  captureVersion,
  isForHistory,
  versionsTravel,
  wordsDiffer,
} from '../belongings/versions.ts'
import { storedValue } from '../items/columns.ts'
import { placeInFolder, settleFolders } from '../items/folders.ts'
import { captureItem } from '../items/itemPayload.ts'
import { KINDS, type Kind } from '../items/kinds.ts'
import { enqueueNew, waitingRow } from '../items/outbox.ts'
import { bringsWords, hasParts, heldTimes, partsOf, saveTimes } from '../items/partTimes.ts'
import type { ChangeMeta, ChangePayload, ItemPayload, SyncedKind } from '../items/payload.ts'
import { noteMove } from '../moved/movedAway.ts'
import { keepLostWords } from './lostWords.ts'
import { laterSave, type Merged } from './mergeParts.ts'
import { fillLeftOut, mergeFormat } from './olderVersions.ts'

/** Somebody else has removed what was changed here, and nobody has seen the change. */
export function keepUnsent(
  db: DatabaseSync,
  libraryId: string,
  kind: SyncedKind,
  here: Row,
  { ts }: ChangeMeta,
) {
  const id = String(here.id)
  if (!hasParts(kind) || !waitingRow(db, libraryId, kind, id)) return
  const present = captureItem(db, kind, here, 'upsert')
  if (present === UNREADABLE) return
  const times = heldTimes(db, libraryId, kind, id)
  const news = partsOf(kind).flatMap(([part, columns]) => (times.get(part)!.isNew ? columns : []))
  const lost = Object.fromEntries(news.map((column) => [column, present.row[column]]))
  keepLostWords(db, libraryId, kind, here, lost, { ts })
}

/** A change that is older as a whole: of its parts, some may still be the newest. */
export function takeOlder(
  db: DatabaseSync,
  libraryId: string,
  payload: ItemPayload,
  meta: ChangeMeta,
  here: Row,
  merged: Merged | null,
): 'applied' | 'outranked' {
  keepOutranked(db, libraryId, payload, meta, here)
  if (payload.rowAbsent && !payload.textsSeen) {
    noteMove(db, libraryId, here.deleted_at === null ? 'stillHere' : 'movedAway', payload, meta)
  }
  if (merged) saveTimes(db, libraryId, payload.id, merged.times)
  if (!merged?.taken) return 'outranked'
  takeParts(db, libraryId, payload, merged.taken, here)
  return 'applied'
}

/** Whoever edits at the same time as somebody else finds their words in the item's history. */
function keepOutranked(
  db: DatabaseSync,
  libraryId: string,
  payload: ItemPayload,
  meta: ChangeMeta,
  here: Row,
) {
  if (payload.rowAbsent) return
  fillLeftOut(db, libraryId, payload, meta, here)
  if (payload.kind === 'prompt') {
    const format = mergeFormat(here.format, payload.row.format)
    if (format !== here.format) updateRow(db, 'prompts', payload.id, { format })
  }
  if (isForHistory(db, libraryId, payload, meta.ts)) captureVersion(db, payload, meta)
}

/** `change` is what became of the payload here, and `row` what was there before. */
export function isWorthVersion(
  libraryId: string,
  payload: ItemPayload,
  change: ItemPayload,
  row: Row | null,
): boolean {
  const { kind, op } = payload
  if ((kind !== 'block' && kind !== 'prompt') || op === 'delete') return false
  if (versionsTravel(libraryId, payload)) return false
  // It came from elsewhere: its history in this library begins with that.
  if (row?.workspace_id !== libraryId || payload.changedAt || wordsDiffer(change, row)) return true
  return bringsWords(payload) && wordsDiffer(payload, row)
}

/**
 * What was joined from two changes: older versions know only the newest line, so that they get it as
 * one. Whoever made one of the two sends it.
 */
export function sendMerged(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: Pick<ChangePayload, 'kind' | 'id'>,
) {
  if (getLibrary(libraryId)?.role !== 'reader') {
    enqueueNew(db, libraryId, [{ kind, id, op: 'resend' }])
  }
}

function takeParts(
  db: DatabaseSync,
  libraryId: string,
  { kind, id, row }: ItemPayload,
  taken: Record<string, unknown>,
  here: Row,
) {
  const { table, folder }: Kind = KINDS[kind]
  const columns = Object.keys(taken)
  const values = Object.fromEntries(
    columns.map((column) => [column, storedValue(KINDS[kind], column, taken[column])]),
  )
  if (folder && columns.includes(folder)) placeInFolder(db, libraryId, kind, id, values)
  updateRow(db, table, id, { ...values, updated_at: laterSave(here.updated_at, row.updated_at) })
  if (kind === 'folder') settleFolders(db, libraryId)
}

export function withKept(payload: ItemPayload, { kept }: Merged, here: Row): ItemPayload {
  if (!kept) return payload
  const updated_at = laterSave(here.updated_at, payload.row.updated_at)
  return { ...payload, row: { ...payload.row, ...kept, updated_at } }
}
