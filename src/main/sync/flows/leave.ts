/** The ways out: one computer leaves the person's others, or a library ends for everybody. */

import { getDb } from '../../storage/database.ts'
import { getProfile } from '../../storage/identity.ts'
import { amApproving, headOf, loadContext, myActiveEntry, myEntry } from '../folder/context.ts'
import { removeFromFolder, writeToFolder } from '../folder/files.ts'
import { locationChanged } from '../folder/locations.ts'
import type { PassContext } from '../folder/passContext.ts'
import { canonicalBytes } from '../format/canonical.ts'
import { requestPath, VOUCHERS_DIR } from '../format/layout.ts'
import { makeLeaveRequest } from '../format/requests.ts'
import { LocationError } from '../host.ts'
import { activeDeviceIds } from '../members/record.ts'
import { ownPagesStand } from '../pages/own/selfCheck.ts'
import { freshRead, runPass } from '../pass.ts'
import { clearDeletedFolder, takeOffDeletedLibrary } from '../records/deletedLibraries.ts'
import { disputeOf } from '../records/disputes.ts'
import { assertApproving, signOps } from '../records/signOps.ts'
import { undecidedFork } from '../records/undecidedFork.ts'
import { putOutBy } from '../store/lostComputers.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'
import { withFolderOf } from './folderOf.ts'
import { giveUpFolder, noteLeftPersonal } from './setUp.ts'

/** Every member's computer takes a team library off, this one now. */
export async function deleteForEveryone(libraryId: string) {
  await withFolderOf(libraryId, async () => {
    const ctx = loadContext(libraryId)
    if (ctx.library.kind !== 'team') {
      throw new SyncError(409, SYNC_MESSAGES.deleteTeamOnly, 'PERSONAL_LIBRARY')
    }
    await freshRead(ctx)
    assertApproving(ctx)
    if (!(await signOps(ctx, [{ type: 'close' }]))) return
    try {
      await clearDeletedFolder(ctx)
    } catch (error) {
      // It is deleted all the same, and each computer clears its own files away.
      if (!(error instanceof LocationError)) throw error
    }
    await takeOffDeletedLibrary(ctx, { deletedBy: getProfile().displayName, byMe: true })
  })
}

/** This computer keeps its copy of the personal library, and the others go on without it. */
export async function stopSyncingHere(libraryId: string) {
  await withFolderOf(libraryId, async () => {
    const ctx = loadContext(libraryId)
    if (!ctx.lib.personal) {
      throw new SyncError(409, SYNC_MESSAGES.leavePersonalOnly, 'PERSONAL_ONLY')
    }
    // Somebody may have let it in since the last look, or come in with the kit.
    if (!myActiveEntry(ctx) || isAlone(ctx)) await runPass(ctx)
    if (isAlone(ctx)) leaveAlone(ctx)
    else if (myActiveEntry(ctx)) await leaveOthers(ctx)
    else await withdraw(ctx)
  })
  locationChanged()
}

/**
 * Whoever has started to sync on two computers, each into a folder of its own, has to be able to stop on one
 * of them and join the other.
 */
function isAlone(ctx: PassContext): boolean {
  return myActiveEntry(ctx) !== null && activeDeviceIds(headOf(ctx)!).length === 1
}

/**
 * Two copies of a computer may each have made the list its own, and nothing tells their versions apart. Under
 * new keys this one can come to the other's side.
 */
function leaveAlone(ctx: PassContext) {
  const { libraryId, syncId, device } = ctx
  const isDisputed = undecidedFork(ctx) !== null || disputeOf(ctx) !== null
  giveUpFolder(libraryId, () => {
    if (isDisputed) noteLeftPersonal(syncId, device.deviceId)
  })
}

/** The approving computer takes it off the list once it has read all that this one wrote. */
async function leaveOthers(first: PassContext) {
  assertNotApproving(first)
  const ctx = await sendWhatWaits(first)
  const { libraryId, syncId, device, row, location } = ctx
  if (row.stopped === 'clone') throw new SyncError(409, SYNC_MESSAGES.stopped, 'STOPPED')
  if (!myActiveEntry(ctx)) throw new SyncError(409, SYNC_MESSAGES.notMember, 'NOT_MEMBER')
  assertNotApproving(ctx)
  if (!location || !(await ownPagesStand(ctx))) {
    throw new SyncError(503, SYNC_MESSAGES.offline, 'OFFLINE')
  }
  const request = makeLeaveRequest(device, syncId, row.seq, ctx.now())
  await writeToFolder(ctx, requestPath(device.deviceId), canonicalBytes(request), 'replace')
  for (const { path } of await location.list(`${VOUCHERS_DIR}/`)) {
    if (path.startsWith(`${VOUCHERS_DIR}/${device.deviceId}-`)) await removeFromFolder(ctx, path)
  }
  giveUpFolder(libraryId, () => noteLeftPersonal(syncId, device.deviceId))
}

/** Until nothing waits, or what is left can't be sent. Gives the context of the last pass. */
async function sendWhatWaits(first: PassContext): Promise<PassContext> {
  let ctx = first
  let left = Number.POSITIVE_INFINITY
  for (;;) {
    await freshRead(ctx)
    const waiting = outboxCount(ctx.libraryId)
    if (waiting === 0 || waiting >= left) return ctx
    left = waiting
    ctx = loadContext(ctx.libraryId)
  }
}

/** For a computer that was never let in, or was taken off: there is nobody to tell. */
async function withdraw(ctx: PassContext) {
  const { libraryId, syncId, device } = ctx
  try {
    await removeFromFolder(ctx, requestPath(device.deviceId))
  } catch (error) {
    if (!(error instanceof LocationError)) throw error
  }
  const isRevoked = myEntry(ctx) !== null
  const putOut = putOutBy(libraryId)
  giveUpFolder(libraryId, () => {
    if (isRevoked) noteLeftPersonal(syncId, device.deviceId, putOut)
  })
}

function assertNotApproving(ctx: PassContext) {
  if (!amApproving(ctx)) return
  throw new SyncError(409, SYNC_MESSAGES.approvingPcCantLeave, 'APPROVING_PC')
}

/** The changes here that haven't been written to the folder. */
function outboxCount(libraryId: string): number {
  const row = getDb()
    .prepare('SELECT count(*) AS waiting FROM sync_outbox WHERE library_id = ?')
    .get(libraryId)
  return Number(row!.waiting)
}
