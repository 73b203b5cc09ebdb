import { approvalCode } from '../../../shared/approvalCode.ts'
import type { RequestOutcome, RequestView } from '../../../shared/schemas/sharing.ts'
import { privateOf } from '../folder/context.ts'
import type { PassContext } from '../folder/passContext.ts'
import type { MemberListRecord } from '../format/records.ts'
import type { FolderRequest } from '../format/requests.ts'
import { REMOVED_MEMBER, type RequestDecision } from '../members/decideRequest.ts'
import { displayName } from '../members/privatePart.ts'
import { findDevice, memberById } from '../members/record.ts'
import { listIssues } from '../store/issues.ts'
import { defaultPcName, pcLabel, pcNamer } from '../store/pcNames.ts'
import { openRequestNote } from './requestNote.ts'

/** A computer that asks for something, as it is told to whoever answers. */
export function requestView(
  ctx: PassContext,
  head: MemberListRecord,
  request: FolderRequest,
  decision: RequestDecision,
): RequestView {
  const { deviceId, kind } = request
  const names = privateOf(ctx, head)
  const note = openRequestNote(request, ctx.device)
  const namedId = 'memberId' in decision ? decision.memberId : null
  const member = namedId === null ? null : memberById(head, namedId)
  const memberName = member && displayName(names, member.memberId)
  const isOwn = member !== null && member === findDevice(head, ctx.device.deviceId)?.member

  function pcName(): string {
    if (note?.deviceName) return note.deviceName
    if (findDevice(head, deviceId)) {
      return pcNamer(ctx.libraryId, head, names, ctx.device.deviceId).name(deviceId)
    }
    // It may be a thief's: nothing calls it the reader's before they have said so.
    if (isOwn) return 'A new computer'
    if (member) return defaultPcName(memberName!, member.devices.length)
    return note?.name ? defaultPcName(note.name, 0) : 'A new computer'
  }

  const isShown = decision.outcome === 'attach' || decision.outcome === 'reset'
  return {
    deviceId,
    approvalCode: approvalCode(deviceId),
    pc: pcLabel(deviceId, pcName()),
    kind,
    outcome: shownOutcome(decision),
    givenName: note?.name ?? null,
    isOwn: isShown && isOwn,
    memberId: isShown ? namedId : null,
    memberName: isShown ? memberName : null,
    hasNewKit:
      decision.outcome === 'attach' &&
      decision.voucher === null &&
      !isOwn &&
      awaitsNewKit(ctx.libraryId, head, decision.memberId),
  }
}

/** As the last pass has seen it, or this one so far. */
function awaitsNewKit(libraryId: string, head: MemberListRecord, memberId: string): boolean {
  return listIssues(libraryId).some(
    ({ code, key, detail }) =>
      code === 'join-request' &&
      detail === 'new-kit' &&
      findDevice(head, key)?.member.memberId === memberId,
  )
}

/** Somebody who was removed comes back as anybody new does: after a call, with a name and a role. */
function shownOutcome(decision: RequestDecision): RequestOutcome {
  if (decision.outcome === 'reset' && decision.fromApprovedDevice) return 'new-kit'
  const isReturning = decision.outcome === 'invalid' && decision.reason === REMOVED_MEMBER
  return isReturning ? 'new-member' : decision.outcome
}
