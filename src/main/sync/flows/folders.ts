/** What happens when a library's folder was moved, has gone, or is to be read anew. */

import { resolve } from 'node:path'
import type { SyncStatus } from '../../../shared/schemas/sharing.ts'
import { getDb } from '../../storage/database.ts'
import { setLibraryLocation } from '../../storage/libraries.ts'
import { deleteSetting, readSetting, writeSetting } from '../../storage/settingRows.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { syncedLibraryIds } from '../answers/syncStatus.ts'
import { resendEverything } from '../changes/items/outbox.ts'
import { seedMirror, seedSkillFiles } from '../changes/sending/seeds.ts'
import { loadContext, patchRow, requireHead } from '../folder/context.ts'
import { writeToFolder } from '../folder/files.ts'
import { locationChanged } from '../folder/locations.ts'
import { assertOutsideLibraries } from '../folder/otherLibraries.ts'
import type { PassContext } from '../folder/passContext.ts'
import { LIBRARY_FILE, pagePath, requestPath, TMP_DIR } from '../format/layout.ts'
import { recordFileBytes, recordPath } from '../format/records.ts'
import { type FolderLocation, LocationError } from '../host.ts'
import { activeDeviceIds, findDevice, memberById } from '../members/record.ts'
import { leaveOut } from '../pages/lostRights/leftOut.ts'
import { ownPage, ownPageNames } from '../pages/own/ownPages.ts'
import { noteNewPlace } from '../pages/own/sendForDeparted.ts'
import { freshRead, runPass } from '../pass.ts'
import { forgetWhatWasRead } from '../records/forget.ts'
import { takeLeavesAlong } from '../records/leaves.ts'
import { assertApproving } from '../records/signOps.ts'
import { heldDeviceId } from '../store/deviceKeys.ts'
import { clearIssue } from '../store/issues.ts'
import { noteKnown } from '../store/knownComputers.ts'
import { noteFound } from '../store/lostComputers.ts'
import { loadChain, loadSeenRecords } from '../store/records.ts'
import { getSyncRow } from '../store/syncRow.ts'
import type { IssueCode } from '../texts/issues.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'
import { statusAfterPass } from './afterwards.ts'
import { withFolderOf } from './folderOf.ts'
import { askAgain } from './join.ts'
import { readLibraryFile, usableFolder } from './sharedLibrary.ts'

/** They are about one folder, and go with it. */
const FOLDER_ISSUES: IssueCode[] = [
  'offline',
  'read-only',
  'folder-full',
  'folder-emptied',
  'folder-mismatch',
  'library-decoy',
  'two-libraries',
  'record-missing',
  'record-own-missing',
  'record-decoy',
  'record-invalid',
  'record-unauthorised',
  'unexpected-files',
  'oversized',
  'waiting-for-cloud',
]

/** The same library, where the person has found it again. */
export async function chooseFolderAgain(libraryId: string, location: string): Promise<SyncStatus> {
  await withFolderOf(libraryId, async () => {
    const ctx = loadContext(libraryId)
    const folder = await usableFolder(location)
    const bytes = await readLibraryFile(folder)
    if (Buffer.compare(bytes, ctx.row.library_json!) !== 0) {
      throw new SyncError(409, SYNC_MESSAGES.folderMismatch, 'FOLDER_MISMATCH')
    }
    await repeatRequest(ctx, folder)
    switchFolder(ctx, location, () => noteNewPlace(libraryId))
  })
  locationChanged()
  return statusAfterPass(libraryId)
}

/**
 * Rebuilds the library from this computer, in an empty folder. The others bring their own pages once
 * they choose it; what computers wrote that have gone since is written again by this one.
 */
export async function putInNewFolder(libraryId: string, location: string): Promise<SyncStatus> {
  await withFolderOf(libraryId, async () => {
    const ctx = loadContext(libraryId)
    assertMayMove(ctx)
    const folder = await usableFolder(location)
    const files = await folder.list('')
    if (files.some(({ path }) => !path.startsWith(`${TMP_DIR}/`))) {
      throw new SyncError(409, SYNC_MESSAGES.newFolderNotEmpty, 'FOLDER_NOT_EMPTY')
    }
    await assertOutsideLibraries(location)
    // The old folder may have something new, if it is still there and this one hasn't taken its place.
    const isSamePlace = resolve(location) === resolve(ctx.library.location ?? '')
    const notes = isSamePlace ? null : await runPass(ctx)
    if (notes && notes.deletedBy !== null) {
      throw new SyncError(404, SYNC_MESSAGES.libraryDeleted, 'LIBRARY_DELETED')
    }
    assertMayMove(ctx)
    await copyInto(folder, ctx)
    if (ctx.lib.personal && notes && !notes.offline) {
      await takeLeavesAlong(ctx, notes, folder).catch((error) => {
        // The old folder may fail in the end: its owner can still take such a computer off the list.
        if (!(error instanceof LocationError)) throw error
      })
    }
    await repeatRequest(ctx, folder)
    switchFolder(ctx, location, () => {
      const remaining = activeDeviceIds(requireHead(ctx))
      resendEverything(getDb(), libraryId)
      seedMirror(getDb(), libraryId, remaining)
      seedSkillFiles(getDb(), libraryId, remaining)
    })
  })
  locationChanged()
  return statusAfterPass(libraryId)
}

/** Holds the member that this computer was before a re-sync, until that is done. */
const resyncSetting = (libraryId: string) => `internal:resync:${libraryId}`

/** Forgets what was read of the others, and takes the whole folder in from its beginning. */
export async function resyncLibrary(libraryId: string) {
  await withFolderOf(libraryId, async () => {
    const ctx = loadContext(libraryId)
    if (!ctx.location) return
    // Some of the member list may be nowhere but here: the pass puts it back first.
    await freshRead(ctx)
    withTransaction(getDb(), () => {
      noteMember(ctx)
      forgetWhatWasRead(getDb(), libraryId, { keepChain: false })
      patchRow(ctx, { member_id: null })
    })
  })
  await statusAfterPass(libraryId)
  await finishResync(libraryId)
}

/** Before this computer takes the member list anew. */
export function noteMember({ libraryId, row }: PassContext) {
  if (row.member_id !== null) writeSetting(resyncSetting(libraryId), row.member_id)
}

/**
 * A computer that the list from the folder doesn't have asks to be let in again. The folder or the program
 * may have failed before, so every pass comes by here.
 */
export async function finishResync(libraryId: string) {
  const memberId = readSetting(resyncSetting(libraryId))
  const head = loadChain(libraryId).at(-1)
  const deviceId = heldDeviceId()
  if (typeof memberId !== 'string' || !head || !deviceId) return
  const isIn = findDevice(head, deviceId) !== null
  if (!isIn && !getSyncRow(libraryId)!.pending_request) {
    try {
      await askAgain(libraryId, memberById(head, memberId) !== null)
    } catch (error) {
      // Whatever else is wrong, only the person can mend it, and joins again then.
      const isOffline = error instanceof SyncError && error.code === 'OFFLINE'
      if (!isOffline) deleteSetting(resyncSetting(libraryId))
      throw error
    }
  }
  deleteSetting(resyncSetting(libraryId))
}

/** It comes back with the next pass that still finds a reason. */
export function dismissIssue(libraryId: string, code: string, key: string) {
  if (code === 'doubtful-pc' || code === 'lost-pc') noteKnown([key])
  if (code === 'lost-pc') noteFound(key)
  if (code === 'new-kit-elsewhere') noteKnown([key, ...makerOf(libraryId, key)])
  if (code === 'left-out') leaveOut(libraryId, key)
  // One new kit is in use in all of them.
  const libraryIds = code === 'new-kit-elsewhere' ? syncedLibraryIds() : [libraryId]
  for (const id of libraryIds) clearIssue(id, code as IssueCode, key)
}

/** The computer that has made a member's keys, as the notice names it. */
function makerOf(libraryId: string, personId: string): string[] {
  const members = loadChain(libraryId).at(-1)?.members ?? []
  const maker = members
    .flatMap(({ devices }) => devices)
    .find(({ revokedIn, certificate }) => revokedIn === null && certificate?.personId === personId)
  return maker ? [maker.deviceId] : []
}

function assertMayMove(ctx: PassContext) {
  assertApproving(ctx)
  if (ctx.row.stopped === 'clone') throw new SyncError(409, SYNC_MESSAGES.stopped, 'STOPPED')
}

async function copyInto(location: FolderLocation, { libraryId, row, device }: PassContext) {
  const folder = { location, writable: true }
  await writeToFolder(folder, LIBRARY_FILE, row.library_json!, 'create')
  for (const record of loadSeenRecords(libraryId).values()) {
    await writeToFolder(folder, recordPath(record), recordFileBytes(record), 'create')
  }
  for (const page of ownPageNames(libraryId)) {
    const path = pagePath(device.deviceId, page)
    await writeToFolder(folder, path, ownPage(libraryId, page)!, 'replace')
  }
}

/** Whoever is to answer it looks into the new folder too. */
async function repeatRequest({ row, device }: PassContext, location: FolderLocation) {
  if (!row.pending_request) return
  const folder = { location, writable: true }
  await writeToFolder(folder, requestPath(device.deviceId), row.pending_request, 'replace')
}

function switchFolder(
  { libraryId }: PassContext,
  location: string,
  alongWith: () => void = () => {},
) {
  const db = getDb()
  withTransaction(db, () => {
    db.prepare('DELETE FROM sync_page_cache WHERE library_id = ?').run(libraryId)
    for (const code of FOLDER_ISSUES) clearIssue(libraryId, code)
    setLibraryLocation(libraryId, location)
    alongWith()
  })
}
