import { withLock } from '../folder/lock.ts'
import { LocationError } from '../host.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'

/** One thing at a time with a library. */
export async function withFolderOf<Result>(
  libraryId: string,
  work: () => Promise<Result>,
): Promise<Result> {
  return offlineIfFails(() => withLock(libraryId, work))
}

/** A folder that fails in the middle is a refusal like any other. */
export async function offlineIfFails<Result>(work: () => Promise<Result>): Promise<Result> {
  try {
    return await work()
  } catch (error) {
    if (!(error instanceof LocationError)) throw error
    const message = error.code === 'full' ? SYNC_MESSAGES.folderFull : SYNC_MESSAGES.offline
    throw new SyncError(503, message, 'OFFLINE')
  }
}
