import { withLock } from '../folder/lock.ts'
import { LocationError } from '../host.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'

/** One thing at a time with a library; a folder that fails in the middle is a refusal like any other. */
export async function withFolderOf<Result>(
  libraryId: string,
  work: () => Promise<Result>,
): Promise<Result> {
  try {
    return await withLock(libraryId, work)
  } catch (error) {
    if (!(error instanceof LocationError)) throw error
    throw new SyncError(503, SYNC_MESSAGES.offline, 'OFFLINE')
  }
}
