/** Changes of all items but Skill files: each part of an item is as its newest change says, and of the older ones the words are kept. */

import type { DatabaseSync, SQLInputValue } from 'node:sqlite'
import { MAX_EXPECTED_OUTPUT_ATTACHMENT_BYTES } from '../../../shared/libraries.ts'
import { deleteAttachmentsOnCommit, writeAttachment } from '../../library/attachments.ts'
import { thisDeviceId } from '../../storage/device.ts'
import { UNREADABLE } from '../../storage/encryption.ts'
import { getLibrary } from '../../storage/libraries.ts'
import type { Row } from '../../storage/records.ts'
import { insertRow, updateRow } from '../../storage/rows.ts'
import { captureItem } from './capture.ts'
import { heldClock, noteApplied, readClock, wins } from './clocks.ts'
import { hasLeft } from './collisions.ts'
import { readItemRow, storedRow, storedValue } from './columns.ts'
import { deleteFolderRow, fileEarlyArrivals, placeInFolder, settleFolders } from './folders.ts'
import { KINDS, type Kind } from './kinds.ts'
import { forgetLeft, markLeft, noteLeft } from './leaving.ts'
import { keepLostWords } from './lostWords.ts'
import { enqueueFirstRating, placeEarlyMarks } from './marks.ts'
import { laterSave, type Merged, mergeParts } from './mergeParts.ts'
import { noteMovedEdit, noteSecondMove } from './movedEdits.ts'
import { fillLeftOut, fitsFormat, keepLeftOut, mergeFormat, noteLeftOut } from './olderVersions.ts'
import { enqueueNew, waitingRow } from './outbox.ts'
import { bringBackOwnBlocks } from './ownBlocks.ts'
import { bringsWords, hasParts, heldTimes, noteTimesTold, partsOf, saveTimes } from './partTimes.ts'
import type { Applied, ChangeMeta, ChangePayload, SyncedKind } from './payload.ts'
import { payloadHash } from './payloadHash.ts'
import { placeEarlyFiles } from './skillFiles.ts'
import {
  captureVersion,
  historyHas,
  placeEarlyVersions,
  versionsTravel,
  wordsDiffer,
} from './versions.ts'

export type ItemPayload = ChangePayload & { kind: Exclude<SyncedKind, 'skillFile'> }

export function applyItem(
  db: DatabaseSync,
  libraryId: string,
  payload: ItemPayload,
  meta: ChangeMeta,
): Applied {
  const { kind, op } = payload
  const row = readItemRow(db, kind, payload.id)
  const isElsewhere = row !== null && row.workspace_id !== libraryId
  if (isElsewhere && !hasLeft(db, row)) return passBy(db, libraryId, payload, meta, row)
  const here = isElsewhere ? null : row

  const hasRow = !payload.rowAbsent && (op !== 'delete' || (KINDS[kind] as Kind).tombstone === true)
  const fit = kind === 'prompt' && here && hasRow ? compareFit(payload, here) : null
  const merged =
    here && hasRow && !fit && hasParts(kind)
      ? mergeParts(db, libraryId, { ...payload, kind }, meta, here)
      : null
  if (merged?.unread) keepLostWords(db, libraryId, kind, here!, merged.unread, meta.ts)
  const wasLastHere = readClock(db, libraryId, kind, payload.id)?.deviceId === thisDeviceId(db)
  if (!wins(db, libraryId, payload, meta) && fit !== 'only the new') {
    if (!here) return 'outranked'
    keepOutranked(db, libraryId, payload, meta, here)
    if (payload.rowAbsent && here.deleted_at !== null) noteLeft(db, libraryId, payload, meta)
    if (wasLastHere || waitingRow(db, libraryId, kind, payload.id)) {
      overruleDeletion(db, libraryId, payload, meta, here)
    }
    if (merged) saveTimes(db, libraryId, payload.id, merged.times)
    if (!merged?.taken) return 'outranked'
    takeParts(db, libraryId, payload, merged.taken, here)
    if (wasLastHere) sendMerged(db, libraryId, payload)
    return 'applied'
  }
  if (fit === 'only the stored') return 'skipped'

  if (payload.rowAbsent) {
    if (here) markLeft(db, libraryId, payload, meta, here)
  } else if (!hasRow) {
    if (here) keepUnsent(db, libraryId, kind, here, meta)
    removeRow(db, libraryId, payload, here)
  } else if (op !== 'delete' || !isElsewhere) {
    const change = merged ? withKept(payload, merged, here!) : payload
    if (!here || !isSame(db, change, here)) write(db, libraryId, change, meta, row)
    if (isWorthVersion(libraryId, payload, change, row)) captureVersion(db, payload, meta)
    noteLeftOut(db, libraryId, payload, here !== null)
    if (kind === 'prompt' && here && op !== 'delete')
      undoDeletion(db, libraryId, payload, meta, here)
  }
  forgetLeft(db, libraryId, payload)
  noteApplied(db, libraryId, payload, meta, merged ?? {})
  if (merged) saveTimes(db, libraryId, payload.id, merged.times)
  else if (hasParts(kind)) noteTimesTold(db, libraryId, { ...payload, kind }, meta)
  if (merged?.kept && wasLastHere) sendMerged(db, libraryId, payload)
  if (kind === 'folder' && op !== 'delete') fileEarlyArrivals(db, libraryId, payload.id)
  return 'applied'
}

/** Somebody else has removed what was changed here, and nobody has seen the change. */
function keepUnsent(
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
  keepLostWords(db, libraryId, kind, here, lost, ts)
}

/**
 * The item lies in another library here. That it has left this one, or what hangs on it, is all that
 * there is to know: then nothing older can bring it back.
 */
function passBy(
  db: DatabaseSync,
  libraryId: string,
  payload: ItemPayload,
  meta: ChangeMeta,
  row: Row,
): Applied {
  if (payload.op !== 'delete') {
    noteSecondMove(db, libraryId, payload, meta, String(row.workspace_id))
    return 'collision'
  }
  if (!wins(db, libraryId, payload, meta)) return 'outranked'
  noteApplied(db, libraryId, payload, meta)
  return 'applied'
}

/** This computer has changed the item later than somebody else deleted it, or moved it away. */
function overruleDeletion(
  db: DatabaseSync,
  libraryId: string,
  { kind, id, op, row, rowAbsent }: ItemPayload,
  meta: ChangeMeta,
  here: Row,
) {
  if (op !== 'delete' || here.deleted_at !== null) return
  if (rowAbsent) noteMovedEdit(db, libraryId, { kind, id }, meta)
  else if (kind === 'prompt') {
    const backAt = heldClock(db, libraryId, kind, id)!.ts
    bringBackOwnBlocks(db, libraryId, id, { deletedAt: String(row.deleted_at), backAt })
  }
}

/** Somebody else has changed the prompt later than this computer deleted it. */
function undoDeletion(
  db: DatabaseSync,
  libraryId: string,
  { id }: ItemPayload,
  { ts: backAt }: ChangeMeta,
  { deleted_at: deletedAt, deleted_by: deletedBy }: Row,
) {
  if (typeof deletedAt !== 'string' || deletedBy !== thisDeviceId(db)) return
  bringBackOwnBlocks(db, libraryId, id, { deletedAt, backAt })
}

/**
 * Documents and sets are saved in one way only. What a computer that knows neither makes of one
 * can't be used; whichever of the two came first, the other one counts.
 */
function compareFit({ row }: ItemPayload, here: Row): 'only the new' | 'only the stored' | null {
  const format = mergeFormat(here.format, row.format)
  if (!fitsFormat(format, row.save_mode)) return 'only the stored'
  return fitsFormat(format, here.save_mode) ? null : 'only the new'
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
  if (payload.op === 'delete' || (payload.kind !== 'block' && payload.kind !== 'prompt')) return
  if (versionsTravel(libraryId, payload) || !bringsWords(payload)) return
  if (!isKnownCopy(db, payload, meta)) captureVersion(db, payload, meta)
}

/** `change` is what became of the payload here, and `row` what was there before. */
function isWorthVersion(
  libraryId: string,
  payload: ItemPayload,
  change: ItemPayload,
  row: Row | null,
): boolean {
  const { kind, op } = payload
  if ((kind !== 'block' && kind !== 'prompt') || op === 'delete') return false
  if (versionsTravel(libraryId, payload)) return false
  if (!row || wordsDiffer(change, row)) return true
  return bringsWords(payload) && wordsDiffer(payload, row)
}

/**
 * What was joined from two changes: older versions know only the newest line, so that they get it as
 * one. Whoever made one of the two sends it.
 */
function sendMerged(db: DatabaseSync, libraryId: string, { kind, id }: ItemPayload) {
  if (getLibrary(libraryId)?.role !== 'reader') {
    enqueueNew(db, libraryId, [{ kind, id, op: 'resend' }])
  }
}

/** From a change that is older as a whole: the parts in which it is newer. */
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

function withKept(payload: ItemPayload, { kept }: Merged, here: Row): ItemPayload {
  if (!kept) return payload
  const updated_at = laterSave(here.updated_at, payload.row.updated_at)
  return { ...payload, row: { ...payload.row, ...kept, updated_at } }
}

/**
 * A computer that joins with an old copy of the library sends every item with the time of its last
 * change. That is no edit, and mostly an old version.
 */
function isKnownCopy(db: DatabaseSync, payload: ItemPayload, { ts }: ChangeMeta): boolean {
  const { updated_at, archived_at, deleted_at } = payload.row
  const isCopy = [updated_at, archived_at, deleted_at].includes(ts)
  return isCopy && historyHas(db, payload)
}

/** What was only sent again moves the clock alone, or everything would read as changed by one computer. */
function isSame(db: DatabaseSync, payload: ItemPayload, here: Row): boolean {
  const present = captureItem(db, payload.kind, here, 'upsert')
  return present !== UNREADABLE && payloadHash(present) === payloadHash(payload)
}

/** `row` is the stored one, in whatever library. */
function write(
  db: DatabaseSync,
  libraryId: string,
  payload: ItemPayload,
  meta: ChangeMeta,
  row: Row | null,
) {
  const { kind, id } = payload
  const isNewHere = row?.workspace_id !== libraryId
  if (row && isNewHere) takeOver(db, libraryId, payload)
  upsertRow(db, libraryId, payload, meta, row)
  if ((kind !== 'block' && kind !== 'prompt') || !isNewHere) return
  placeEarlyMarks(db, libraryId, kind, id, meta.selfMemberId)
  // One's stars stay with an item that somebody else has moved.
  if (row) enqueueFirstRating(db, libraryId, kind, id, meta.selfMemberId)
  placeEarlyVersions(db, libraryId, id)
  if (kind === 'prompt') placeEarlyFiles(db, libraryId, id)
}

/** The item comes from another library, with what no line brings along. */
function takeOver(db: DatabaseSync, libraryId: string, { kind, id }: ItemPayload) {
  updateRow(db, KINDS[kind].table, id, { workspace_id: libraryId })
  if (kind !== 'block' && kind !== 'prompt') return
  updateRow(db, KINDS[kind].table, id, { favorite: 0 })
  db.prepare('UPDATE item_ratings SET library_id = ? WHERE entity_type = ? AND entity_id = ?').run(
    libraryId,
    kind,
    id,
  )
  if (kind !== 'prompt') return
  db.prepare('UPDATE prompt_file_versions SET workspace_id = ? WHERE prompt_id = ?').run(
    libraryId,
    id,
  )
}

function upsertRow(
  db: DatabaseSync,
  libraryId: string,
  payload: ItemPayload,
  { deviceId }: ChangeMeta,
  row: Row | null,
) {
  const { kind, id, via } = payload
  const { table, tombstone }: Kind = KINDS[kind]
  const values: Record<string, SQLInputValue> = {
    ...storedRow(KINDS[kind], payload.row),
    updated_by: deviceId,
    updated_via: via,
  }
  if (kind === 'prompt') values.format = mergeFormat(row?.format, payload.row.format)
  keepLeftOut(payload, values, row)
  placeInFolder(db, libraryId, kind, id, values)
  if (tombstone) values.deleted_by = values.deleted_at === null ? null : deviceId
  if (kind === 'expectedOutput') values.attachment_path = storeAttachment(payload, row)
  if (row) updateRow(db, table, id, values)
  else insertRow(db, table, { id, workspace_id: libraryId, ...values })
}

/** Gives the name of the stored file. Only the first attachment counts. */
function storeAttachment({ id, row, attachments }: ItemPayload, before: Row | null): string | null {
  const path = (before?.attachment_path as string | null | undefined) ?? null
  const isNamed =
    row.attachment_filename !== null && row.attachment_size === before?.attachment_size
  // The sender has lost the file. It is still here.
  if (!attachments && isNamed) return path
  if (path !== null) deleteAttachmentsOnCommit([path])
  if (!attachments) return null
  const [{ dataBase64, filename }] = attachments
  const bytes = Buffer.from(dataBase64, 'base64')
  if (bytes.length > MAX_EXPECTED_OUTPUT_ATTACHMENT_BYTES) return null
  return writeAttachment(bytes, id, filename)
}

function removeRow(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: ItemPayload,
  here: Row | null,
) {
  if (!here) return
  if (kind === 'folder') return deleteFolderRow(db, libraryId, id)
  db.prepare(`DELETE FROM ${KINDS[kind].table} WHERE id = ?`).run(id)
  if (typeof here.attachment_path === 'string') deleteAttachmentsOnCommit([here.attachment_path])
}
