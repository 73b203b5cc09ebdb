/** How a person answers a computer that asks to come in. */

import { randomUUID } from 'node:crypto'
import type { ApproveOptions, RequestView } from '../../../shared/schemas/sharing.ts'
import {
  amPrimary,
  headOf,
  loadContext,
  myActiveEntry,
  privateOf,
  requireHead,
} from '../folder/context.ts'
import { readCapped, writeToFolder } from '../folder/files.ts'
import { withLock } from '../folder/lock.ts'
import type { PassContext } from '../folder/passContext.ts'
import { canonicalBytes } from '../format/canonical.ts'
import {
  limits,
  requestPath,
  VOUCHER_FILE_RE,
  VOUCHERS_DIR,
  voucherPath,
} from '../format/layout.ts'
import { type DeviceVoucher, makeVoucher } from '../format/proofs.ts'
import type { MemberListRecord } from '../format/records.ts'
import {
  type FolderRequest,
  parseRequest,
  parseVoucher,
  requestDevicePublic,
} from '../format/requests.ts'
import { LocationError } from '../host.ts'
import { deviceIsCertified } from '../members/certified.ts'
import {
  decideRequest,
  isOutdated,
  REMOVED_MEMBER,
  type RequestDecision,
} from '../members/decideRequest.ts'
import type { MemberListOp } from '../members/operations.ts'
import { memberById, memberIsActive, memberOfPerson } from '../members/record.ts'
import { freshRead } from '../pass.ts'
import { asksOtherList } from '../records/disputes.ts'
import { handOffIdentity } from '../records/handOff.ts'
import { openRequestNote } from '../records/requestNote.ts'
import { requestView } from '../records/requestView.ts'
import { removeDeclined } from '../records/scanRequests.ts'
import { decline } from '../store/declined.ts'
import { heldDeviceId } from '../store/deviceKeys.ts'
import { clearIssue } from '../store/issues.ts'
import { noteKnown } from '../store/knownComputers.ts'
import { rememberPcName } from '../store/pcNames.ts'
import { loadChain } from '../store/records.ts'
import { listSyncRows } from '../store/syncRow.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'
import { withFolderOf } from './folderOf.ts'
import { primaryAction } from './memberActions.ts'

export async function describeRequest(libraryId: string, deviceId: string): Promise<RequestView> {
  const ctx = loadContext(libraryId)
  const { head, request, decision } = await readAsked(ctx, deviceId)
  return requestView(ctx, head, request, decision)
}

export async function approveRequest(
  libraryId: string,
  deviceId: string,
  options: ApproveOptions,
): Promise<MemberListRecord | null> {
  let isOwnKit = false
  const signed = await primaryAction(libraryId, async (ctx) => {
    const { head, request, decision } = await readAsked(ctx, deviceId)
    isOwnKit =
      decision.outcome === 'reset' &&
      decision.fromApprovedDevice &&
      decision.memberId === head.primaryOwner
    if (asksOtherList(ctx, request)) {
      throw new SyncError(404, SYNC_MESSAGES.requestMissing, 'REQUEST_MISSING')
    }
    if (isOutdated(head, request)) {
      clearIssue(libraryId, 'join-request', deviceId)
      throw new SyncError(409, SYNC_MESSAGES.requestOutdated, 'BAD_REQUEST')
    }
    const name = openRequestNote(request, ctx.device)?.deviceName
    if (name) rememberPcName(libraryId, deviceId, name, String(request.createdAt))
    return approvalOps({ ctx, head, request, decision, options })
  })
  clearIssue(libraryId, 'join-request', deviceId)
  if (isOwnKit) noteKnown([deviceId])
  if (signed) await handOffAtOnce(libraryId)
  return signed
}

/** On the primary owner's computers this request is never asked about again. */
export async function declineRequest(libraryId: string, deviceId: string) {
  decline(libraryId, deviceId)
  clearIssue(libraryId, 'join-request', deviceId)
  try {
    await withFolderOf(libraryId, async () => {
      const ctx = loadContext(libraryId)
      const probe = await ctx.location?.probe()
      ctx.writable = probe?.writable ?? false
      if (!amPrimary(ctx)) return
      await removeDeclined(ctx, headOf(ctx)!, await readRequestFile(ctx, deviceId))
    })
  } catch {
    // It is declined here: later passes clear its files away.
  }
}

/** This person says that the asking computer is theirs too; the primary owner then approves it. */
export async function vouchForDevice(libraryId: string, deviceId: string) {
  await withFolderOf(libraryId, async () => {
    const ctx = loadContext(libraryId)
    await freshRead(ctx)
    const me = myActiveEntry(ctx)
    if (!me || !deviceIsCertified(ctx.syncId, me.member, me.device)) {
      throw new SyncError(403, SYNC_MESSAGES.cantVouch, 'CANT_VOUCH')
    }
    const request = await readRequestFile(ctx, deviceId)
    if (request.kind !== 'join' || request.identity !== null) {
      throw new SyncError(409, 'That computer doesn’t need a voucher.')
    }
    const voucher = voucherOf(ctx, me.member.memberId, request)
    const path = voucherPath(ctx.device.deviceId, deviceId)
    await writeToFolder(ctx, path, canonicalBytes(voucher), 'replace')
    clearIssue(libraryId, 'vouch', deviceId)
  })
}

/**
 * The computers that are in a library on the word of this one: they may have to go with it. One of the person's
 * own goes from all their libraries, and so do those that it let in elsewhere.
 */
export function vouchedBy(libraryId: string, deviceId: string): string[] {
  const own = heldDeviceId()
  const listed = (id: string) => loadChain(id).at(-1)?.members ?? []
  const isOwn = listed(libraryId).some(({ devices }) =>
    [own, deviceId].every((id) => devices.some((device) => device.deviceId === id)),
  )
  const places = isOwn ? listSyncRows().map((row) => row.library_id) : [libraryId]
  const vouched = places
    .flatMap(listed)
    .flatMap((member) => member.devices)
    .filter(({ revokedIn, voucher }) => revokedIn === null && voucher?.voucherDeviceId === deviceId)
    .map((device) => device.deviceId)
  return [...new Set(vouched)]
}

type Asked = { head: MemberListRecord; request: FolderRequest; decision: RequestDecision }

async function readAsked(ctx: PassContext, deviceId: string): Promise<Asked> {
  const head = requireHead(ctx)
  const request = await readRequestFile(ctx, deviceId)
  const vouchers = await readVouchersFor(ctx, deviceId)
  return { head, request, decision: decideRequest(head, ctx.syncId, request, vouchers) }
}

async function readRequestFile(
  { location, syncId }: PassContext,
  deviceId: string,
): Promise<FolderRequest> {
  const path = requestPath(deviceId)
  const bytes = location ? await readCapped(location, path, limits.requestBytes) : 'missing'
  if (bytes === 'missing' || bytes === 'not-available') {
    throw new SyncError(404, SYNC_MESSAGES.requestMissing, 'REQUEST_MISSING')
  }
  const request = bytes === 'too-large' ? null : parseRequest(bytes, syncId)
  if (request?.deviceId !== deviceId) throw new SyncError(409, SYNC_MESSAGES.badRequest)
  return request
}

async function readVouchersFor(
  { location, syncId }: PassContext,
  deviceId: string,
): Promise<DeviceVoucher[]> {
  const vouchers: DeviceVoucher[] = []
  for (const { path } of await location!.list(`${VOUCHERS_DIR}/`)) {
    const [, voucherDeviceId, vouchedId] = VOUCHER_FILE_RE.exec(path) ?? []
    if (vouchedId !== deviceId) continue
    const bytes = await readCapped(location!, path, limits.voucherBytes)
    const voucher = typeof bytes === 'string' ? null : parseVoucher(bytes, syncId)
    if (voucher?.voucherDeviceId === voucherDeviceId) vouchers.push(voucher)
  }
  return vouchers
}

type Approval = Asked & { ctx: PassContext; options: ApproveOptions }

function approvalOps(approval: Approval): MemberListOp[] {
  const { ctx, request, decision, options } = approval
  const device = requestDevicePublic(request)
  switch (decision.outcome) {
    // A computer that leaves is taken off by a pass.
    case 'already-approved':
    case 'leave':
    case 'left':
      return []
    case 'attach': {
      const { memberId, voucher } = decision
      const certificate = voucher ? null : request.certificate
      return [{ type: 'attach-device', memberId, device, certificate, voucher }]
    }
    case 'waiting-for-voucher': {
      if (!options.asMine) {
        throw new SyncError(409, SYNC_MESSAGES.waitingForVoucher, 'WAITING_FOR_VOUCHER')
      }
      const { memberId } = myActiveEntry(ctx)!.member
      const voucher = voucherOf(ctx, memberId, request)
      return [{ type: 'attach-device', memberId, device, certificate: null, voucher }]
    }
    case 'new-member':
      return options.resetMember
        ? [resetOp(approval, options.resetMember, true)]
        : [newMemberOp(approval)]
    case 'reset':
      return [resetOp(approval, memberToReset(decision, options), !decision.fromApprovedDevice)]
    case 'invalid':
      return decision.reason === REMOVED_MEMBER ? returnOps(approval) : refuse(decision.reason)
  }
}

function newMemberOp({ ctx, head, request, options }: Approval): MemberListOp {
  const { displayName } = options
  if (!displayName) throw new SyncError(400, SYNC_MESSAGES.needsName, 'NEEDS_NAME')
  const invited = privateOf(ctx, head)?.settings.roleDefaults?.invite
  return {
    type: 'add-member',
    memberId: randomUUID(),
    role: options.role ?? invited ?? 'editor',
    identity: request.identity!,
    device: requestDevicePublic(request),
    certificate: request.certificate!,
    displayName,
  }
}

/** Whoever is given a name, like somebody new, comes back as the member that they were. */
function returnOps({ head, request, options }: Approval): MemberListOp[] {
  const { displayName, role } = options
  const { identity, certificate } = request
  const member = memberOfPerson(head, identity!.personId)!
  const isSame = member.identity.signingPublicKey === identity!.signingPublicKey
  if (!options.reinvite && !displayName) return refuse(REMOVED_MEMBER)
  if (!certificate || !isSame) return refuse(REMOVED_MEMBER)
  const { memberId } = member
  return [
    {
      type: 'reinvite',
      memberId,
      device: requestDevicePublic(request),
      certificate,
      ...(displayName && { displayName }),
    },
    ...(role ? [{ type: 'set-role' as const, memberId, role }] : []),
  ]
}

function memberToReset(
  { memberId }: Extract<RequestDecision, { outcome: 'reset' }>,
  { resetMember }: ApproveOptions,
): string {
  if (memberId && resetMember && resetMember !== memberId) {
    throw new SyncError(409, SYNC_MESSAGES.resetNamesSomeoneElse, 'BAD_MEMBER')
  }
  const chosen = memberId ?? resetMember
  if (!chosen) throw new SyncError(400, SYNC_MESSAGES.resetNeedsMember, 'NEEDS_MEMBER')
  return chosen
}

/** `isLost`: the member's other computers go. The primary owner has the kit for that. */
function resetOp({ head, request }: Approval, memberId: string, isLost: boolean): MemberListOp {
  const member = memberById(head, memberId)
  if (!member || !memberIsActive(member)) {
    throw new SyncError(409, SYNC_MESSAGES.resetNoSuchMember, 'BAD_MEMBER')
  }
  if (isLost && memberId === head.primaryOwner) {
    throw new SyncError(409, SYNC_MESSAGES.resetPrimaryOwner, 'BAD_MEMBER')
  }
  return {
    type: 'reset-identity',
    memberId,
    identity: request.identity!,
    device: requestDevicePublic(request),
    certificate: request.certificate!,
    revokeOthers: isLost,
  }
}

function refuse(reason: string): never {
  throw new SyncError(409, `${SYNC_MESSAGES.badRequest} (${reason})`, 'BAD_REQUEST')
}

function voucherOf(ctx: PassContext, memberId: string, request: FolderRequest): DeviceVoucher {
  return makeVoucher(ctx.device, memberId, requestDevicePublic(request), ctx.syncId, ctx.now())
}

/** A new computer of this person gets the keys now; where that fails, with the next pass. */
async function handOffAtOnce(libraryId: string) {
  try {
    await withLock(libraryId, async () => {
      const ctx = loadContext(libraryId)
      ctx.writable = true
      const me = myActiveEntry(ctx)
      if (me) await handOffIdentity(ctx, me)
    })
  } catch (error) {
    if (!(error instanceof LocationError)) throw error
  }
}
