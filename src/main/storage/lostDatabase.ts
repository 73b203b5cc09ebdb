import { existsSync, readdirSync, statSync } from 'node:fs'
import { AppError } from '../../shared/errors.ts'
import { BEGIN_ANEW_OFFER } from '../../shared/libraries.ts'
import { dataFolder } from '../dataFolder.ts'
import { attachmentsPath, dbFilePath, dbFileSet, legacyDbFilePath } from './files.ts'

/** Of the person and of this computer. They stay, since backups open with them. */
const KEYS = /^(person|device)-keys/

/** An empty file holds no library, whatever emptied it. */
export function holdsDatabase(path: string): boolean {
  return (statSync(path, { throwIfNoEntry: false })?.size ?? 0) > 0
}

/** Where the person has said that a new library may begin. */
let beginsAnewIn: string | null = null

export function letLibraryBeginAnew() {
  beginsAnewIn = dataFolder()
}

/**
 * Stops a start at which the database has gone but not what lies beside it. A new library would
 * delete the journal, which may hold the last changes, and get a key that opens none of the old.
 * Where neither can happen, it is the person who decides.
 */
export function assertDatabaseNotLost() {
  const path = dbFilePath()
  if (holdsDatabase(path) || holdsDatabase(legacyDbFilePath())) return
  const journals = dbFileSet(path).slice(1).filter(holdsDatabase)
  const left = [...journals, ...(hasAttachments() ? [attachmentsPath()] : [])]
  const mayBegin = left.length === 0
  if (mayBegin && (beginsAnewIn === dataFolder() || !wasOpened())) return
  const state = existsSync(path) ? 'empty' : 'missing'
  const instead = mayBegin
    ? BEGIN_ANEW_OFFER
    : `To begin a new library instead, first move to another folder: ${left.join(', ')}`
  throw new AppError(
    500,
    `Your library's file ${path} is ${state}. Put it back, or a copy of it, then start Brindlewick again. ${instead}`,
  )
}

/** The folder for attached files is made once a library is open, and keys later still. */
function wasOpened(): boolean {
  return existsSync(attachmentsPath()) || readdirSync(dataFolder()).some((name) => KEYS.test(name))
}

function hasAttachments(): boolean {
  if (!existsSync(attachmentsPath())) return false
  return readdirSync(attachmentsPath()).some((name) => !name.startsWith('.'))
}
