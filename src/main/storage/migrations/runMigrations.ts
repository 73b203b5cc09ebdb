/** Brings a database to the newest schema version, one committed step at a time. */

import type { DatabaseSync } from 'node:sqlite'
import { NEWER_LIBRARY_MESSAGE } from '../../../shared/libraries.ts'
import { logDiagnosticsEvent } from '../../log/log.ts'
import { withTransaction } from '../transactions.ts'
import { MIGRATIONS, type Migration } from './migrations.ts'

export const LATEST_SCHEMA_VERSION = MIGRATIONS.length

export class NewerLibraryError extends Error {
  readonly libraryVersion: number
  readonly appVersion: number

  constructor(libraryVersion: number, appVersion: number) {
    super(NEWER_LIBRARY_MESSAGE)
    this.name = 'NewerLibraryError'
    this.libraryVersion = libraryVersion
    this.appVersion = appVersion
  }
}

/** 0 for a file that is new or older than the numbered versions. */
export function getSchemaVersion(db: DatabaseSync): number {
  return Number(db.prepare('PRAGMA user_version').get()?.user_version ?? 0)
}

/** A step that fails leaves the file at the version before it; the next run goes on from there. */
export function runMigrations(db: DatabaseSync, migrations: readonly Migration[] = MIGRATIONS) {
  const from = getSchemaVersion(db)
  const latest = migrations.at(-1)?.version ?? 0
  if (from > latest) throw new NewerLibraryError(from, latest)

  const start = performance.now()
  const pending = migrations.filter(({ version }) => version > from)
  for (const migration of pending) runStep(db, migration, from, latest)
  if (pending.length === 0) return

  const steps = `${pending.length} steps, ${Math.floor(performance.now() - start)} ms`
  logDiagnosticsEvent(
    'info',
    'app',
    `Library updated from version ${from} to ${getSchemaVersion(db)} (${steps})`,
  )
}

function runStep(db: DatabaseSync, { version, name, up }: Migration, from: number, latest: number) {
  try {
    withTransaction(db, () => {
      up(db, latest)
      db.exec(`PRAGMA user_version = ${version}`)
    })
  } catch (error) {
    logDiagnosticsEvent(
      'error',
      'app',
      `Library update from version ${from} stopped at step ${version} (${name})`,
    )
    const cause = error instanceof Error ? error.message : String(error)
    throw new Error(`Migration ${version} (${name}) failed: ${cause}`, { cause: error })
  }
}
