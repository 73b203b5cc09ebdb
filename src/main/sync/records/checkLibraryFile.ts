/** Whether a folder still says whose it is. */

import { readCapped, writeToFolder } from '../folder/files.ts'
import type { PassContext, PassNotes } from '../folder/passContext.ts'
import { LIBRARY_FILE, limits } from '../format/layout.ts'
import { verifyLibraryFile } from '../format/libraryFile.ts'
import { clearIssue, raiseIssue } from '../store/issues.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'

type LibraryFileState = 'in order' | 'missing' | 'replaced' | 'of another library'

/**
 * Compares the folder's `library.json` with the one held here. `holdsRecords`: some of this library's
 * own records lie there, whatever that file says.
 */
export async function checkLibraryFile(
  ctx: PassContext,
  notes: PassNotes,
  holdsRecords: boolean,
): Promise<LibraryFileState> {
  const { libraryId, location, row, syncId } = ctx
  const bytes = await readCapped(location!, LIBRARY_FILE, limits.libraryBytes)
  if (bytes === 'not-available') notes.notAvailable.add(LIBRARY_FILE)
  if (bytes === 'not-available') return 'in order'
  if (bytes === 'missing') return ctx.chain.length > 0 ? 'missing' : 'in order'

  const other = bytes === 'too-large' ? null : verifyLibraryFile(bytes)
  if (other && other.libraryId !== syncId && !holdsRecords) {
    raiseIssue(libraryId, 'folder-mismatch', 'folder', SYNC_MESSAGES.folderMismatch)
    return 'of another library'
  }
  clearIssue(libraryId, 'folder-mismatch')
  const isSame = bytes !== 'too-large' && Buffer.compare(bytes, row.library_json!) === 0
  // Until the member list has been read, nobody can tell which of the two is right.
  if (isSame || ctx.chain.length === 0) return 'in order'
  const isOther = other !== null && other.libraryId !== syncId
  const message = isOther ? SYNC_MESSAGES.twoLibraries : SYNC_MESSAGES.libraryDecoy
  raiseIssue(libraryId, 'library-decoy', LIBRARY_FILE, message)
  return 'replaced'
}

export async function repairLibraryFile(ctx: PassContext, state: LibraryFileState) {
  const bytes = ctx.row.library_json!
  if (state === 'missing') await writeToFolder(ctx, LIBRARY_FILE, bytes, 'create')
  if (state === 'replaced') await writeToFolder(ctx, LIBRARY_FILE, bytes, 'replace')
}
