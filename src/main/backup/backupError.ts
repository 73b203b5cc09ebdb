/*
 * Turns the name of a refusal into an error that carries a status, a sentence for the person and
 * mostly a code. BackupError looks the name up in both tables, so a new refusal needs an entry in
 * each.
 */
import { AppError } from '../../shared/errors.ts'

/**
 * Some sentences are also used without an error, as the text of a failed backup in the status. One
 * without a row in REFUSALS, such as failed, can't be thrown as a BackupError.
 */
export const BACKUP_MESSAGES = {
  couldntWrite: "Couldn't write to the backup folder",
  folderFull: 'There’s no space left for the backup',
  couldntOpen: "Couldn't open that folder.",
  failed: 'The last backup didn’t finish. Brindlewick will try again.',
  noFolder: 'Choose a folder for your backups first.',
  notReady: 'Backups aren’t set up on this computer yet.',
  restoreRunning: 'A restore is running. Try again when it’s finished.',
  backupRunning: 'A backup is being written. Try again in a moment.',
  fileNotFound: 'That backup isn’t in the folder any more.',
  notABackup: 'That file isn’t a Brindlewick backup.',
  kitNeeded:
    'This computer doesn’t hold the keys for this backup. Use your recovery kit and its code to open it.',
  wrongKit: 'That recovery kit doesn’t open this backup. It was made with different keys.',
  unreadable: 'This backup is damaged or has been changed, so it can’t be opened.',
  libraryNotInBackup: 'That library isn’t in this backup.',
  keepRange: 'Keep between 1 and 365 backups.',
} as const

/** The status and code of each refusal. */
const REFUSALS = {
  couldntWrite: [409, 'FOLDER_NOT_WRITABLE'],
  folderFull: [409, 'FOLDER_NOT_WRITABLE'],
  couldntOpen: [409, 'FOLDER_NOT_READABLE'],
  noFolder: [409, 'NO_FOLDER'],
  notReady: [409, 'NOT_READY'],
  restoreRunning: [409, 'RESTORE_RUNNING'],
  backupRunning: [409, 'BACKUP_RUNNING'],
  fileNotFound: [404, 'FILE_NOT_FOUND'],
  notABackup: [400, 'NOT_A_BACKUP'],
  kitNeeded: [400, 'KIT_NEEDED'],
  wrongKit: [403, 'WRONG_KIT'],
  unreadable: [400, 'UNREADABLE'],
  libraryNotInBackup: [404, 'LIBRARY_NOT_IN_BACKUP'],
  keepRange: [409, undefined],
} as const

export class BackupError extends AppError {
  /**
   * Refusals may share a code: a full folder and one that can't be written differ only in their
   * message. For keepRange the code is undefined.
   */
  constructor(refusal: keyof typeof REFUSALS) {
    const [status, code] = REFUSALS[refusal]
    super(status, BACKUP_MESSAGES[refusal], code)
  }
}
