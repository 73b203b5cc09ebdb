/** What a person should hear of when the member list has changed elsewhere. */

import { readsTheSame } from '../../../shared/text/readingKey.ts'
import { amApproving, amPrimary, headOf, myActiveEntry, privateOf } from '../folder/context.ts'
import { readCapped } from '../folder/files.ts'
import type { PassContext } from '../folder/passContext.ts'
import { limits, requestPath } from '../format/layout.ts'
import {
  type DeviceEntry,
  type MemberEntry,
  type MemberListRecord,
  versionHash,
} from '../format/records.ts'
import { parseRequest } from '../format/requests.ts'
import { LocationError } from '../host.ts'
import { decideRequest } from '../members/decideRequest.ts'
import { displayName, displayNameOf } from '../members/privatePart.ts'
import {
  approvingDeviceOf,
  identityRetired,
  memberById,
  memberIsActive,
} from '../members/record.ts'
import { isOwnLibrary, keysLettingIn } from '../members/sharedKeys.ts'
import {
  clearIssue,
  clearIssuesExcept,
  isOpenAnywhere,
  listIssues,
  raiseIssue,
} from '../store/issues.ts'
import { knownComputers } from '../store/knownComputers.ts'
import { lostByOwnWord, lostComputers } from '../store/lostComputers.ts'
import { pcNamer, sentPcNames } from '../store/pcNames.ts'
import { heldPersonId, isFormerPerson } from '../store/personKeys.ts'
import { viewpoint, viewpoints } from '../store/viewpoints.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { doubtfulPcs, pcsWithoutKeys } from './doubtfulPcs.ts'
import { withNameNote } from './pcsOfOneName.ts'
import { undecidedFork } from './undecidedFork.ts'

/** A member has new keys: the person hears of it on their other computers, owners if it was a reset. */
export function noticeIdentityChanges(ctx: PassContext, before: MemberListRecord | null) {
  const head = headOf(ctx)
  if (!before || !head || versionHash(before) === versionHash(head)) return
  const me = myActiveEntry(ctx)
  const names = privateOf(ctx, head)
  const pcs = pcsOf(ctx)
  // Once whoever made them has gone, there is nobody left to remove.
  const inUse = (me?.member.devices ?? []).flatMap(({ certificate, revokedIn }) =>
    certificate && revokedIn === null ? certificate.personId : [],
  )
  clearIssuesExcept(ctx.libraryId, 'new-kit-elsewhere', new Set(inUse))
  for (const member of head.members) {
    const { memberId, identity } = member
    const known = memberById(before, memberId)
    if (!known || known.identity.personId === identity.personId) continue
    // Several versions may have come at once.
    const reset = ctx.chain[identity.since - 1] ?? head
    const date = reset.createdAt.slice(0, 10)
    const newPc = member.devices.find(
      ({ revokedIn, certificate }) =>
        revokedIn === null && certificate?.personId === identity.personId,
    )
    const pc = newPc ? pcs.label(newPc.deviceId) : 'another computer'
    const isMine = me?.member === member
    const wasDoneHere =
      reset.signer.deviceId === ctx.device.deviceId ||
      me?.device.certificate?.personId === identity.personId
    if (isMine && !wasDoneHere && !knownComputers().has(identity.personId)) {
      const message = SYNC_MESSAGES.newKitElsewhere({ pc, date })
      const asked = newPc ? withNameNote(message, newPc.deviceId) : message
      raiseIssue(ctx.libraryId, 'new-kit-elsewhere', identity.personId, asked)
    }
    // One that was lost goes with the person's own new keys.
    const lostOthers = member.devices.some(
      ({ revokedIn, revokedAsLost }) => revokedIn === reset.version && !revokedAsLost,
    )
    if (lostOthers && !wasDoneHere && me?.member.role === 'owner') {
      const message = SYNC_MESSAGES.identityResetDone({
        owner: displayName(names, reset.primaryOwner),
        name: displayName(names, memberId),
        pc,
        date,
      })
      raiseIssue(ctx.libraryId, 'identity-reset', `${memberId}:${reset.version}`, message)
    }
  }
}

/** Brings up to date what the person was told when they removed somebody, who may be in the library again. */
export function noticeReturned(ctx: PassContext, head: MemberListRecord) {
  const { libraryId } = ctx
  const gone = head.members.filter((member) => !memberIsActive(member))
  const ids = new Set(gone.map(({ memberId }) => memberId))
  clearIssuesExcept(libraryId, 'removal-share', ids)
  if (!privateOf(ctx, head)) return
  for (const { code, key } of listIssues(libraryId)) {
    if (code === 'removal-share') noticeRemoval(ctx, head, key)
  }
}

/**
 * Whoever was removed should lose the folder, too. But one person may have been in the list twice, and two may have
 * one name: where somebody of that name is in, people have to tell.
 */
export function noticeRemoval(ctx: PassContext, head: MemberListRecord, memberId: string) {
  const { libraryId, library } = ctx
  const names = privateOf(ctx, head)
  const name = displayName(names, memberId)
  const isNameIn = head.members.some(
    (other) =>
      memberIsActive(other) && readsTheSame(displayNameOf(names, other.memberId) ?? '', name),
  )
  const message = isNameIn
    ? SYNC_MESSAGES.removalOfOneName({ name, library: library.name })
    : SYNC_MESSAGES.removalFollowUpShare({ name })
  raiseIssue(libraryId, 'removal-share', memberId, message, isNameIn ? 'one-name' : null)
}

/** A computer that was lost still has the person's keys, and this one could replace them. */
export function noticeRetiredIdentity(ctx: PassContext, member: MemberEntry) {
  const { libraryId, library } = ctx
  const fork = amPrimary(ctx) ? undecidedFork(ctx) : null
  if (fork?.settledBy) {
    const pc = pcsOf(ctx).label(fork.settledBy)
    const message = SYNC_MESSAGES.keysReplacedTwice({ pc, library: library.name })
    raiseIssue(libraryId, 'record-fork', 'this-device', message)
  } else clearIssue(libraryId, 'record-fork', 'this-device')
  if (fork && !fork.isFinal && fork.signer.personId) {
    const message = SYNC_MESSAGES.kitOpenedTwice({ library: library.name })
    raiseIssue(libraryId, 'replace-keys', member.identity.personId, message)
    return
  }
  if (!identityRetired(member) || !hasKeysOf(member) || awaitsNewKeys()) {
    return clearIssue(libraryId, 'replace-keys')
  }
  const lost = member.devices.findLast(
    ({ revokedAsLost, revokedIn }) => revokedAsLost && revokedIn! > member.identity.since,
  )!
  const pc = pcsOf(ctx).label(lost.deviceId)
  const message = SYNC_MESSAGES.replaceKeys({ pc, library: library.name })
  raiseIssue(libraryId, 'replace-keys', member.identity.personId, message)
}

/** Also where this computer holds none: it is then the person's all the same. */
function hasKeysOf({ identity, formerIdentities }: MemberEntry): boolean {
  const held = heldPersonId()
  return held === null || [identity, ...formerIdentities].some(({ personId }) => personId === held)
}

/** Another computer has replaced the keys that are held here, and can hand its own over at home. */
function awaitsNewKeys(): boolean {
  const held = heldPersonId()
  const homes = viewpoints().values().filter(isOwnLibrary)
  return homes.some(({ member }) => {
    const { identity, formerIdentities, devices } = member
    const isReplaced = formerIdentities.some(({ personId }) => personId === held)
    const isMakerThere = devices.some(
      ({ revokedIn, certificate }) =>
        revokedIn === null && certificate?.personId === identity.personId,
    )
    return isReplaced && isMakerThere && !identityRetired(member)
  })
}

/** A computer that the person has lost elsewhere is still in this library, and reads what is new there. */
export function noticeLostPcs(ctx: PassContext) {
  const { libraryId, library, device } = ctx
  const head = headOf(ctx)
  // Until people have chosen a list, it may be a thief's that says so.
  const lost = isOpenAnywhere('two-lists') ? new Set<string>() : lostComputers()
  // Those that this computer takes out by itself, once it can.
  const going = amApproving(ctx) ? lostByOwnWord({ onlyHere: true }) : new Set()
  const standing = (myActiveEntry(ctx)?.member.devices ?? []).filter(
    ({ deviceId, revokedIn }) => revokedIn === null && lost.has(deviceId) && !going.has(deviceId),
  )
  clearIssuesExcept(libraryId, 'lost-pc', new Set(standing.map(({ deviceId }) => deviceId)))
  if (!head || standing.length === 0) return
  const names = privateOf(ctx, head)
  const pcs = pcsOf(ctx)
  const approving = amPrimary(ctx) ? approvingDeviceOf(head)! : null
  // Replacing the keys is then the way to take its role, unless only somebody else has called it lost. Where two
  // copies of it have signed, only the kit can take their place.
  const ownWord = lostByOwnWord({ onlyHere: false })
  const isReplaceable = approving !== null && ownWord.has(approving) && undecidedFork(ctx) === null
  const messageFor = (deviceId: string): string => {
    const place = { pc: pcs.label(deviceId), library: library.name }
    if (approving === null) {
      return SYNC_MESSAGES.lostPcInTeam({ ...place, owner: displayName(names, head.primaryOwner) })
    }
    if (isReplaceable && ownWord.has(deviceId)) return SYNC_MESSAGES.lostPcApproves(place)
    if (lost.has(approving)) return SYNC_MESSAGES.lostPcHasRole(place)
    const where = approving === device.deviceId ? 'here' : `on ${pcs.label(approving)}`
    return SYNC_MESSAGES.lostPcInOwn({ ...place, where })
  }
  for (const { deviceId } of standing) {
    const way = isReplaceable ? 'replace-keys' : null
    const detail = ownWord.has(deviceId) ? way : 'others'
    const message = withNameNote(messageFor(deviceId), deviceId)
    raiseIssue(libraryId, 'lost-pc', deviceId, message, detail)
  }
}

/** Since then the person has replaced the keys with which a computer came in, and which somebody had stolen. */
export function noticeDoubtfulPcs(ctx: PassContext) {
  const { libraryId, library, chain, device } = ctx
  const me = myActiveEntry(ctx)
  // One that came in later leaves the question to those that were there.
  const wasThere = me !== null && me.device.approvedIn <= me.member.identity.since
  const view = wasThere ? viewpoint(chain, me) : null
  const isReplaced = (personId: string | null) =>
    personId !== null && (personId !== me?.member.identity.personId || isFormerPerson(personId))
  // To say whose a new kit is also says whose computer has made it.
  const kits = listIssues(libraryId).filter(({ code }) => code === 'new-kit-elsewhere')
  const isAsked = ({ certificate }: DeviceEntry) =>
    kits.some(({ key }) => key === certificate?.personId)
  const doubtful = view
    ? [...new Set([...doubtfulPcs(view), ...pcsWithoutKeys(view)])].filter(
        (pc) => isReplaced(keysLettingIn(view, pc)) && !isAsked(pc),
      )
    : []
  clearIssuesExcept(libraryId, 'doubtful-pc', new Set(doubtful.map(({ deviceId }) => deviceId)))
  if (doubtful.length === 0) return
  const head = headOf(ctx)!
  const pcs = pcsOf(ctx)
  const approving = amPrimary(ctx) ? approvingDeviceOf(head)! : null
  const howToRemove = (deviceId: string): string => {
    if (approving === null) {
      const owner = displayName(privateOf(ctx, head), head.primaryOwner)
      return `ask ${owner}, its primary owner, to remove it`
    }
    if (approving === deviceId) {
      return 'make this computer the approving computer there with your kit, then remove it'
    }
    return `remove it ${approving === device.deviceId ? 'there' : `on ${pcs.label(approving)}`}`
  }
  for (const { deviceId } of doubtful) {
    const place = { pc: pcs.label(deviceId), library: library.name }
    const message = SYNC_MESSAGES.doubtfulPc({ ...place, how: howToRemove(deviceId) })
    const asked = withNameNote(message, deviceId)
    raiseIssue(libraryId, 'doubtful-pc', deviceId, asked, approving && 'own')
  }
}

/** Another of the person's computers has stopped syncing the personal library, and hasn't come back. */
export async function noticeLeftPcs(ctx: PassContext, before: MemberListRecord | null) {
  const head = headOf(ctx)
  if (!ctx.lib.personal || !before || !head || !ctx.location || !myActiveEntry(ctx)) return
  const gone = awayPcs(ctx.libraryId, head)
  clearIssuesExcept(ctx.libraryId, 'pc-left', new Set(gone.map(({ deviceId }) => deviceId)))
  const newer = new Set(ctx.chain.map(({ version }) => version).filter((v) => v > before.version))
  const left = gone.filter(
    ({ deviceId, revokedIn, revokedAsLost }) =>
      newer.has(revokedIn!) && !revokedAsLost && deviceId !== ctx.device.deviceId,
  )
  if (left.length === 0) return
  const pcs = pcsOf(ctx)
  for (const { deviceId } of left) {
    if (!(await hasAskedToLeave(ctx, head, deviceId))) continue
    const message = SYNC_MESSAGES.pcLeft({ pc: pcs.label(deviceId) })
    raiseIssue(ctx.libraryId, 'pc-left', deviceId, message)
  }
}

/** A computer comes back under new keys: it is known by the name that its person gave it, or by having none. */
function awayPcs(libraryId: string, head: MemberListRecord) {
  const names = sentPcNames(libraryId)
  const devices = head.members.flatMap((member) => member.devices)
  return devices.filter(
    ({ deviceId, revokedIn }) =>
      revokedIn !== null &&
      !devices.some(
        (other) =>
          other.revokedIn === null &&
          other.approvedIn > revokedIn &&
          names.get(other.deviceId) === (names.get(deviceId) ?? null),
      ),
  )
}

export function pcsOf(ctx: PassContext) {
  const head = headOf(ctx)!
  return pcNamer(ctx.libraryId, head, privateOf(ctx, head), ctx.device.deviceId)
}

async function hasAskedToLeave(
  { location, syncId }: PassContext,
  head: MemberListRecord,
  deviceId: string,
): Promise<boolean> {
  try {
    const bytes = await readCapped(location!, requestPath(deviceId), limits.requestBytes)
    const request = typeof bytes === 'string' ? null : parseRequest(bytes, syncId)
    return (
      request?.kind === 'leave' &&
      request.deviceId === deviceId &&
      decideRequest(head, syncId, request).outcome === 'left'
    )
  } catch (error) {
    if (error instanceof LocationError) return false
    throw error
  }
}
