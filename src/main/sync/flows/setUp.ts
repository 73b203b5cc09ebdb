/** Puts a library that lies in a shared folder on this computer, not yet as a member's. */

import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { dropLibrary } from '../../library/removeLibrary.ts'
import { getDb } from '../../storage/database.ts'
import { markIdentityKnown } from '../../storage/identity.ts'
import { adoptTeamLibrary, getLibrary, setLibraryLocation } from '../../storage/libraries.ts'
import { forgetTold } from '../../storage/remembered/clocks.ts'
import { deleteSetting, readSetting, writeSetting } from '../../storage/settingRows.ts'
import { syncedBefore } from '../../storage/syncedBefore.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { syncedLibraryIds } from '../answers/syncStatus.ts'
import { myActiveEntry, myEntry } from '../folder/context.ts'
import { writeToFolder } from '../folder/files.ts'
import { locationChanged, locationFor } from '../folder/locations.ts'
import { withLock } from '../folder/lock.ts'
import type { PassContext } from '../folder/passContext.ts'
import { pagePath } from '../format/layout.ts'
import { findDevice } from '../members/record.ts'
import { ownPage, ownPageNames } from '../pages/own/ownPages.ts'
import {
  discardDeviceKeys,
  ensureDeviceKeys,
  heldDeviceId,
  lastWriter,
} from '../store/deviceKeys.ts'
import { putOutBy } from '../store/lostComputers.ts'
import { loadChain } from '../store/records.ts'
import { deleteSyncState, getSyncRow, insertSyncRow, updateSyncRow } from '../store/syncRow.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'
import { withFolderOf } from './folderOf.ts'
import type { SharedLibrary } from './sharedLibrary.ts'

/**
 * Puts a library on this computer for `work`, by which it becomes a member's or asks to. If that fails,
 * everything is as it was. What was known of its sync here goes; its content stays.
 */
export async function withNewSetUp<Result>(
  shared: SharedLibrary,
  work: () => Promise<Result>,
): Promise<Result> {
  const { libraryId } = shared
  const before = getLibrary(libraryId)
  const pending = getSyncRow(libraryId)?.pending_request ?? null
  const deviceId = heldDeviceId()
  const setUp = async () => {
    await withFolderOf(libraryId, async () => {
      await sendLastPages(shared)
      renewKeysIfRevoked(shared)
      setUpLibrary(shared)
    })
    locationChanged()
  }
  await setUp()
  try {
    return await work().catch(async (error) => {
      if (!(error instanceof RevokedError)) throw error
      await setUp()
      return work()
    })
  } catch (error) {
    await withLock(libraryId, async () => {
      if (before?.location === null) giveUpFolder(libraryId)
      else if (!getLibrary(libraryId)) return
      else if (!before) await dropLibrary(libraryId)
      else {
        setLibraryLocation(libraryId, before.location)
        // It goes on waiting for the answer to what it asked before, unless it is another one now.
        const isSame = heldDeviceId() === deviceId
        updateSyncRow(libraryId, { pending_request: isSame ? pending : null })
      }
    })
    locationChanged()
    throw error
  }
}

/** Only the member list that has just been read says so. */
class RevokedError extends SyncError {}

/** For work that puts a library on this computer: it begins again, with new keys. */
export function assertNotRevoked(ctx: PassContext) {
  if (myEntry(ctx) === null || myActiveEntry(ctx) !== null) return
  throw new RevokedError(409, SYNC_MESSAGES.revoked(ctx.library))
}

/**
 * A computer that joins again takes its lines back from the folder. Those that it had written, but not
 * sent, would be waited for in vain.
 */
async function sendLastPages({ libraryId, file, location }: SharedLibrary) {
  const deviceId = heldDeviceId()
  if (!deviceId || lastWriter(libraryId) !== deviceId) return
  if (getSyncRow(libraryId)?.sync_id !== file.libraryId) return
  const folder = { location: locationFor(location), writable: true }
  for (const page of ownPageNames(libraryId)) {
    await writeToFolder(folder, pagePath(deviceId, page), ownPage(libraryId, page)!, 'create')
  }
}

function setUpLibrary({ libraryId, file, location, invite }: SharedLibrary) {
  const db = getDb()
  const personal = libraryId === PERSONAL_LIBRARY_ID
  withTransaction(db, () => {
    // Its person has keys elsewhere: none are made for it here.
    markIdentityKnown(personal ? 'personal-sync' : 'team-library')
    // Under new keys it has no lines there to go on behind.
    const [writer, deviceId] = [lastWriter(libraryId), heldDeviceId()]
    if (writer && deviceId && writer !== deviceId) {
      updateSyncRow(libraryId, { seq: 0, stopped: null })
    }
    // What stays known of its lines goes by the keys that signed them.
    deleteSyncState(libraryId, file.libraryId)
    ensureDeviceKeys(db)
    insertSyncRow(libraryId, file.libraryId, file)
    if (personal) setLibraryLocation(libraryId, location)
    else adoptTeamLibrary(libraryId, invite?.name.trim() || 'Team library', location)
  })
}

/** The library stays on this computer, as its own alone. */
export function giveUpFolder(libraryId: string, alongWith: () => void = () => {}) {
  const db = getDb()
  withTransaction(db, () => {
    db.prepare('DELETE FROM sync_outbox WHERE library_id = ?').run(libraryId)
    deleteSyncState(libraryId, null)
    setLibraryLocation(libraryId, null)
    alongWith()
  })
}

const LEFT_PERSONAL = 'internal:personalSyncLeft'

/** This computer stopped syncing the personal library, and its others take it off, or one has put it out. */
export function noteLeftPersonal(syncId: string, deviceId: string, putOutBy: string | null = null) {
  writeSetting(LEFT_PERSONAL, { syncId, deviceId, putOutBy })
}

/** Those that have put this computer out of its person's libraries, also of the one that it has left since. */
export function puttingOut(): string[] {
  const left = [...syncedLibraryIds().map(putOutBy), leftPersonal()?.putOutBy]
  return left.filter((deviceId) => typeof deviceId === 'string')
}

/**
 * A computer that was taken off a member list never comes back under the same keys, so it gets new ones
 * before it joins again. All its libraries share them: refused while others depend on them.
 */
function renewKeysIfRevoked({ libraryId, file }: SharedLibrary) {
  const { libraryId: syncId } = file
  const deviceId = heldDeviceId()
  const left = leftPersonal()
  const hasLeft = left?.syncId === syncId
  const before = syncedBefore(syncId)
  const isRevoked =
    (hasLeft && left.deviceId === deviceId) ||
    (before?.removed && before.deviceId === deviceId) ||
    (getSyncRow(libraryId)?.sync_id === syncId && wasRemoved(libraryId, deviceId))
  if (isRevoked) {
    // A lost computer was taken out of all of them.
    if (syncedLibraryIds().some((id) => id !== libraryId && !wasRemoved(id, deviceId))) {
      const { leftNeedsNewKeys, removedNeedsNewKeys } = SYNC_MESSAGES
      throw new SyncError(409, hasLeft ? leftNeedsNewKeys : removedNeedsNewKeys, 'NEW_KEYS_NEEDED')
    }
    // What it signed after it was taken off, nobody has taken in.
    forgetTold(getDb(), 'device_id', deviceId!)
    discardDeviceKeys()
  }
  if (hasLeft) deleteSetting(LEFT_PERSONAL)
}

/** Under these keys. With others it isn't listed yet. */
function wasRemoved(libraryId: string, deviceId: string | null): boolean {
  const head = loadChain(libraryId).at(-1)
  const isListed = head !== undefined && deviceId !== null && findDevice(head, deviceId) !== null
  return isListed && getSyncRow(libraryId)?.stopped === 'removed'
}

function leftPersonal(): { syncId: string; deviceId: string; putOutBy: unknown } | null {
  const left = readSetting(LEFT_PERSONAL)
  if (!isPlainObject(left)) return null
  const { syncId, deviceId, putOutBy } = left
  const isWhole = typeof syncId === 'string' && typeof deviceId === 'string'
  return isWhole ? { syncId, deviceId, putOutBy } : null
}

/** Whether a library here belongs to a shared folder as a member's. */
export function isMemberOf(libraryId: string): boolean {
  const isShared = (getLibrary(libraryId)?.location ?? null) !== null
  const row = getSyncRow(libraryId)
  return isShared && (!row || (row.member_id !== null && row.stopped !== 'removed'))
}
