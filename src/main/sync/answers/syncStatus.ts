/** How a library's sync stands, as the last pass left it. Reads the database alone. */

import { approvalCode } from '../../../shared/approvalCode.ts'
import type { Library } from '../../../shared/items.ts'
import type { SyncIssue, SyncStatus } from '../../../shared/schemas/sharing.ts'
import { getDb } from '../../storage/database.ts'
import { getProfile } from '../../storage/identity.ts'
import { getLibrary, requireLibrary } from '../../storage/libraries.ts'
import type { MemberListRecord, RecordPrivate } from '../format/records.ts'
import { decryptPrivate } from '../members/privatePart.ts'
import { approvingDeviceOf, deviceIsActive, findDevice } from '../members/record.ts'
import { heldDeviceId, lostDeviceIdIn } from '../store/deviceKeys.ts'
import { isInStep } from '../store/inStep.ts'
import { openIssues } from '../store/issues.ts'
import { pcLabel, pcNamer } from '../store/pcNames.ts'
import { loadChain, loadEpochKeys } from '../store/records.ts'
import { getSyncRow, listSyncRows, type SyncRow } from '../store/syncRow.ts'
import { needsAttention } from '../texts/issues.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'

export function getSyncStatus(libraryId: string): SyncStatus {
  const library = requireLibrary(getDb(), libraryId)
  const row = getSyncRow(libraryId)
  const issues = row ? issuesOf(library, row) : []
  const head = (row && loadChain(libraryId).at(-1)) ?? null
  const status = {
    libraryId,
    state: stateOf(library, row, issues),
    member: false,
    primary: false,
    approving: false,
    approvingPc: null,
    waitingForApproval: row !== null && row.pending_request !== null,
    approvalCode: null,
    pc: null,
    headVersion: head?.version ?? 0,
    issues,
  }
  const deviceId = row && heldDeviceId()
  if (!deviceId) return status

  const code = { approvalCode: approvalCode(deviceId), pc: ownPcLabel(deviceId) }
  const me = head && findDevice(head, deviceId)
  if (!me) return { ...status, ...code }
  const member = deviceIsActive(me.member, me.device)
  const primary = member && me.member.memberId === head.primaryOwner
  const approvingId = primary ? approvingDeviceOf(head) : null
  const pcs = pcNamer(libraryId, head, namesIn(libraryId, head), deviceId)
  return {
    ...status,
    ...code,
    member,
    primary,
    approving: approvingId === deviceId,
    approvingPc: approvingId && pcs.label(approvingId),
    waitingForApproval: status.waitingForApproval && !member,
    pc: pcs.label(deviceId),
  }
}

/** The libraries that have a shared folder. */
export function syncedLibraryIds(): string[] {
  return listSyncRows()
    .map((row) => row.library_id)
    .filter((libraryId) => (getLibrary(libraryId)?.location ?? null) !== null)
}

/** This computer's label where no member list names it. */
export function ownPcLabel(deviceId: string): string {
  return pcLabel(deviceId, getProfile().deviceName)
}

function stateOf(
  library: Library,
  row: SyncRow | null,
  issues: readonly SyncIssue[],
): SyncStatus['state'] {
  const has = (...codes: string[]) => issues.some(({ code }) => codes.includes(code))
  if (!library.connected || has('offline')) return 'offline'
  if (issues.some(({ code }) => needsAttention(code))) return 'attention'
  const isWaiting = has('waiting-for-cloud', 'record-waiting', 'gap') || !isInStep(library.id)
  return isWaiting || row?.pending_request ? 'syncing' : 'synced'
}

function issuesOf({ id, name }: Library, row: SyncRow): SyncIssue[] {
  const open = openIssues(id).map(({ code, key, message, detail, first_seen: since }) => ({
    code,
    key,
    message,
    detail,
    since,
  }))
  if (!lostDeviceIdIn(id)) return open
  // No pass could raise it: without keys there is none.
  const message = SYNC_MESSAGES.keysLost({ library: name })
  const lost = { code: 'keys-lost', key: 'this-device', message, detail: null }
  return [{ ...lost, since: row.updated_at }, ...open]
}

/** What was opened once stays so, and is asked for every few seconds. */
const opened = new WeakMap<MemberListRecord, RecordPrivate>()

/** The names in a version of the member list; null where this computer can't read them. */
export function namesIn(libraryId: string, record: MemberListRecord): RecordPrivate | null {
  const known = opened.get(record)
  if (known) return known
  const key = loadEpochKeys(libraryId).get(record.keyring.epoch)
  const names = key ? decryptPrivate(record, key) : null
  if (names) opened.set(record, names)
  return names
}
