/** What the primary owner changes in a library's member list. Each is one signed change. */

import type { Library, LibraryRole } from '../../../shared/items.ts'
import type { LibraryPatch } from '../../../shared/schemas/libraries.ts'
import { errorKind } from '../../log/log.ts'
import { getDb } from '../../storage/database.ts'
import { getProfile } from '../../storage/identity.ts'
import { assertCanRename, requireLibrary, updateLibrary } from '../../storage/libraries.ts'
import { deleteSetting, hasSetting, writeSetting } from '../../storage/settingRows.ts'
import { getSyncStatus, syncedLibraryIds } from '../answers/syncStatus.ts'
import { loadContext, myActiveEntry, requireHead } from '../folder/context.ts'
import type { PassContext } from '../folder/passContext.ts'
import type { MemberListRecord } from '../format/records.ts'
import { OpError } from '../members/applyOps.ts'
import type { MemberListOp } from '../members/operations.ts'
import { findDevice } from '../members/record.ts'
import { freshRead } from '../pass.ts'
import { noticeRemoval } from '../records/listNotices.ts'
import { assertApproving, signOps } from '../records/signOps.ts'
import { noteKnown } from '../store/knownComputers.ts'
import { noteRemovedHere } from '../store/lostComputers.ts'
import { getSyncRow } from '../store/syncRow.ts'
import { SyncError } from '../texts/syncError.ts'
import { statusAfterPass } from './afterwards.ts'
import { withFolderOf } from './folderOf.ts'
import { skipThrough } from './skipThrough.ts'

type Build = (ctx: PassContext) => MemberListOp[] | Promise<MemberListOp[]>

/** Signs what `build` gives, by the newest list that there is. Null when everything was so already. */
export async function primaryAction(
  libraryId: string,
  build: Build,
): Promise<MemberListRecord | null> {
  return withFolderOf(libraryId, async () => {
    const ctx = loadContext(libraryId)
    await freshRead(ctx)
    assertApproving(ctx)
    return signOps(ctx, await build(ctx))
  })
}

/**
 * `asCopy`: they exist twice, and their keys aren't lost. A lost computer of this person goes from all their
 * libraries where this computer may take it out; those out of reach follow with their next pass.
 */
export async function revokeDevices(
  libraryId: string,
  deviceIds: readonly string[],
  {
    asCopy = false,
    known = [],
  }: { asCopy?: boolean | undefined; known?: string[] | undefined } = {},
) {
  let own: readonly string[] = []
  await primaryAction(libraryId, (ctx) => {
    if (!asCopy) assertNotThisPc(ctx, deviceIds)
    const mine = myActiveEntry(ctx)!.member.devices.map((device) => device.deviceId)
    if (deviceIds.some((deviceId) => mine.includes(deviceId))) own = deviceIds
    // Some may be in others of the person's libraries alone.
    const listed = deviceIds.filter((deviceId) => findDevice(requireHead(ctx), deviceId))
    return (listed.length > 0 ? listed : deviceIds).map((deviceId) => ({
      type: 'revoke-device',
      deviceId,
      ...(asCopy && { asCopy }),
    }))
  })
  if (asCopy || own.length === 0) return
  noteKnown(known)
  noteRemovedHere(own)
  const others = syncedLibraryIds().filter((id) => id !== libraryId)
  await Promise.all(others.map(statusAfterPass))
}

/** Gives up on changes that a lost computer never delivered, and takes in what has arrived behind them. */
export async function revokeAndSkipGap(libraryId: string, deviceId: string, through: number) {
  await primaryAction(libraryId, async (ctx) => {
    assertNotThisPc(ctx, [deviceId])
    return [{ type: 'abandon-gap', deviceId, ...(await skipThrough(ctx, deviceId, through)) }]
  })
  return statusAfterPass(libraryId)
}

/**
 * With the approving computer, the primary owner's keys would count as lost. If it is their last one,
 * nobody could ever change the member list again.
 */
function assertNotThisPc({ device }: PassContext, deviceIds: readonly string[]) {
  if (!deviceIds.includes(device.deviceId)) return
  throw new OpError('Make another of your computers the approving computer first.')
}

export function setMemberRole(libraryId: string, memberId: string, role: LibraryRole) {
  return primaryAction(libraryId, () => [{ type: 'set-role', memberId, role }])
}

export function transferPrimary(libraryId: string, memberId: string) {
  return primaryAction(libraryId, () => [{ type: 'transfer', memberId }])
}

export function handApprovingRole(libraryId: string, deviceId: string) {
  return primaryAction(libraryId, () => [{ type: 'hand-approving', deviceId }])
}

/** The person is told to end the folder's sharing too, which only the cloud storage can do. */
export async function removeMember(libraryId: string, memberId: string) {
  const signed = await primaryAction(libraryId, () => [{ type: 'remove-member', memberId }])
  if (signed) noticeRemoval(loadContext(libraryId), signed, memberId)
}

/** A library's name and settings: where it syncs, its owners sign them for everybody. */
export async function changeLibrary(libraryId: string, patch: LibraryPatch): Promise<Library> {
  const library = requireLibrary(getDb(), libraryId)
  const isShared = library.location !== null && getSyncRow(libraryId) !== null
  if (!isShared) return updateLibrary(libraryId, patch)
  if (patch.name !== undefined) assertCanRename(library)
  await updateRecord(libraryId, patch)
  return requireLibrary(getDb(), libraryId)
}

type RecordPatch = LibraryPatch & {
  /** Members' new names, by their ids. */
  displayNames?: ReadonlyMap<string, string>
}

/** What every computer of the library then shows alike. */
export function updateRecord(
  libraryId: string,
  { name, settings, displayNames = new Map() }: RecordPatch,
) {
  const ops: MemberListOp[] = []
  if (name !== undefined) ops.push({ type: 'rename', name })
  if (settings) ops.push({ type: 'settings', settings: withoutAbsent(settings) })
  for (const [memberId, name] of displayNames) ops.push({ type: 'display-name', memberId, name })
  return primaryAction(libraryId, () => ops)
}

/** Set until the person's new name is in the member list. */
const newNameSetting = (libraryId: string) => `internal:newName:${libraryId}`

/**
 * The person's own name, in the member lists that they answer for: whoever joins is named by them, but
 * nobody else could rename the primary owner.
 */
export async function shareOwnName(libraryIds = syncedLibraryIds()) {
  if (getProfile().isDefault) return
  for (const libraryId of libraryIds) writeSetting(newNameSetting(libraryId), true)
  const shared = libraryIds.map((libraryId) =>
    finishSharingName(libraryId).catch((error) =>
      console.warn(`[sync] the person's new name was not shared: ${errorKind(error)}`),
    ),
  )
  await Promise.all(shared)
}

/** The folder or the program may have failed before, so every pass comes by here. */
export async function finishSharingName(libraryId: string) {
  if (!hasSetting(newNameSetting(libraryId))) return
  const { displayName } = getProfile()
  const memberId = getSyncRow(libraryId)?.member_id
  if (memberId && getSyncStatus(libraryId).approving) {
    try {
      await updateRecord(libraryId, { displayNames: new Map([[memberId, displayName]]) })
    } catch (error) {
      // What is refused now is tried again with the next pass.
      if (error instanceof SyncError) return
      throw error
    }
  }
  // Meanwhile the person may have changed it once more.
  if (getProfile().displayName === displayName) deleteSetting(newNameSetting(libraryId))
}

function withoutAbsent(settings: NonNullable<LibraryPatch['settings']>) {
  return Object.fromEntries(Object.entries(settings).filter(([, value]) => value !== undefined))
}
