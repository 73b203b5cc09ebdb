import { AppError } from '../../shared/errors.ts'
import { writeWholeFile } from './durableFiles.ts'
import { dbFilePath } from './files.ts'

const SQLITE_BUSY = 5
const SQLITE_READONLY = 8
const SQLITE_CORRUPT = 11
const SQLITE_FULL = 13
/** The file that connections share beside the library can't grow. */
const SQLITE_IOERR_SHMSIZE = 4874
const SQLITE_NOTADB = 26

/** The sentence for a failure that lies in the disk; null for any other, which is a bug. */
export function diskProblem(error: unknown): AppError | null {
  if (!(error instanceof Error)) return null
  const { code, errcode = 0 } = error as NodeJS.ErrnoException & { errcode?: number }
  // The higher bits say more than anybody here wants to know.
  const result = errcode & 0xff
  const isFull = result === SQLITE_FULL || errcode === SQLITE_IOERR_SHMSIZE
  if (isFull || code === 'ENOSPC' || code === 'EDQUOT') {
    return new AppError(507, 'The disk is full. Make some room on it, then try again.')
  }
  if (result === SQLITE_BUSY) {
    return new AppError(
      503,
      `Another program is writing to your library's file ${dbFilePath()}. Close the file there, then try again.`,
    )
  }
  if (result === SQLITE_READONLY) {
    return new AppError(
      500,
      `Your library's file ${dbFilePath()} is read-only. Allow writing to it and to its folder, then start Brindlewick again.`,
    )
  }
  if (result === SQLITE_CORRUPT || result === SQLITE_NOTADB) {
    return new AppError(
      500,
      `Your library's file ${dbFilePath()} is damaged. Quit Brindlewick and put an earlier copy of the file in its place. Or move the file to another folder, start again and bring your library back from a backup or an exported file.`,
    )
  }
  return diskProblem(error.cause)
}

const REFUSED = ['EACCES', 'EPERM', 'EROFS', 'ENOENT', 'ENOTDIR', 'EISDIR', 'ENAMETOOLONG']

/** The sentence for a file that could not be saved where the person wanted it; null for a bug. */
export function savingProblem(error: unknown): AppError | null {
  if (REFUSED.includes((error as NodeJS.ErrnoException).code ?? '')) {
    return new AppError(409, 'The file can’t be written there. Choose another place.')
  }
  return diskProblem(error)
}

/** Saves a file where the person wanted it. On a full disk, an older one of that name stays. */
export function saveWhereChosen(path: string, bytes: Uint8Array) {
  try {
    writeWholeFile(path, bytes)
  } catch (error) {
    throw savingProblem(error) ?? error
  }
}
