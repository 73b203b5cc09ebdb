/** Changes of all items but Skill files: each part of an item is as its newest change says, and of the older ones the words are kept. */

import type { DatabaseSync, SQLInputValue } from 'node:sqlite'
import { MAX_EXPECTED_OUTPUT_ATTACHMENT_BYTES } from '../../../../shared/libraries.ts'
import { deleteAttachmentsOnCommit, writeAttachment } from '../../../library/attachments.ts'
import { noteDeletedElsewhere } from '../../../library/blocks/missingBlocks.ts'
import { noteComing } from '../../../library/comings.ts'
import { thisDeviceId } from '../../../storage/device.ts'
import { UNREADABLE } from '../../../storage/encryption.ts'
import type { Row } from '../../../storage/records.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import { forget, recallAll } from '../../../storage/remembered/recall.ts'
import { insertRow, updateRow } from '../../../storage/rows.ts'
import { rememberedAuthor } from '../belongings/commentAuthors.ts'
import { enqueueFirstRating, placeEarlyMarks } from '../belongings/marks.ts'
import { isKeptByPrompt } from '../belongings/ownBlocks.ts'
import { captureVersion, placeEarlyVersions } from '../belongings/versions.ts'
import {
  isWorthVersion,
  keepUnsent,
  sendMerged,
  takeOlder,
  withKept,
} from '../bothChanged/crossing.ts'
import { keepLostWords } from '../bothChanged/lostWords.ts'
import { mergeParts } from '../bothChanged/mergeParts.ts'
import { fitsFormat, keepLeftOut, mergeFormat, noteLeftOut } from '../bothChanged/olderVersions.ts'
import { noteReading } from '../bothChanged/readWords.ts'
import { overruleDeletion, undoDeletion } from '../gone/deletions.ts'
import { deleteForever, isForever } from '../gone/forever.ts'
import { noteApplied, wins } from '../items/clocks.ts'
import { readItemRow, storedRow } from '../items/columns.ts'
import { deleteFolderRow, fileEarlyArrivals, placeInFolder } from '../items/folders.ts'
import { captureItem } from '../items/itemPayload.ts'
import { KINDS, type Kind } from '../items/kinds.ts'
import { waitingRow } from '../items/outbox.ts'
import { hasParts, heldTimes, noteTimesTold, saveTimes } from '../items/partTimes.ts'
import type { Applied, ChangeMeta, ItemPayload, SyncedKind } from '../items/payload.ts'
import { payloadHash } from '../items/payloadHash.ts'
import { mayComeHere } from '../moved/collisions.ts'
import { markMovedAway, noteBackHere, noteMove, wentAlong } from '../moved/movedAway.ts'
import { noteInstead } from '../moved/returned.ts'
import {
  forgetToSplit,
  isMovedFromHere,
  noteSecondMove,
  noteSecondMover,
  noteUnheard,
} from '../moved/splitting.ts'
import { placeEarlyFiles } from './skillFiles.ts'

export function applyItem(
  db: DatabaseSync,
  libraryId: string,
  payload: ItemPayload,
  meta: ChangeMeta,
): Applied {
  const { kind, op, insteadOf, goneBlocks } = payload
  if (insteadOf) noteInstead(db, libraryId, payload, insteadOf)
  if (goneBlocks) noteDeletedElsewhere(db, libraryId, goneBlocks)
  const row = readItemRow(db, kind, payload.id)
  const isElsewhere = row !== null && row.workspace_id !== libraryId
  if (isElsewhere && !mayComeHere(db, kind, row)) return passBy(db, libraryId, payload, meta, row)
  const here = isElsewhere ? null : row
  if (here) forgetToSplit(db, libraryId, payload, meta)
  if (here && op !== 'delete') removeUncounted(db, libraryId, payload.id)

  const hasRow = !payload.rowAbsent && (op !== 'delete' || (KINDS[kind] as Kind).tombstone === true)
  const fit = kind === 'prompt' && here && hasRow ? compareFit(payload, here) : null
  const merged =
    here && hasRow && !fit && hasParts(kind)
      ? mergeParts(db, libraryId, { ...payload, kind }, meta, here)
      : null
  for (const unread of merged?.unread ?? []) {
    // By the name that it has from now on.
    const named = { ...here!, name: (merged!.taken?.name ?? here!.name) as string }
    keepLostWords(db, libraryId, kind, named, unread.words, { ts: meta.ts, doubt: unread.doubt })
  }
  if (merged) noteReading(db, libraryId, payload, meta)
  const clock = readClock(db, libraryId, kind, payload.id)
  const wasLastHere = clock !== null && clock.deviceId === thisDeviceId(db)
  const isTeller = wasLastHere || merged?.isStillNews === true
  if (!wins(db, libraryId, payload, meta, 0, clock) && fit !== 'only the new') {
    if (!here) return 'outranked'
    const isMine = wasLastHere || waitingRow(db, libraryId, kind, payload.id) !== null
    overruleDeletion(db, libraryId, payload, meta, { here, isMine })
    const taken = takeOlder(db, libraryId, payload, meta, here, merged)
    if (taken === 'applied' && isTeller) sendMerged(db, libraryId, payload)
    return taken
  }
  if (fit === 'only the stored') return 'skipped'

  if (isForever(libraryId, payload, meta)) {
    if (here) deleteForever(db, payload, meta, here)
  } else if (payload.rowAbsent) {
    const isKept = here?.deleted_at === null && noteUnheard(db, libraryId, payload, meta)
    if (!here) noteMove(db, libraryId, 'movedAway', payload, meta)
    else if (!isKept) markMovedAway(db, libraryId, payload, meta, here)
  } else if (!hasRow) {
    if (here) keepUnsent(db, libraryId, kind, here, meta)
    if (!here || !wentAlong(db, libraryId, here, meta)) removeRow(db, libraryId, payload, here)
  } else if (op !== 'delete' || !isElsewhere) {
    const change = merged ? withKept(payload, merged, here!) : payload
    if (!here || !isSame(db, change, here)) write(db, libraryId, change, meta, row)
    if (isWorthVersion(libraryId, payload, change, row)) captureVersion(db, payload, meta)
    noteLeftOut(db, libraryId, payload, here !== null)
    if (kind === 'prompt' && here && op !== 'delete')
      undoDeletion(db, libraryId, payload, meta, here)
  }
  noteBackHere(db, libraryId, payload, isElsewhere)
  if (isElsewhere && op !== 'delete') noteComing(db, libraryId, payload, meta.ts)
  // Without a row, a line says nothing of what stands here.
  const untold = here && payload.rowAbsent && hasParts(kind)
  const times = untold ? heldTimes(db, libraryId, kind, payload.id) : merged?.times
  noteApplied(db, libraryId, payload, meta, merged ?? {})
  if (times) saveTimes(db, libraryId, payload.id, times)
  else if (hasParts(kind)) noteTimesTold(db, libraryId, { ...payload, kind }, meta)
  if (merged?.kept && isTeller) sendMerged(db, libraryId, payload)
  if (kind === 'folder' && op !== 'delete') fileEarlyArrivals(db, libraryId, payload.id)
  return 'applied'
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
  const isMine = isMovedFromHere(db, libraryId, payload)
  if (!wins(db, libraryId, payload, meta)) return 'outranked'
  if (payload.op !== 'delete') {
    noteSecondMove(db, libraryId, payload, meta, String(row.workspace_id))
    return 'collision'
  }
  if (payload.rowAbsent) noteMove(db, libraryId, 'movedAway', payload, meta)
  if (isMine && payload.rowAbsent) noteSecondMover(db, payload, meta, String(row.workspace_id))
  // If it was moved from here, the others are still to hear of that.
  noteApplied(db, libraryId, payload, meta, { isStillNews: true })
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
  enqueueFirstRating(db, libraryId, kind, id, meta.selfMemberId)
  placeEarlyVersions(db, libraryId, id)
  if (kind === 'prompt') placeEarlyFiles(db, libraryId, id)
}

/** The item comes from another library, with what no line brings along. */
function takeOver(db: DatabaseSync, libraryId: string, { kind, id }: ItemPayload) {
  updateRow(db, KINDS[kind].table, id, { workspace_id: libraryId })
  if (kind !== 'block' && kind !== 'prompt') return
  updateRow(db, KINDS[kind].table, id, { favorite: 0 })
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
    updated_by: authorBefore(db, libraryId, payload, row) ?? deviceId,
    updated_via: via,
  }
  if (kind === 'prompt') values.format = mergeFormat(row?.format, payload.row.format)
  keepLeftOut(payload, values, row)
  placeInFolder(db, libraryId, kind, id, values)
  if (kind === 'block' && isKeptByPrompt(db, libraryId, payload.row)) values.deleted_at = null
  if (tombstone) values.deleted_by = values.deleted_at === null ? null : deviceId
  if (kind === 'expectedOutput') values.attachment_path = storeAttachment(payload, row)
  if (row) updateRow(db, table, id, values)
  else insertRow(db, table, { id, workspace_id: libraryId, ...values })
}

/** Of a comment that only comes back, or goes to another library with its item. */
function authorBefore(
  db: DatabaseSync,
  libraryId: string,
  payload: ItemPayload,
  row: Row | null,
): string | null {
  if (!row) return rememberedAuthor(db, libraryId, payload)
  const isMoved = payload.kind === 'note' && row.workspace_id !== libraryId
  return isMoved && isSame(db, payload, row) ? (row.updated_by as string | null) : null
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

/** What counts of it has lines of its own. */
function removeUncounted(db: DatabaseSync, libraryId: string, ownerId: string) {
  for (const { key, ...held } of recallAll(db, libraryId, 'uncounted')) {
    if (held.ownerId !== ownerId) continue
    const [id, word] = key
    const kind = word as SyncedKind
    forget(db, libraryId, 'uncounted', key)
    if (readClock(db, libraryId, kind, id) || waitingRow(db, libraryId, kind, id)) continue
    removeRow(db, libraryId, { kind, id }, readItemRow(db, kind, id))
  }
}

function removeRow(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: { kind: SyncedKind; id: string },
  here: Row | null,
) {
  if (!here) return
  if (kind === 'folder') return deleteFolderRow(db, libraryId, id)
  db.prepare(`DELETE FROM ${KINDS[kind].table} WHERE id = ?`).run(id)
  if (typeof here.attachment_path === 'string') deleteAttachmentsOnCommit([here.attachment_path])
}
