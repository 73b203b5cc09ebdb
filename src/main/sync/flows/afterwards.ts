import type { SyncStatus } from '../../../shared/schemas/sharing.ts'
import { errorKind } from '../../log/log.ts'
import { getSyncStatus } from '../answers/syncStatus.ts'
import { syncLibrary } from '../pass.ts'

/** Ends what the person asked for, and is done: a pass that fails now is repeated soon. */
export async function statusAfterPass(libraryId: string): Promise<SyncStatus> {
  try {
    const status = await syncLibrary(libraryId)
    if (status) return status
  } catch (error) {
    console.warn(`[sync] the pass after a change failed: ${errorKind(error)}`)
  }
  return getSyncStatus(libraryId)
}
