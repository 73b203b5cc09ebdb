/**
 * Looks through what other computers ask for, and tells the person who can answer: the primary owner,
 * or somebody whose own new computer it may be.
 */

import { amApproving, amPrimary, headOf, myActiveEntry, patchRow } from '../folder/context.ts'
import { readCapped, removeFromFolder } from '../folder/files.ts'
import type { PassContext, PassNotes } from '../folder/passContext.ts'
import {
  HANDOFF_FILE_RE,
  limits,
  requestPath,
  VOUCHER_FILE_RE,
  VOUCHERS_DIR,
  voucherPath,
} from '../format/layout.ts'
import type { DeviceVoucher } from '../format/proofs.ts'
import type { MemberListRecord } from '../format/records.ts'
import { type FolderRequest, type JoinRequest, requestDevicePublic } from '../format/requests.ts'
import { deviceIsCertified } from '../members/certified.ts'
import { decideRequest, isOutdated, type RequestDecision } from '../members/decideRequest.ts'
import type { MemberListOp } from '../members/operations.ts'
import { findDevice, type ListedDevice } from '../members/record.ts'
import { mayShareKeys } from '../members/sharedKeys.ts'
import { appliedState } from '../pages/others/readState.ts'
import { isDeclined, noteDeclined } from '../store/declined.ts'
import { clearIssuesExcept, listIssues, raiseIssue } from '../store/issues.ts'
import { viewpoint } from '../store/viewpoints.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { asksOtherList } from './disputes.ts'
import { handOffIdentity } from './handOff.ts'
import { readRequests } from './readRequests.ts'
import { joinRequestText } from './requestText.ts'
import { requestView } from './requestView.ts'

const MAX_VOUCH_PROMPTS = 3

/** A computer that another one of its person could vouch for. */
type Candidate = { deviceId: string; pc: string; createdAt: string }

type Scan = {
  ctx: PassContext
  notes: PassNotes
  head: MemberListRecord
  me: ListedDevice | null
  isPrimary: boolean
  isApproving: boolean
  isCertified: boolean
  /** The computers about which the primary owner is told. */
  pending: Set<string>
  candidates: Candidate[]
}

export async function scanRequests(ctx: PassContext, notes: PassNotes) {
  const head = headOf(ctx)
  if (!head) return
  const { requests, vouchers } = await readRequests(ctx, notes)
  const me = myActiveEntry(ctx)
  const scan: Scan = {
    ctx,
    notes,
    head,
    me,
    isPrimary: amPrimary(ctx),
    isApproving: amApproving(ctx),
    isCertified: me !== null && deviceIsCertified(ctx.syncId, me.member, me.device),
    pending: new Set(),
    candidates: [],
  }
  const vouchersFor = Map.groupBy(vouchers, ({ deviceId }) => deviceId)
  // New recovery kits first: what is told of whoever comes with an old one depends on them.
  const isReset = ({ kind }: FolderRequest) => Number(kind === 'identity-reset')
  for (const request of requests.toSorted((a, b) => isReset(b) - isReset(a))) {
    // Its own is for others to answer, unless it has become the approving computer since.
    if (request.deviceId === ctx.device.deviceId && !scan.isApproving) continue
    await look(scan, request, vouchersFor.get(request.deviceId) ?? [])
  }
  askToVouch(scan)
  clearIssuesExcept(ctx.libraryId, 'join-request', scan.pending)

  const asking = new Set(requests.map(({ deviceId }) => deviceId))
  if (!asking.has(ctx.device.deviceId)) await noteOwnDeclined(ctx)
  if (ctx.row.stopped === 'clone') return
  const mayAsk = (deviceId: string) =>
    asking.has(deviceId) || notes.notAvailable.has(requestPath(deviceId))
  await dropOwnVouchers(ctx, head, vouchers, mayAsk)
  if (me) await handOffIdentity(ctx, me)
}

async function look(scan: Scan, request: FolderRequest, vouchers: readonly DeviceVoucher[]) {
  const { ctx, notes, head, isPrimary, isApproving, isCertified } = scan
  const { deviceId } = request
  const decision = decideRequest(head, ctx.syncId, request, vouchers)
  if (request.kind === 'leave') return lookAtLeave(scan, deviceId, decision)
  if (decision.outcome === 'already-approved' || isOutdated(head, request)) return
  if (asksOtherList(ctx, request)) return
  if (isPrimary && isDeclined(ctx.libraryId, request)) return removeDeclined(ctx, head, request)
  const reset = isApproving ? ownReset(scan, request, decision) : null
  if (reset) {
    notes.ownResets.push([reset])
    return
  }

  const isUnproven = request.kind === 'join' && request.identity === null
  // Others go on being asked: if two people say that it is theirs, the primary owner hears of it.
  const hasVouched = decision.outcome === 'attach' && decision.memberId === scan.me?.member.memberId
  const canVouch = isCertified && !isApproving && isUnproven && !hasVouched
  const view = requestView(ctx, head, request, decision)
  if (isPrimary && !(canVouch && decision.outcome === 'waiting-for-voucher')) {
    scan.pending.add(deviceId)
    const message = joinRequestText(ctx, head, view, decision)
    raiseIssue(ctx.libraryId, 'join-request', deviceId, message, view.outcome)
  }
  if (canVouch)
    scan.candidates.push({ deviceId, pc: view.pc, createdAt: String(request.createdAt) })
}

/** It goes only once everything that it wrote has been read here. */
function lookAtLeave(
  { ctx, notes, isApproving }: Scan,
  deviceId: string,
  decision: RequestDecision,
) {
  if (!isApproving || !ctx.lib.personal) return
  if (decision.outcome === 'left') notes.answeredLeaves.push(deviceId)
  if (decision.outcome !== 'leave') return
  const { lastSeq } = appliedState(ctx.libraryId, deviceId)
  if (lastSeq >= decision.throughSeq) notes.leaves.push(deviceId)
}

/** The primary owner has new keys: nobody needs to be asked, unless a thief could have made them. */
function ownReset(
  { ctx: { chain }, head, me }: Scan,
  request: JoinRequest,
  decision: RequestDecision,
): MemberListOp | null {
  const isOwn =
    decision.outcome === 'reset' &&
    decision.fromApprovedDevice &&
    decision.memberId === head.primaryOwner &&
    mayShareKeys(viewpoint(chain, me!), findDevice(head, request.deviceId)!.device)
  if (!isOwn) return null
  return {
    type: 'reset-identity',
    memberId: head.primaryOwner,
    identity: request.identity!,
    device: requestDevicePublic(request),
    certificate: request.certificate!,
    revokeOthers: false,
  }
}

/** A few at a time; those that are asked about already stay. */
function askToVouch({ ctx: { libraryId }, candidates }: Scan) {
  const asked = listIssues(libraryId)
    .filter(({ code }) => code === 'vouch')
    .map(({ key }) => key)
  const rank = ({ deviceId }: Candidate) => {
    const place = asked.indexOf(deviceId)
    return place === -1 ? asked.length : place
  }
  const prompts = candidates
    .sort((a, b) => rank(a) - rank(b) || (a.createdAt < b.createdAt ? -1 : 1))
    .slice(0, MAX_VOUCH_PROMPTS)
  for (const { deviceId, pc } of prompts) {
    raiseIssue(libraryId, 'vouch', deviceId, SYNC_MESSAGES.vouchPrompt({ pc }))
  }
  clearIssuesExcept(libraryId, 'vouch', new Set(prompts.map(({ deviceId }) => deviceId)))
}

/** This computer's own request has gone from the folder before it was answered. */
async function noteOwnDeclined(ctx: PassContext) {
  const { libraryId, location, library, device, row } = ctx
  if (!row.pending_request) return
  const own = await readCapped(location!, requestPath(device.deviceId), limits.requestBytes)
  if (own !== 'missing') return
  const message = SYNC_MESSAGES.requestDeclined(library)
  raiseIssue(libraryId, 'request-declined', 'this-device', message)
  patchRow(ctx, { pending_request: null })
}

/** They have done their work, or nobody asks any more. */
async function dropOwnVouchers(
  ctx: PassContext,
  head: MemberListRecord,
  vouchers: readonly DeviceVoucher[],
  mayAsk: (deviceId: string) => boolean,
) {
  const { deviceId: own } = ctx.device
  for (const { voucherDeviceId, deviceId } of vouchers) {
    if (voucherDeviceId !== own || (mayAsk(deviceId) && !findDevice(head, deviceId))) continue
    await removeFromFolder(ctx, voucherPath(own, deviceId))
  }
}

/** Clears a declined computer's files away, with those that others wrote for it. */
export async function removeDeclined(
  ctx: PassContext,
  head: MemberListRecord,
  request: FolderRequest,
) {
  const { deviceId } = request
  noteDeclined(ctx.libraryId, request)
  if (!ctx.location || findDevice(head, deviceId)) return
  await removeFromFolder(ctx, requestPath(deviceId))
  for (const { path } of await ctx.location.list(`${VOUCHERS_DIR}/`)) {
    const name = VOUCHER_FILE_RE.exec(path) ?? HANDOFF_FILE_RE.exec(path)
    if (name?.[2] === deviceId) await removeFromFolder(ctx, path)
  }
}
