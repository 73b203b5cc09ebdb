/** Changes of all items but Skill files: a newer one is written, and of an older one the words are kept. */

import type { DatabaseSync, SQLInputValue } from 'node:sqlite'
import { MAX_EXPECTED_OUTPUT_ATTACHMENT_BYTES } from '../../../shared/libraries.ts'
import { deleteAttachmentsOnCommit, writeAttachment } from '../../library/attachments.ts'
import { UNREADABLE } from '../../storage/encryption.ts'
import type { Row } from '../../storage/records.ts'
import { insertRow, updateRow } from '../../storage/rows.ts'
import { captureItem } from './capture.ts'
import { noteApplied, wins } from './clocks.ts'
import { hasLeft } from './collisions.ts'
import { readItemRow, storedRow } from './columns.ts'
import { deleteFolderRow, fileEarlyArrivals, placeInFolder } from './folders.ts'
import { KINDS, type Kind } from './kinds.ts'
import { markLeft } from './leaving.ts'
import { enqueueFirstRating, placeEarlyMarks } from './marks.ts'
import { fillLeftOut, fitsFormat, keepLeftOut, mergeFormat, noteLeftOut } from './olderVersions.ts'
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
  if (isElsewhere && !hasLeft(db, row)) return 'collision'
  const here = isElsewhere ? null : row

  const fit = kind === 'prompt' && here && !payload.rowAbsent ? compareFit(payload, here) : null
  if (!wins(db, libraryId, payload, meta) && fit !== 'only the new') {
    if (here) keepOutranked(db, libraryId, payload, meta, here)
    return 'outranked'
  }
  if (fit === 'only the stored') return 'skipped'

  if (payload.rowAbsent) {
    if (here) markLeft(db, libraryId, payload, meta, here)
  } else if (op === 'delete' && !(KINDS[kind] as Kind).tombstone) {
    removeRow(db, libraryId, payload, here)
  } else if (op !== 'delete' || !isElsewhere) {
    if (!here || !isSame(db, payload, here)) write(db, libraryId, payload, meta, row)
    noteLeftOut(db, libraryId, payload, here !== null)
  }
  noteApplied(db, libraryId, payload, meta)
  if (kind === 'folder' && op !== 'delete') fileEarlyArrivals(db, libraryId, payload.id)
  return 'applied'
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
  if (!versionsTravel(libraryId, payload) && !isKnownCopy(db, payload, meta)) {
    captureVersion(db, payload, meta)
  }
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
  const { kind, id, op } = payload
  const isVersioned = kind === 'block' || kind === 'prompt'
  const isNewHere = row?.workspace_id !== libraryId
  if (row && isNewHere) takeOver(db, libraryId, payload)
  upsertRow(db, libraryId, payload, meta, row)
  if (isVersioned && op !== 'delete' && !versionsTravel(libraryId, payload)) {
    if (!row || wordsDiffer(payload, row)) captureVersion(db, payload, meta)
  }
  if (!isVersioned || !isNewHere) return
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
