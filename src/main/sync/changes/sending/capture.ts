/** What an item is like now, as a payload for the other computers. */

import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../../../shared/items.ts'
import { isSafeId } from '../../../../shared/schemas/ids.ts'
import { goneAmong } from '../../../library/blocks/missingBlocks.ts'
import { textsSeenOf } from '../../../library/deletedForever.ts'
import { readDevice } from '../../../storage/device.ts'
import { UNREADABLE, type Unreadable } from '../../../storage/encryption.ts'
import { recall } from '../../../storage/remembered/recall.ts'
import { parseBlockRefs } from '../../../storage/storedLists.ts'
import { thisAppVersion } from '../../store/appVersions.ts'
import { capturePreference } from '../arriving/preferences.ts'
import { emptyDelete, soundPayload, validatePayload } from '../arriving/readPayload.ts'
import { captureFavorite, captureRating } from '../belongings/marks.ts'
import { captureVersionChange } from '../belongings/versions.ts'
import { unknownColumns } from '../bothChanged/olderVersions.ts'
import { readItemRow } from '../items/columns.ts'
import { captureItem } from '../items/itemPayload.ts'
import { KINDS, type Kind } from '../items/kinds.ts'
import type { ChangePayload, PayloadKind, SyncedKind } from '../items/payload.ts'
import { heardOf } from '../moved/unheard.ts'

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
    const leftAt = recall(db, libraryId, 'movedAway', [id, kind])?.movedAt
    return { ...gone, ...(textsSeen && { textsSeen }), ...(leftAt && { leftAt }) }
  }
  if (row.deleted_at && recall(db, libraryId, 'movedAway', [id, kind])) {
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
  const insteadOf = recall(db, libraryId, 'insteadOf', [id, kind])?.itemId
  return {
    ...payload,
    aiAssist: latestAiMarker(db, kind, id),
    ...(insteadOf && { insteadOf }),
    ...(goneBlocks.length > 0 && { goneBlocks }),
    ...(hasHistory && libraryId === PERSONAL_LIBRARY_ID && { history: 'sent' }),
  }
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
