/**
 * Signs changes of the member list as its next version. Nobody but the approving computer may, or
 * the primary owner with their own key.
 */

import { getDb } from '../../storage/database.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { amApproving, amPrimary, headOf, privateOf, requireHead } from '../folder/context.ts'
import { writeToFolder } from '../folder/files.ts'
import type { PassContext } from '../folder/passContext.ts'
import type { PersonKeys } from '../format/ids.ts'
import {
  type MemberListRecord,
  recordFileBytes,
  recordPath,
  versionHash,
} from '../format/records.ts'
import { applyOps } from '../members/applyOps.ts'
import { buildVersion, type VersionSigner } from '../members/buildVersion.ts'
import { openEpochKeys } from '../members/epochKeys.ts'
import type { MemberListOp } from '../members/operations.ts'
import { approvingDeviceOf, memberOfPerson } from '../members/record.ts'
import { wellFormed } from '../members/wellFormed.ts'
import { seenBoundaries } from '../store/boundaries.ts'
import { pcNamer } from '../store/pcNames.ts'
import { saveChain, saveEpochKeys } from '../store/records.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'
import { actOnHead } from './actOnHead.ts'

/**
 * Null when everything is so already. `person` signs in place of this computer. `evenAsCopy`: also where
 * another copy of it may sign as well.
 */
export async function signOps(
  ctx: PassContext,
  ops: readonly MemberListOp[],
  person: PersonKeys | null = null,
  { evenAsCopy = false } = {},
): Promise<MemberListRecord | null> {
  const head = requireHead(ctx)
  if (ctx.isDisputed)
    throw new SyncError(409, SYNC_MESSAGES.chooseListFirst(ctx.library), 'CHOOSE_LIST')
  if (person) takeKeysOf(ctx, head, person)
  else assertApproving(ctx)
  if (ctx.row.stopped === 'clone' && !evenAsCopy) {
    throw new SyncError(409, SYNC_MESSAGES.stopped, 'STOPPED')
  }
  const opened = privateOf(ctx, head)
  if (!opened) throw new SyncError(409, SYNC_MESSAGES.notMember)
  const { applied, ...list } = applyOps(head, opened, ops, ctx.lib.personal)
  if (applied.length === 0) return null

  const seen = seenBoundaries(ctx.libraryId, ctx.device.deviceId, ctx.chain)
  for (const op of applied) {
    if (op.type === 'abandon-gap' && op.behind) seen.set(op.deviceId, op.behind)
  }
  const { version, epochKeys } = buildVersion({
    ...list,
    lib: ctx.lib,
    prev: head,
    signer: signerOf(ctx, person),
    epochKeys: ctx.keys,
    seen,
    now: ctx.now(),
  })
  const verdict = wellFormed(head, version, ctx.lib)
  if (!verdict.ok) throw new SyncError(409, `That change isn’t allowed (${verdict.reason}).`)

  // First the folder: whatever is stored here has to be there for everybody.
  if (ctx.location && !ctx.writable) throw new SyncError(503, SYNC_MESSAGES.offline, 'OFFLINE')
  await writeToFolder(ctx, recordPath(version), recordFileBytes(version), 'create')
  const chain = [...ctx.chain, version]
  withTransaction(getDb(), () => {
    saveChain(ctx.libraryId, chain, [], new Map([[versionHash(version), applied]]))
    saveEpochKeys(ctx.libraryId, epochKeys)
  })
  ctx.chain = chain
  ctx.keys = epochKeys
  await actOnHead(ctx, head)
  return version
}

/** Refuses on any other computer, and says which one it is. */
export function assertApproving(ctx: PassContext) {
  if (amApproving(ctx)) return
  if (!amPrimary(ctx)) throw new SyncError(403, SYNC_MESSAGES.notPrimary, 'NOT_PRIMARY')
  const head = headOf(ctx)!
  const approvingId = approvingDeviceOf(head)
  const pcs = pcNamer(ctx.libraryId, head, privateOf(ctx, head), ctx.device.deviceId)
  const pc = approvingId ? pcs.label(approvingId) : 'the computer you open your recovery kit on'
  throw new SyncError(403, SYNC_MESSAGES.notApprovingPc({ pc }), 'NOT_APPROVING_PC')
}

/** The primary owner's own copy of the library's key serves where this computer has none yet. */
function takeKeysOf(ctx: PassContext, head: MemberListRecord, person: PersonKeys) {
  const member = memberOfPerson(head, person.personId)
  if (member?.memberId !== head.primaryOwner) {
    throw new SyncError(403, SYNC_MESSAGES.notPrimary, 'NOT_PRIMARY')
  }
  const opened = openEpochKeys(head, person.personId, person)
  if (opened) ctx.keys = new Map([...ctx.keys, ...opened])
}

function signerOf({ device }: PassContext, person: PersonKeys | null): VersionSigner {
  return person
    ? { kind: 'person', personId: person.personId, signPrivateKey: person.signPrivateKey }
    : { kind: 'device', deviceId: device.deviceId, signPrivateKey: device.signPrivateKey }
}
