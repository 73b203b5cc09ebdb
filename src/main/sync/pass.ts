/** A pass over one library: everything that its shared folder has for this computer, and the reverse. */

import type { SyncStatus } from '../../shared/schemas/sharing.ts'
import { getLibrary, setLibraryConnected } from '../storage/libraries.ts'
import { getSyncStatus } from './answers/syncStatus.ts'
import { loadContext } from './folder/context.ts'
import { withLock } from './folder/lock.ts'
import type { PassContext, PassNotes } from './folder/passContext.ts'
import { LocationError } from './host.ts'
import { pagesStep } from './pages/pagesStep.ts'
import { clearIssue, clearIssuesExcept, raiseIssue } from './store/issues.ts'
import { getSyncRow } from './store/syncRow.ts'
import { SYNC_MESSAGES } from './texts/messages.ts'

/** Null for a library that has no shared folder, or that was taken off this computer meanwhile. */
export async function syncLibrary(libraryId: string): Promise<SyncStatus | null> {
  if (!getSyncRow(libraryId) || !getLibrary(libraryId)?.location) return null
  return withLock(libraryId, async () => {
    await runPass(loadContext(libraryId))
    return getLibrary(libraryId) && getSyncStatus(libraryId)
  })
}

/** Runs under the library's lock. A folder that can't be reached is no failure, but noted. */
export async function runPass(ctx: PassContext): Promise<PassNotes> {
  const notes: PassNotes = {
    notAvailable: new Set(),
    offline: false,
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
  clearIssue(ctx.libraryId, 'offline')
  if (!ctx.library.connected) setLibraryConnected(ctx.libraryId, true)
  ctx.writable = probe.writable
  if (probe.writable) clearIssue(ctx.libraryId, 'read-only')
  else raiseIssue(ctx.libraryId, 'read-only', 'folder', SYNC_MESSAGES.folderReadOnly)

  try {
    await pagesStep(ctx, notes)
  } catch (error) {
    if (!(error instanceof LocationError)) throw error
    return noteOffline(ctx, notes, SYNC_MESSAGES.folderUnreachable)
  }
  const message = 'Waiting for the cloud to bring down a file.'
  for (const path of notes.notAvailable) {
    raiseIssue(ctx.libraryId, 'waiting-for-cloud', path, message, path)
  }
  clearIssuesExcept(ctx.libraryId, 'waiting-for-cloud', notes.notAvailable)
  return notes
}

function noteOffline({ libraryId }: PassContext, notes: PassNotes, message: string): PassNotes {
  raiseIssue(libraryId, 'offline', 'folder', message)
  notes.offline = true
  return notes
}
