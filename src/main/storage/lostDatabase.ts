import { existsSync, readdirSync, statSync } from 'node:fs'
import { AppError } from '../../shared/errors.ts'
import { attachmentsPath, dbFilePath, dbFileSet, legacyDbFilePath } from './files.ts'

/** An empty file holds no library, whatever emptied it. */
export function holdsDatabase(path: string): boolean {
  return (statSync(path, { throwIfNoEntry: false })?.size ?? 0) > 0
}

/**
 * Stops a start at which the database has gone but not what lies beside it. A new library would
 * delete the journal, which may hold the last changes, and get a key that opens none of the old.
 */
export function assertDatabaseNotLost() {
  const path = dbFilePath()
  if (holdsDatabase(path) || holdsDatabase(legacyDbFilePath())) return
  const journals = dbFileSet(path).slice(1).filter(holdsDatabase)
  const left = [...journals, ...(hasAttachments() ? [attachmentsPath()] : [])]
  if (left.length === 0) return
  const state = existsSync(path) ? 'empty' : 'missing'
  throw new AppError(
    500,
    `Your library's file ${path} is ${state}. Put it back, or a copy of it, then start Brindlewick again. To begin a new library instead, first move to another folder: ${left.join(', ')}`,
  )
}

function hasAttachments(): boolean {
  if (!existsSync(attachmentsPath())) return false
  return readdirSync(attachmentsPath()).some((name) => !name.startsWith('.'))
}
