/** Makes the context of an operation, and answers what every operation asks of it. */

import { getDb } from '../../storage/database.ts'
import { getLibrary } from '../../storage/libraries.ts'
import { onCommit } from '../../storage/transactions.ts'
import { libraryContext } from '../format/libraryFile.ts'
import type { MemberListRecord, RecordPrivate } from '../format/records.ts'
import { syncHost } from '../host.ts'
import { decryptPrivate } from '../members/privatePart.ts'
import {
  approvingDeviceOf,
  deviceIsActive,
  findDevice,
  type ListedDevice,
} from '../members/record.ts'
import { loadDeviceKeys, lostDeviceIdIn } from '../store/deviceKeys.ts'
import { loadChain, loadEpochKeys } from '../store/records.ts'
import { getSyncRow, libraryFileOf, type SyncRowPatch, updateSyncRow } from '../store/syncRow.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'
import { locationFor } from './locations.ts'
import type { PassContext } from './passContext.ts'

/** `device` stands for this computer where its own keys are lost. */
export function loadContext(libraryId: string, device = loadDeviceKeys()): PassContext {
  const library = getLibrary(libraryId)
  if (!library) throw new SyncError(404, 'Library not found')
  const row = getSyncRow(libraryId)
  const file = row && libraryFileOf(row)
  if (file && !device && lostDeviceIdIn(libraryId)) {
    throw new SyncError(409, SYNC_MESSAGES.keysLost({ library: library.name }), 'KEYS_LOST')
  }
  if (!file || !device) throw new SyncError(409, SYNC_MESSAGES.noLocation, 'NO_LOCATION')
  return {
    libraryId,
    syncId: row.sync_id,
    library,
    lib: libraryContext(file),
    location: library.location === null ? null : locationFor(library.location),
    device,
    now: syncHost().now,
    row,
    chain: loadChain(libraryId),
    keys: loadEpochKeys(libraryId),
    writable: false,
    kitOf: null,
    isDisputed: false,
  }
}

/** Changes the library's sync row. In a transaction that is undone, the context keeps the old one. */
export function patchRow(ctx: PassContext, patch: SyncRowPatch) {
  updateSyncRow(ctx.libraryId, patch, getDb())
  onCommit(() => {
    ctx.row = { ...ctx.row, ...patch }
  })
}

export function headOf({ chain }: PassContext): MemberListRecord | null {
  return chain.at(-1) ?? null
}

export function requireHead(ctx: PassContext): MemberListRecord {
  const head = headOf(ctx)
  if (!head) throw new SyncError(409, SYNC_MESSAGES.waitingForRecord)
  return head
}

/** This computer in the newest member list, in any state; null when it isn't listed. */
export function myEntry(ctx: PassContext): ListedDevice | null {
  const head = headOf(ctx)
  return head && findDevice(head, ctx.device.deviceId)
}

/** This computer's entry, if it belongs to the library now. */
export function myActiveEntry(ctx: PassContext): ListedDevice | null {
  const me = myEntry(ctx)
  return me && deviceIsActive(me.member, me.device) ? me : null
}

/** Whether this is a computer of the primary owner. */
export function amPrimary(ctx: PassContext): boolean {
  const me = myActiveEntry(ctx)
  return me !== null && me.member.memberId === headOf(ctx)!.primaryOwner
}

/** Whether this is the one computer that signs changes of the member list. */
export function amApproving(ctx: PassContext): boolean {
  return amPrimary(ctx) && approvingDeviceOf(headOf(ctx)!) === ctx.device.deviceId
}

/** Null where this computer doesn't hold the key. */
export function privateOf({ keys }: PassContext, record: MemberListRecord): RecordPrivate | null {
  const key = keys.get(record.keyring.epoch)
  return key ? decryptPrivate(record, key) : null
}

/** Of the newest version that this computer can open: whoever was removed goes on knowing the others' names. */
export function knownPrivateOf(ctx: PassContext): RecordPrivate | null {
  const opened = ctx.chain.findLast((record) => privateOf(ctx, record) !== null)
  return opened ? privateOf(ctx, opened) : null
}
