/** Takes off the computers that have stopped syncing the personal library. */

import { headOf, requireHead } from '../folder/context.ts'
import { readCapped, removeFromFolder, writeToFolder } from '../folder/files.ts'
import type { PassContext, PassNotes } from '../folder/passContext.ts'
import { canonicalBytes } from '../format/canonical.ts'
import { limits, PAGE_FILE_RE, PAGES_DIR, requestPath } from '../format/layout.ts'
import type { MemberListRecord } from '../format/records.ts'
import type { FolderLocation } from '../host.ts'
import type { MemberListOp } from '../members/operations.ts'
import { activeDeviceIds, deviceIsActive, findDevice } from '../members/record.ts'
import { appliedState } from '../pages/others/readState.ts'
import { SyncError } from '../texts/syncError.ts'
import { readRequests } from './readRequests.ts'
import { signOps } from './signOps.ts'

/** Signs what needs no person: the primary owner's own new keys, and computers that have left. */
export async function signOwnRequests(ctx: PassContext, notes: PassNotes) {
  if (!ctx.writable || !headOf(ctx)) return
  for (const ops of notes.ownResets) await signIfAllowed(ctx, ops)
  if (notes.leaves.length > 0) {
    const ops = notes.leaves.map(
      (deviceId): MemberListOp => ({ type: 'revoke-device', deviceId, asCopy: true }),
    )
    await signIfAllowed(ctx, ops)
  }
  await dropAnsweredLeaves(ctx, [...notes.leaves, ...notes.answeredLeaves])
}

/**
 * A computer that has left doesn't come into a new folder: what it wrote and asked for is taken there, if
 * some of it is still to be read.
 */
export async function takeLeavesAlong(ctx: PassContext, notes: PassNotes, to: FolderLocation) {
  const { requests } = await readRequests(ctx, notes)
  const folder = { location: to, writable: true }
  for (const request of requests) {
    const { kind, deviceId } = request
    const listed = findDevice(requireHead(ctx), deviceId)
    if (kind !== 'leave' || !listed || !deviceIsActive(listed.member, listed.device)) continue
    for (const { path } of await ctx.location!.list(`${PAGES_DIR}/${deviceId}/`)) {
      const page =
        PAGE_FILE_RE.test(path) && (await readCapped(ctx.location!, path, limits.pageBytes))
      if (page instanceof Uint8Array) await writeToFolder(folder, path, page, 'create')
    }
    await writeToFolder(folder, requestPath(deviceId), canonicalBytes(request), 'create')
  }
}

/** What is refused now waits in the folder for a later pass. */
async function signIfAllowed(ctx: PassContext, ops: readonly MemberListOp[]) {
  try {
    await signOps(ctx, ops)
  } catch (error) {
    if (!(error instanceof SyncError)) throw error
  }
}

/** A leave stays to be seen until every computer that remains has the new key. */
async function dropAnsweredLeaves(ctx: PassContext, deviceIds: readonly string[]) {
  const head = requireHead(ctx)
  for (const deviceId of deviceIds) {
    const listed = findDevice(head, deviceId)
    if (!listed || deviceIsActive(listed.member, listed.device)) continue
    const version = listed.device.revokedIn ?? listed.member.removedIn ?? 0
    const epoch = ctx.chain[version - 1]?.keyring.epoch ?? 0
    if (everyPcHasKey(ctx, head, epoch)) await removeFromFolder(ctx, requestPath(deviceId))
  }
}

function everyPcHasKey(
  { libraryId, device }: PassContext,
  head: MemberListRecord,
  epoch: number,
): boolean {
  return activeDeviceIds(head).every(
    (id) => id === device.deviceId || appliedState(libraryId, id).maxEpoch >= epoch,
  )
}
