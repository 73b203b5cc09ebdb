/** What the newest version of the member list means for this computer. */

import type { AiAppAccess, LibraryRole, LibrarySettings } from '../../../shared/items.ts'
import { MAX_EXPECTED_OUTPUT_ATTACHMENT_BYTES } from '../../../shared/libraries.ts'
import { getDb } from '../../storage/database.ts'
import { getProfile, markIdentityKnown, updateProfile } from '../../storage/identity.ts'
import { applyLibraryRecord } from '../../storage/libraries.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { resendFor } from '../changes/items/outbox.ts'
import { headOf, myEntry, patchRow, privateOf } from '../folder/context.ts'
import { removeFromFolder } from '../folder/files.ts'
import type { PassContext } from '../folder/passContext.ts'
import { same } from '../format/canonical.ts'
import { requestPath } from '../format/layout.ts'
import { readJson } from '../format/readJson.ts'
import type { MemberListRecord } from '../format/records.ts'
import type { JoinRequest } from '../format/requests.ts'
import { openEpochKeys } from '../members/epochKeys.ts'
import {
  deviceIsActive,
  identityPublicOf,
  type ListedDevice,
  memberIsActive,
} from '../members/record.ts'
import { clearIssue, raiseIssue } from '../store/issues.ts'
import {
  heldPersonId,
  isFormerPerson,
  readPersonPublic,
  writePersonPublic,
} from '../store/personKeys.ts'
import { dropEpochKeysAbove, saveEpochKeys } from '../store/records.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { receiveIdentityHandoff } from './handOff.ts'
import {
  noticeIdentityChanges,
  noticeLeftPcs,
  noticeRetiredIdentity,
  noticeReturned,
} from './listNotices.ts'

/** `before` is the newest version that was known until now; null for none. */
export async function actOnHead(ctx: PassContext, before: MemberListRecord | null) {
  // A closed list changes nothing here. A computer that the list doesn't name is neither member
  // nor removed, but the notices below still run for it.
  const head = headOf(ctx)
  if (!head || head.closed) return
  const me = myEntry(ctx)
  if (me && deviceIsActive(me.member, me.device)) await beMember(ctx, head, me)
  else if (me) await beRemoved(ctx, me)
  noticeReturned(ctx, head)
  noticeIdentityChanges(ctx, before)
  await noticeLeftPcs(ctx, before)
}

/**
 * The order matters: the resend depends on `member_id` still being null, and the patch after it
 * fills that in. Were the row patched first, the resend would never run.
 */
async function beMember(ctx: PassContext, head: MemberListRecord, me: ListedDevice) {
  const { libraryId } = ctx
  const { memberId, role, identity } = me.member
  openKeys(ctx, head)
  applyToLibrary(ctx, head, role)
  adoptName(ctx, head, memberId)
  await settleRequest(ctx, me)
  // A null `member_id` marks the first time that this computer finds itself in the list. The set
  // takes in the devices of all members, active or not, so the test given to `resendFor` holds
  // only for ids that the list doesn't name at all.
  if (ctx.row.member_id === null && role !== 'reader') {
    const listed = new Set(
      head.members.flatMap(({ devices }) => devices.map(({ deviceId }) => deviceId)),
    )
    withTransaction(getDb(), () => resendFor(getDb(), libraryId, (id) => !listed.has(id)))
  }
  // Being in the list again lifts only the stop that `beRemoved` set; one for another reason
  // stays. The row is written only where something differs, as this runs again for a member who is
  // already known.
  const stopped = ctx.row.stopped === 'removed' ? null : ctx.row.stopped
  if (ctx.row.member_id !== memberId || stopped !== ctx.row.stopped) {
    patchRow(ctx, { member_id: memberId, stopped })
  }
  clearIssue(libraryId, 'removed')

  const current = identityPublicOf(identity)
  // The list's identity is taken over only while this computer holds no person keys of its own;
  // otherwise a difference is left to the steps below.
  if (!same(readPersonPublic(), current) && heldPersonId() === null) {
    writePersonPublic(current, getProfile().displayName)
  }
  await receiveIdentityHandoff(ctx, me)
  noticeRetiredIdentity(ctx, me.member)
  markIdentityKnown(ctx.lib.personal ? 'personal-sync' : 'team-library')
}

/** Keys of versions that have been dropped go. */
function openKeys(ctx: PassContext, head: MemberListRecord) {
  // Where nothing can be opened, the keys in the store and in `ctx` both stay as they were.
  const opened = openEpochKeys(head, ctx.device.deviceId, ctx.device)
  if (!opened) return
  const { epoch } = head.keyring
  // With the head at epoch 4 and keys held for 3, 4 and 5, those for 3 and 4 are kept and 5 goes.
  const kept = [...ctx.keys].filter(([heldEpoch]) => heldEpoch <= epoch)
  // Saving and dropping happen together, so a failure can't leave the new keys stored beside those
  // of a dropped version.
  withTransaction(getDb(), () => {
    saveEpochKeys(ctx.libraryId, opened)
    dropEpochKeysAbove(ctx.libraryId, epoch)
  })
  // Replaced only after the transaction, so memory doesn't run ahead of the store. The opened keys
  // come last and win where an epoch is in both.
  ctx.keys = new Map([...kept, ...opened])
}

/**
 * Without the private part of the list, name, role and settings all stay as they are, a changed
 * role included. A name of nothing but spaces gives way to the one held here.
 */
function applyToLibrary(ctx: PassContext, head: MemberListRecord, role: LibraryRole) {
  const opened = privateOf(ctx, head)
  if (!opened) return
  const name = opened.libraryName.trim() || ctx.library.name
  applyLibraryRecord(ctx.libraryId, { name, role, settings: readSettings(opened.settings) })
}

/** Whoever has given no name on this computer goes by the one that this library knows. */
function adoptName(ctx: PassContext, head: MemberListRecord, memberId: string) {
  // A name that the person chose makes `name` false, so it is never overwritten; a member without
  // an entry in `displayNames` changes nothing either.
  const { isDefault, displayName } = getProfile()
  const name = isDefault && privateOf(ctx, head)?.displayNames[memberId]
  if (name && name !== displayName) updateProfile({ displayName: name })
}

/** Another version may have written them; what isn't understood allows least. */
function readSettings(settings: Partial<Record<keyof LibrarySettings, unknown>>): LibrarySettings {
  const { aiAppAccess, attachmentMaxBytes, aiAppChangesPerHour } = settings
  // Zero, negative numbers and NaN are no limits. As 0.5 fails too, rounding down can't turn an
  // hourly limit into 0: 2.7 becomes 2.
  const isLimit = (value: unknown): value is number => typeof value === 'number' && value >= 1
  return {
    aiAppAccess: isAiAppAccess(aiAppAccess) ? aiAppAccess : 'off',
    attachmentMaxBytes: isLimit(attachmentMaxBytes)
      ? attachmentMaxBytes
      : MAX_EXPECTED_OUTPUT_ATTACHMENT_BYTES,
    aiAppChangesPerHour: isLimit(aiAppChangesPerHour) ? Math.floor(aiAppChangesPerHour) : null,
  }
}

function isAiAppAccess(value: unknown): value is AiAppAccess {
  return value === 'full' || value === 'read-only' || value === 'off'
}

/** This computer's request has been answered: it is in, or its person has the new keys there. */
async function settleRequest(ctx: PassContext, { member }: ListedDevice) {
  const { pending_request: pending } = ctx.row
  if (!pending) return
  const request = readJson(pending) as JoinRequest
  // A request without an identity leaves this undefined, and then only the kind `join` counts as
  // answered.
  const personId = request.identity?.personId
  const isAnswered =
    request.kind === 'join' ||
    personId === member.identity.personId ||
    // Newer ones have taken their place, here too.
    (personId !== undefined && isFormerPerson(personId))
  // Any other request stays pending, and is compared again when the list is next acted on.
  if (isAnswered) await withdrawRequest(ctx)
}

/**
 * The file goes before the note of it in the row. If removing it fails, or the folder can't be
 * written to now, `pending_request` remains and a later run tries again.
 */
async function withdrawRequest(ctx: PassContext) {
  if (!ctx.row.pending_request || !ctx.location || !ctx.writable) return
  await removeFromFolder(ctx, requestPath(ctx.device.deviceId))
  patchRow(ctx, { pending_request: null })
}

/** For good: what is asked under these keys can't be granted any more. */
async function beRemoved(ctx: PassContext, { member }: ListedDevice) {
  const { libraryId, library } = ctx
  // `actOnHead` has returned already if there is no head. The primary owner can't have been
  // removed as a person here, so the message gains a second part and the issue is marked `own`.
  const isOwn = member.memberId === headOf(ctx)!.primaryOwner
  // A member who is still active has lost only this device; otherwise the whole person was
  // removed.
  const text = memberIsActive(member)
    ? SYNC_MESSAGES.revoked(library)
    : SYNC_MESSAGES.removed({ library: library.name })
  const message = isOwn ? `${text} ${SYNC_MESSAGES.putOut(library)}` : text
  raiseIssue(libraryId, 'removed', 'this-device', message, isOwn ? 'own' : null)
  // A team library is kept with its name and settings, but as a reader's. One of another kind
  // keeps its role.
  if (library.kind === 'team') {
    applyLibraryRecord(libraryId, {
      name: library.name,
      role: 'reader',
      settings: library.settings,
    })
  }
  // New keys made here would reach no list: one of the others has to make them.
  clearIssue(libraryId, 'replace-keys')
  // This runs again while the computer is out, so the row is patched once. The request is
  // withdrawn outside that check, so one that couldn't be removed the first time gets another try.
  if (ctx.row.stopped !== 'removed') patchRow(ctx, { stopped: 'removed' })
  await withdrawRequest(ctx)
}
