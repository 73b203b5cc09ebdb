import { patchRow } from '../folder/context.ts'
import { writeToFolder } from '../folder/files.ts'
import type { PassContext } from '../folder/passContext.ts'
import { canonicalBytes } from '../format/canonical.ts'
import { requestPath } from '../format/layout.ts'
import type { FolderRequest } from '../format/requests.ts'
import { clearIssue } from '../store/issues.ts'
import { forgetNewKeys } from '../store/newKeys.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'

/** Kept here until it is answered. */
export async function sendRequest(ctx: PassContext, request: FolderRequest) {
  const bytes = canonicalBytes(request)
  if (!ctx.writable) throw new SyncError(503, SYNC_MESSAGES.offline, 'OFFLINE')
  patchRow(ctx, { pending_request: bytes })
  clearIssue(ctx.libraryId, 'request-declined')
  // A computer has one request there: this one takes the place of what it asked for new keys.
  if (request.kind === 'join') forgetNewKeys(ctx.libraryId)
  try {
    await writeToFolder(ctx, requestPath(ctx.device.deviceId), bytes, 'replace')
  } catch (error) {
    // Nobody could answer it: it isn't declined, it was never there.
    patchRow(ctx, { pending_request: null })
    throw error
  }
}
