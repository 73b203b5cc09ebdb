/** What one pass asks of the member list, again and again: each answer is worked out once. */

import { headOf, privateOf } from '../../folder/context.ts'
import type { PassContext } from '../../folder/passContext.ts'
import type { MemberListRecord, RecordPrivate } from '../../format/records.ts'
import { type RecordStanding, standingOf } from '../../members/authority.ts'
import { displayNameOf } from '../../members/privatePart.ts'
import { findDevice, type ListedDevice, memberIsActive } from '../../members/record.ts'
import { type PcNamer, pcNamer } from '../../store/pcNames.ts'
import { loadSeenRecords } from '../../store/records.ts'

export type ListView = {
  head: MemberListRecord
  privatePart: RecordPrivate | null
  /** This computer in the head. */
  me: ListedDevice
  /** This is a computer of the primary owner. */
  isPrimary: boolean
  /** Every version held here, on the chain or not, by hash. */
  seen: Map<string, MemberListRecord>
  pcs: PcNamer
  standing: (recordHash: string) => RecordStanding
  /** How large an attachment that version allows; no limit where it can't be read. */
  attachmentLimit: (record: MemberListRecord) => number
}

export function listView(ctx: PassContext, me: ListedDevice): ListView {
  const head = headOf(ctx)!
  const privatePart = privateOf(ctx, head)
  const seen = loadSeenRecords(ctx.libraryId)
  const standings = new Map<string, RecordStanding>()
  const limits = new Map<MemberListRecord, number>()
  return {
    head,
    privatePart,
    me,
    isPrimary: me.member.memberId === head.primaryOwner && memberIsActive(me.member),
    seen,
    pcs: pcNamer(ctx.libraryId, head, privatePart, ctx.device.deviceId),
    standing: (hash) =>
      standings.getOrInsertComputed(hash, () => standingOf(ctx.chain, seen, hash)),
    attachmentLimit: (record) =>
      limits.getOrInsertComputed(record, () => {
        const limit = privateOf(ctx, record)?.settings.attachmentMaxBytes
        return typeof limit === 'number' ? limit : Number.MAX_SAFE_INTEGER
      }),
  }
}

/** Another computer of the library, as the person here knows it. */
export type Author = ListedDevice & { pc: string; name: string }

/** Null for a computer that the library has never had. */
export function authorOf(view: ListView, deviceId: string): Author | null {
  const listed = findDevice(view.head, deviceId)
  if (!listed) return null
  const pc = view.pcs.label(deviceId)
  return { ...listed, pc, name: displayNameOf(view.privatePart, listed.member.memberId) ?? pc }
}
