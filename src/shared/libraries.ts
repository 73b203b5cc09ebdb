/** What the back end and the interface both say about libraries. */

import type { LibraryOverviewEntry } from './schemas/libraries.ts'

/** How long a deleted block or prompt can be restored. */
export const RECENTLY_DELETED_DAYS = 30

/** How many deleted items one request can remove for good. */
export const MAX_PURGED_AT_ONCE = 10_000

/** How many items one request can move, archive or delete. */
export const MAX_CHANGED_AT_ONCE = 10_000

/** How many items one request can ask for by their ids. */
export const MAX_READ_AT_ONCE = 100

/** The largest attachment of an expected output in any library: 25 MiB. */
export const MAX_EXPECTED_OUTPUT_ATTACHMENT_BYTES = 25 * 1024 * 1024
/** The most that an AI app has to send at once: the largest attachment, in Base64, with a text beside it. */
export const MAX_OUTSIDE_BODY_BYTES =
  Math.ceil((MAX_EXPECTED_OUTPUT_ATTACHMENT_BYTES * 4) / 3) + 2 * 1024 * 1024

export const DEFAULT_TEAM_AI_APP_CHANGES_PER_HOUR = 1000

export const READER_CANNOT_EDIT = readerCannotEdit('its primary owner')

/** What a reader is told who tries to change something. */
export function whyReadOnly({
  sync,
  primaryOwnerName,
}: Pick<LibraryOverviewEntry, 'sync' | 'primaryOwnerName'>): string {
  if (sync?.waitingForApproval) {
    return 'You can write in this library as soon as this computer is approved.'
  }
  if (sync?.member === false) {
    return 'You’re no longer in this library on this computer. You can view this copy but not change it.'
  }
  return primaryOwnerName ? readerCannotEdit(primaryOwnerName) : READER_CANNOT_EDIT
}

/** Nobody else gives roles. */
function readerCannotEdit(primaryOwner: string): string {
  return `You can view this library but not change it. Ask ${primaryOwner} for edit access.`
}

export const READ_ONLY_FOR_AI_APPS =
  'This library is read-only for AI apps. An owner can change this in Settings → Libraries & sharing.'

export const FOLDER_IN_OTHER_LIBRARY =
  'That folder is in another library. Choose a folder in the same library.'

/** Ends the message of a start that found no library where one was: the interface then has a button for it. */
export const BEGIN_ANEW_OFFER =
  'If it has gone for good, you can begin a new library here, and bring yours back from a backup or an exported file.'

/** The interface shows its own screen for exactly this message. */
export const NEWER_LIBRARY_MESSAGE =
  'Your library was saved by a newer version of Brindlewick, so this version can’t open it. Nothing in it was changed. Update Brindlewick to open it.'
