/*
 * Picks the sentence shown for a request from the outcome that the view carries. The decision is
 * consulted only for what the view leaves out: which computer vouched, and why a request is
 * invalid.
 */
import type { RequestView } from '../../../shared/schemas/sharing.ts'
import { amApproving, privateOf } from '../folder/context.ts'
import type { PassContext } from '../folder/passContext.ts'
import type { MemberListRecord } from '../format/records.ts'
import { type RequestDecision, TWO_VOUCHERS } from '../members/decideRequest.ts'
import { pcNamer } from '../store/pcNames.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'

/** What the primary owner reads of a computer that asks to come in. */
export function joinRequestText(
  ctx: PassContext,
  head: MemberListRecord,
  { outcome, pc, approvalCode, memberName, isOwn, hasNewKit }: RequestView,
  decision: RequestDecision,
): string {
  // requestView names a member only when the decision is attach or reset, so the name can be null
  // here.
  const name = memberName ?? 'Someone'
  switch (outcome) {
    case 'new-member':
      return SYNC_MESSAGES.joinRequest({ pc, code: approvalCode })
    case 'attach': {
      // Without a voucher the computer came with the person's own keys; `by` is then null, and
      // that picks the kit wording below.
      const voucher = decision.outcome === 'attach' ? decision.voucher : null
      const pcs = pcNamer(ctx.libraryId, head, privateOf(ctx, head), ctx.device.deviceId)
      const by = voucher && pcs.label(voucher.voucherDeviceId)
      if (isOwn) return SYNC_MESSAGES.joinAsOwn({ pc, by })
      return by === null
        ? SYNC_MESSAGES.joinKitProven({ name, pc, hasNewKit })
        : SYNC_MESSAGES.joinVouched({ name, pc, by })
    }
    case 'new-kit':
      return isOwn ? SYNC_MESSAGES.resetAsOwn({ pc }) : SYNC_MESSAGES.resetFromOwnPc({ name, pc })
    case 'reset':
      return memberName
        ? SYNC_MESSAGES.resetRequest({ name, pc })
        : SYNC_MESSAGES.resetRequestUnnamed({ pc })
    case 'waiting-for-voucher':
      if (!amApproving(ctx)) return SYNC_MESSAGES.joinWaiting({ pc })
      return ctx.lib.personal
        ? SYNC_MESSAGES.joinOwnPc({ pc })
        : SYNC_MESSAGES.joinWaitingApproving({ pc })
    // An invalid request from a removed member doesn't get here: shownOutcome has already turned
    // it into 'new-member'.
    default: {
      const isTwice = decision.outcome === 'invalid' && decision.reason === TWO_VOUCHERS
      return isTwice ? SYNC_MESSAGES.twoVouchers({ pc }) : SYNC_MESSAGES.badRequest
    }
  }
}
