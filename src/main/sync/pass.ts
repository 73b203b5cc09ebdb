/** A pass over one library: everything that its shared folder has for this computer, and the reverse. */

import type { SyncStatus } from '../../shared/schemas/sharing.ts'
import { getLibrary, setLibraryConnected } from '../storage/libraries.ts'
import { getSyncStatus } from './answers/syncStatus.ts'
import { loadContext, myActiveEntry } from './folder/context.ts'
import { withLock } from './folder/lock.ts'
import { mayMissVersion, type PassContext, type PassNotes } from './folder/passContext.ts'
import { LocationError } from './host.ts'
import { pagesStep } from './pages/pagesStep.ts'
import { takeOffDeletedLibrary } from './records/deletedLibraries.ts'
import { signOwnRequests } from './records/leaves.ts'
import { noticeDoubtfulPcs, noticeLostPcs } from './records/listNotices.ts'
import { scanRequests } from './records/scanRequests.ts'
import { settleResets } from './records/settleResets.ts'
import { syncRecords } from './records/syncRecords.ts'
import { tellOfPerson } from './records/tellOfPerson.ts'
import { letOthersIn, StoppedError } from './slices.ts'
import { heldDeviceId, lostDeviceIdIn } from './store/deviceKeys.ts'
import { noteInStep } from './store/inStep.ts'
import { clearIssue, clearIssuesExcept, clearPassedIssues, raiseIssue } from './store/issues.ts'
import { noteLook } from './store/patience.ts'
import { getSyncRow } from './store/syncRow.ts'
import { SYNC_MESSAGES } from './texts/messages.ts'
import { SyncError } from './texts/syncError.ts'

/** Null for a library that has no shared folder, or that was taken off this computer meanwhile. */
export async function syncLibrary(libraryId: string): Promise<SyncStatus | null> {
  if (!getSyncRow(libraryId) || !getLibrary(libraryId)?.location) return null
  return withLock(libraryId, async () => {
    // The status says so, and how it goes on.
    if (heldDeviceId() === null && lostDeviceIdIn(libraryId)) return getSyncStatus(libraryId)
    try {
      const { hasMoreToSend } = await runPass(loadContext(libraryId))
      noteInStep(libraryId, !hasMoreToSend)
    } catch (error) {
      // Taken off this computer meanwhile, it has nothing left to fail.
      if (!getLibrary(libraryId)) return null
      noteInStep(libraryId, error instanceof StoppedError)
      throw error
    }
    return getLibrary(libraryId) && getSyncStatus(libraryId)
  })
}

/** Runs under the library's lock. A folder that can't be reached is no failure, but noted. */
export async function runPass(ctx: PassContext): Promise<PassNotes> {
  const notes: PassNotes = {
    notAvailable: new Set(),
    offline: false,
    isFull: false,
    hasMoreToSend: false,
    isOtherLibrary: false,
    deletedBy: null,
    leaves: [],
    answeredLeaves: [],
    ownResets: [],
  }
  if (!ctx.location) return notes

  const probe = await ctx.location.probe()
  if (!probe.ok) {
    if (ctx.library.connected) setLibraryConnected(ctx.libraryId, false)
    return noteOffline(ctx, notes, probe.message)
  }
  noteLook(ctx.libraryId, ctx.now())
  clearIssue(ctx.libraryId, 'offline')
  if (!ctx.library.connected) setLibraryConnected(ctx.libraryId, true)
  ctx.writable = probe.writable
  notes.isFull = !probe.writable && probe.isFull === true
  if (probe.writable || notes.isFull) clearIssue(ctx.libraryId, 'read-only')
  else raiseIssue(ctx.libraryId, 'read-only', 'folder', SYNC_MESSAGES.folderReadOnly)

  try {
    await syncRecords(ctx, notes)
    if (notes.deletedBy !== null) {
      await takeOffDeletedLibrary(ctx, { deletedBy: notes.deletedBy, byMe: false })
    }
    if (notes.deletedBy !== null || notes.isOtherLibrary) return notes
    await letOthersIn()
    await pagesStep(ctx, notes)
    if (!mayMissVersion(notes)) {
      await settleResets(ctx)
      await tellOfPerson(ctx)
    }
    noticeLostPcs(ctx)
    noticeDoubtfulPcs(ctx)
    await scanRequests(ctx, notes)
    if (!mayMissVersion(notes)) await signOwnRequests(ctx, notes)
  } catch (error) {
    if (!(error instanceof LocationError)) throw error
    if (error.code !== 'full') return noteOffline(ctx, notes, SYNC_MESSAGES.folderUnreachable)
    notes.isFull = true
  }
  if (notes.isFull) raiseIssue(ctx.libraryId, 'folder-full', 'folder', SYNC_MESSAGES.folderFull)
  else if (ctx.writable) clearIssue(ctx.libraryId, 'folder-full')
  noteWaiting(ctx, notes)
  clearPassedIssues(ctx.libraryId)
  return notes
}

/**
 * Before whatever changes the member list or leaves it: a pass, and a refusal if this computer can't
 * know the newest version now, or has to choose one. `toComeIn`: that is done later, too.
 */
export async function freshRead(ctx: PassContext, { toComeIn = false } = {}) {
  if (!ctx.location) return
  const notes = await runPass(ctx)
  const { deletedBy, isOtherLibrary, offline, isFull } = notes
  if (deletedBy !== null) throw new SyncError(404, SYNC_MESSAGES.libraryDeleted, 'LIBRARY_DELETED')
  if (ctx.isDisputed && myActiveEntry(ctx)) {
    if (toComeIn) return
    throw new SyncError(409, SYNC_MESSAGES.chooseListFirst(ctx.library), 'CHOOSE_LIST')
  }
  if (isFull) throw new SyncError(503, SYNC_MESSAGES.folderFull, 'OFFLINE')
  if (offline || !ctx.writable) throw new SyncError(503, SYNC_MESSAGES.offline, 'OFFLINE')
  if (isOtherLibrary) throw new SyncError(409, SYNC_MESSAGES.folderMismatch, 'FOLDER_MISMATCH')
  if (mayMissVersion(notes)) {
    throw new SyncError(409, SYNC_MESSAGES.waitingForRecord, 'WAITING_FOR_CLOUD')
  }
}

function noteWaiting({ libraryId }: PassContext, { notAvailable }: PassNotes) {
  const message = 'Waiting for the cloud to bring down a file.'
  for (const path of notAvailable) {
    raiseIssue(libraryId, 'waiting-for-cloud', path, message, path)
  }
  clearIssuesExcept(libraryId, 'waiting-for-cloud', notAvailable)
}

function noteOffline(ctx: PassContext, notes: PassNotes, message: string): PassNotes {
  raiseIssue(ctx.libraryId, 'offline', 'folder', message)
  // Somebody else can do something about those even now.
  noticeLostPcs(ctx)
  notes.offline = true
  return notes
}
