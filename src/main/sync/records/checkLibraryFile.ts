/** Whether a folder still says whose it is. */

import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'
import { readCapped, writeToFolder } from '../folder/files.ts'
import type { PassContext, PassNotes } from '../folder/passContext.ts'
import { LIBRARY_FILE, limits } from '../format/layout.ts'
import { verifyLibraryFile } from '../format/libraryFile.ts'
import { clearIssue, listIssues, raiseIssue } from '../store/issues.ts'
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
  if (isSame) noteInOrder(ctx)
  // Until the member list has been read, nobody can tell which of the two is right.
  if (isSame || ctx.chain.length === 0) return 'in order'
  const isOther = other !== null && other.libraryId !== syncId
  const [code, message] = isOther
    ? (['two-libraries', SYNC_MESSAGES.twoLibraries] as const)
    : (['library-decoy', SYNC_MESSAGES.libraryDecoy] as const)
  const { puts, at } = lastPuts(libraryId)
  const isDue = ctx.now().getTime() >= at + waitAfter(puts)
  const next = isDue ? { puts: puts + 1, at: ctx.now().getTime() } : { puts, at }
  raiseIssue(libraryId, code, LIBRARY_FILE, message, JSON.stringify(next))
  return isDue ? 'replaced' : 'in order'
}

/**
 * Where another computer puts its own library's file there, each would replace the other's for ever. Sync
 * goes on without it, so it is put back less and less often.
 */
function waitAfter(puts: number): number {
  return puts < PUTS_AT_ONCE ? 0 : Math.min(MINUTE_MS * 2 ** (puts - PUTS_AT_ONCE), DAY_MS)
}

const PUTS_AT_ONCE = 3
const MINUTE_MS = 60 * 1000
const DAY_MS = 24 * 60 * MINUTE_MS
const FILE_ISSUES = ['two-libraries', 'library-decoy'] as const

function lastPuts(libraryId: string): { puts: number; at: number } {
  const codes: readonly string[] = FILE_ISSUES
  const told = listIssues(libraryId).findLast(({ code }) => codes.includes(code))
  const noted = told?.detail ? parseJson(told.detail) : null
  const { puts, at } = isPlainObject(noted) ? noted : {}
  return typeof puts === 'number' && typeof at === 'number' ? { puts, at } : { puts: 0, at: 0 }
}

/** It is over once the other one would have put its file there again. */
function noteInOrder({ libraryId, now }: PassContext) {
  const { puts, at } = lastPuts(libraryId)
  if (puts > 0 && now().getTime() < at + Math.max(10 * MINUTE_MS, 2 * waitAfter(puts))) return
  for (const code of FILE_ISSUES) clearIssue(libraryId, code)
}

export async function repairLibraryFile(ctx: PassContext, state: LibraryFileState) {
  const bytes = ctx.row.library_json!
  if (state === 'missing') await writeToFolder(ctx, LIBRARY_FILE, bytes, 'create')
  if (state === 'replaced') await writeToFolder(ctx, LIBRARY_FILE, bytes, 'replace')
}
