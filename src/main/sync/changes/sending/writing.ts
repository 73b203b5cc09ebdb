/** The writer's share of the changes: what a waiting row comes to, and what is noted once it is written. */

import type { DatabaseSync } from 'node:sqlite'
import { noteFilePathSent, settleFilePaths } from '../../../library/prompts/skillFilePaths.ts'
import { UNREADABLE } from '../../../storage/encryption.ts'
import { type ItemClock, readClock, writeClock } from '../../../storage/remembered/clocks.ts'
import { hasEntries } from '../../../storage/settingEntries.ts'
import { seedRank } from '../arriving/preferences.ts'
import { rememberMovedAuthor } from '../belongings/commentAuthors.ts'
import { enqueueFirstRating } from '../belongings/marks.ts'
import { sendBelongings } from '../belongings/sendAgain.ts'
import { isByOther } from '../belongings/versions.ts'
import {
  entriesHash,
  entryTimesToSend,
  hasNewEntries,
  noteEntriesSent,
  seedTime,
} from '../bothChanged/entrySettings.ts'
import { noteLeftOut } from '../bothChanged/olderVersions.ts'
import { clockId } from '../items/clocks.ts'
import { settleFolders } from '../items/folders.ts'
import { isItemKind } from '../items/kinds.ts'
import {
  forgetSavedAnew,
  hasNewParts,
  hasParts,
  noteTimesSent,
  timesToSend,
} from '../items/partTimes.ts'
import type { ChangePayload, OutboxRow } from '../items/payload.ts'
import { payloadHash } from '../items/payloadHash.ts'
import { noteWrittenHere } from '../moved/splitting.ts'
import { capturePayload } from './capture.ts'

/** This computer, as the head of the member list has it. */
export type Writer = {
  deviceId: string
  memberId: string
  approvedIn: number
  isApproving: boolean
}

export type WaitingChange = {
  row: OutboxRow
  payload: ChangePayload
  /** Null for what has no clock: acknowledgements and versions. */
  rowHash: string | null
  seed: number
  clock: ItemClock | null
  /** It was among the deleted items, and others may have removed what hangs on it. */
  isBack?: boolean
}

/**
 * The change to write for a row. "done": there is nothing to tell, and the row can go. "damaged":
 * the row has to stay, and the others go on.
 */
export function prepareChange(
  db: DatabaseSync,
  libraryId: string,
  row: OutboxRow,
  writer: Writer,
): WaitingChange | 'done' | 'damaged' {
  const { kind, item_id: id } = row
  const clock = readClock(db, libraryId, kind, clockId(kind, id, writer.memberId))
  const captured = capturePayload(db, libraryId, kind, id, captureOp(row, clock))
  if (captured === null) return 'done'
  if (captured === UNREADABLE) return 'damaged'
  const isApproving = kind === 'preference' && captured.row.seed && writer.isApproving
  const payload = isApproving
    ? { ...captured, row: { ...captured.row, approving: true } }
    : captured

  if (kind === 'ack' || kind === 'version') return { row, payload, rowHash: null, seed: 0, clock }
  const setting = kind === 'preference' && hasEntries(id) ? id : null
  const rowHash = setting ? entriesHash(payload) : payloadHash(payload)
  const isAsTold = rowHash === clock?.rowHash
  // Somebody else may have deleted meanwhile what was deleted and brought back here.
  const isRestored = wasRestored(db, libraryId, row)
  // A mark has the id of its item, whose parts are the item's own matter.
  const isParted = hasParts(kind)
  const hasNews = setting ? hasNewEntries(db, setting) : isParted && hasNewParts(db, libraryId, id)
  if (isAsTold && !isRestored && !hasNews) {
    if (isParted) forgetSavedAnew(db, libraryId, id)
    return 'done'
  }
  const seed = seedRank(payload.row, writer.approvedIn)
  const times = setting
    ? entryTimesToSend(db, setting, seedTime(seed || ownRank(writer)))
    : timesToSend(db, libraryId, kind, id)
  Object.assign(payload, times)
  if ((kind === 'block' || kind === 'prompt') && !payload.changedAt) {
    const isAgain = row.op === 'resend' ? clock !== null : isByOther(db, kind, id)
    if (isAgain) payload.again = true
  }
  return {
    ...{ row, payload, rowHash, clock },
    seed: kind === 'favorite' ? Math.min(seed, 1) : seed,
    isBack: payload.op !== 'delete' && isRestored && !isAsTold,
  }
}

/** Of an item's rows only the last counts, but any of them may have noted it. */
function wasRestored(db: DatabaseSync, libraryId: string, { kind, item_id: id }: OutboxRow) {
  const restored = db.prepare(`
    SELECT 1 FROM sync_outbox WHERE library_id = ? AND kind = ? AND item_id = ? AND op = 'restore'`)
  return restored.get(libraryId, kind, id) !== undefined
}

function ownRank({ approvedIn, isApproving }: Writer): number {
  return seedRank({ seed: true, approving: isApproving }, approvedIn)
}

/**
 * What was a seed is sent again as one; the marks of a resend itself never travel. A setting that was
 * joined with somebody's choice is one.
 */
function captureOp({ kind, item_id: id, op }: OutboxRow, clock: ItemClock | null) {
  if (op === 'seed' && kind === 'preference' && hasEntries(id) && clock?.seed === 0) return 'upsert'
  if (op === 'resend-delete') return 'delete'
  if (op !== 'resend') return op
  const canBeSeed = kind === 'preference' || kind === 'favorite'
  return canBeSeed && clock?.seed !== 0 ? 'seed' : 'upsert'
}

/**
 * In the transaction that stores the lines, after their rows have left the outbox. Where folders
 * and files of equal paths lie depends on the times that they have just got.
 */
export function noteWritten(
  db: DatabaseSync,
  libraryId: string,
  { deviceId, memberId }: Writer,
  written: readonly (WaitingChange & { ts: string })[],
) {
  const skills = new Set<string>()
  for (const { payload, rowHash, seed, ts } of written) {
    const { kind, id, op, row } = payload
    if (rowHash === null) continue
    if (isItemKind(kind)) noteLeftOut(db, libraryId, { ...payload, kind }, true)
    if (kind === 'preference' && hasEntries(id)) noteEntriesSent(db, payload, ts)
    noteTimesSent(db, libraryId, payload, { ts, deviceId })
    noteWrittenHere(db, libraryId, payload, { ts, deviceId })
    writeClock(db, libraryId, kind, clockId(kind, id, memberId), { ts, deviceId, rowHash, seed })
    if (kind === 'note' && op === 'delete') rememberMovedAuthor(db, libraryId, id)
    if (kind !== 'skillFile' || op === 'delete') continue
    noteFilePathSent(db, libraryId, id, String(row.path))
    skills.add(String(row.prompt_id))
  }
  for (const skillId of skills) settleFilePaths(db, libraryId, skillId)
  if (written.some(({ payload }) => payload.kind === 'folder')) settleFolders(db, libraryId)

  for (const { payload, clock, isBack } of written) {
    const { kind, id } = payload
    if (kind !== 'block' && kind !== 'prompt') continue
    if (isBack) sendBelongings(db, libraryId, { kind, id })
    // The triggers note a rating that changes, but not one that an item comes with.
    if (clock === null) enqueueFirstRating(db, libraryId, kind, id, memberId)
  }
}
