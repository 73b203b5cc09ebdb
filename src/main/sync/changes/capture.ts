/** What an item is like now, as a payload for the other computers. */

import type { DatabaseSync } from 'node:sqlite'
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'
import { isSafeId } from '../../../shared/schemas/ids.ts'
import { readAttachment } from '../../library/attachments.ts'
import { goneAmong } from '../../library/blocks/missingBlocks.ts'
import { textsSeenOf } from '../../library/deletedForever.ts'
import { readDevice } from '../../storage/device.ts'
import { UNREADABLE, type Unreadable } from '../../storage/encryption.ts'
import type { Row } from '../../storage/records.ts'
import { parseBlockRefs } from '../../storage/storedLists.ts'
import { thisAppVersion } from '../store/appVersions.ts'
import { readClock } from './clocks.ts'
import { plainRow, readItemRow } from './columns.ts'
import { wantedFolder } from './folders.ts'
import { KINDS, type Kind } from './kinds.ts'
import { captureFavorite, captureRating } from './marks.ts'
import { unknownColumns } from './olderVersions.ts'
import type { ChangeAttachment, ChangePayload, PayloadKind, SyncedKind } from './payload.ts'
import { capturePreference } from './preferences.ts'
import { emptyDelete, soundPayload, validatePayload } from './readPayload.ts'
import { heardOf } from './unheard.ts'
import { captureVersionChange } from './versions.ts'

type CaptureOp = ChangePayload['op'] | 'seed'

/**
 * Null when there is nothing to say of it. `UNREADABLE` for what is damaged here, or would be
 * refused by everybody else whatever its size: it has to wait until it is mended.
 */
export function capturePayload(
  db: DatabaseSync,
  libraryId: string,
  kind: PayloadKind,
  id: string,
  op: CaptureOp,
): ChangePayload | Unreadable | null {
  if (!isSafeId(id)) return null
  const payload = captureKind(db, libraryId, kind, id, op)
  if (payload === null || payload === UNREADABLE || isEmptyDelete(payload)) return payload
  // Whatever is wrong with an item, or however large it is: that it is deleted can be told.
  if (payload.op === 'delete') return validatePayload(payload) ? payload : emptyDelete(kind, id)
  return soundPayload(payload) ? payload : UNREADABLE
}

function captureKind(
  db: DatabaseSync,
  libraryId: string,
  kind: PayloadKind,
  id: string,
  op: CaptureOp,
): ChangePayload | Unreadable | null {
  if (kind === 'preference') return capturePreference(db, libraryId, id, op === 'seed')
  if (kind === 'favorite') return captureFavorite(db, libraryId, id, op === 'seed')
  if (kind === 'version') return captureVersionChange(db, libraryId, id)
  if (op === 'seed') return null
  if (kind === 'rating') return captureRating(db, libraryId, id)
  if (kind === 'ack') return captureAck(db, id)

  const row = readItemRow(db, kind, id)
  const { tombstone }: Kind = KINDS[kind]
  if (op === 'delete' && !tombstone) return emptyDelete(kind, id)
  if (row?.workspace_id !== libraryId) {
    if (op !== 'delete') return null
    const gone = emptyDelete(kind, id)
    if (kind !== 'block' && kind !== 'prompt') return gone
    if (row) return { ...gone, heard: heardOf(db, libraryId, { kind, id }) }
    const textsSeen = textsSeenOf(db, libraryId, kind, id)
    const leftAt = readClock(db, libraryId, 'left', `${id}:${kind}`)?.ts
    return { ...gone, ...(textsSeen && { textsSeen }), ...(leftAt && { leftAt }) }
  }
  if (row.deleted_at && readClock(db, libraryId, 'left', `${id}:${kind}`)) {
    return emptyDelete(kind, id)
  }
  const payload = captureItem(db, kind, row, op)
  // The text is lost, but that the item is deleted can be told.
  if (payload === UNREADABLE) return row.deleted_at ? emptyDelete(kind, id) : UNREADABLE
  for (const column of unknownColumns(db, kind, row)) delete payload.row[column]
  const hasHistory = kind === 'block' || kind === 'prompt' || kind === 'skillFile'
  const named = kind === 'prompt' ? (parseBlockRefs(row.block_ids as string | null) ?? []) : []
  const goneBlocks = goneAmong(
    db,
    named.map(({ blockId }) => blockId),
  )
  const insteadOf = readClock(db, libraryId, 'instead', `${id}:${kind}`)?.rowHash
  return {
    ...payload,
    aiAssist: latestAiMarker(db, kind, id),
    ...(insteadOf && { insteadOf }),
    ...(goneBlocks.length > 0 && { goneBlocks }),
    ...(hasHistory && libraryId === PERSONAL_LIBRARY_ID && { history: 'sent' }),
  }
}

/** Without what its history says of it. */
export function captureItem(
  db: DatabaseSync,
  kind: SyncedKind,
  stored: Row,
  op: ChangePayload['op'],
): ChangePayload | Unreadable {
  const plain = plainRow(KINDS[kind], stored)
  if (plain === UNREADABLE) return UNREADABLE
  const row = { ...plain, ...wantedFolder(db, kind, stored) }
  if (kind === 'prompt') {
    const blockIds = usableReferences(row.block_ids, 'blockId')
    const promptIds = usableReferences(row.prompt_ids, 'promptId')
    if (blockIds === UNREADABLE || promptIds === UNREADABLE) return UNREADABLE
    row.block_ids = blockIds
    row.prompt_ids = promptIds
  }
  const attachments = kind === 'expectedOutput' ? attachmentsOf(stored) : []
  return {
    kind,
    op: opOf(stored, op),
    id: String(stored.id),
    row,
    via: stored.updated_via === 'ai-app' ? 'ai-app' : 'app',
    aiAssist: null,
    ...(attachments.length > 0 && { attachments }),
  }
}

/** An item that was deleted and brought back since it was noted is there again. */
function opOf({ deleted_at: deletedAt }: Row, noted: ChangePayload['op']): ChangePayload['op'] {
  if (deletedAt != null) return 'delete'
  return noted === 'delete' ? 'upsert' : noted
}

/** The AI suggestion behind the item's newest version. */
function latestAiMarker(db: DatabaseSync, kind: SyncedKind, id: string): ChangePayload['aiAssist'] {
  if (kind !== 'block' && kind !== 'prompt') return null
  const version = db
    .prepare(`
      SELECT ai_provider AS provider, ai_model AS model FROM ${kind}_versions WHERE ${kind}_id = ?
      ORDER BY created_at DESC, rowid DESC LIMIT 1`)
    .get(id) as { provider: string | null; model: string | null } | undefined
  const { provider, model } = version ?? {}
  return provider && model ? { provider, model } : null
}

/**
 * A stored list without the entries that name nothing: for one of them, every other computer would
 * refuse the prompt.
 */
function usableReferences(stored: unknown, key: 'blockId' | 'promptId'): unknown {
  if (stored === null || stored === '') return stored
  const list = parseJson(String(stored))
  if (!Array.isArray(list)) return UNREADABLE
  const usable = list.flatMap((entry: unknown) => {
    if (isPlainObject(entry)) return isSafeId(entry[key]) ? entry : []
    if (!isSafeId(entry)) return []
    // Older lists hold bare ids. Of prompts, others don't take them.
    return key === 'blockId' ? entry : { promptId: entry }
  })
  const isWhole = usable.length === list.length && usable.every((entry, at) => entry === list[at])
  return isWhole ? stored : JSON.stringify(usable)
}

/** A file that is missing or damaged is left out; the row still tells what it was. */
function attachmentsOf(output: Row): ChangeAttachment[] {
  const { attachment_path: path, attachment_filename: filename, attachment_mime: mime } = output
  const bytes = typeof path === 'string' ? readAttachment(path) : null
  if (bytes === null || bytes === UNREADABLE) return []
  return [
    {
      ref: 'attachment',
      filename: String(filename ?? 'attachment'),
      mimeType: String(mime ?? 'application/octet-stream'),
      dataBase64: bytes.toString('base64'),
    },
  ]
}

/** Tells that this computer has the library's key of that number, with what it says of itself. */
function captureAck(db: DatabaseSync, epoch: string): ChangePayload {
  const appVersion = thisAppVersion()
  const row = {
    deviceName: readDevice(db).device_name,
    ...(appVersion !== null && { appVersion }),
  }
  return { kind: 'ack', op: 'upsert', id: epoch, row, via: 'app', aiAssist: null }
}

function isEmptyDelete({ op, row }: ChangePayload): boolean {
  return op === 'delete' && Object.keys(row).length === 0
}
