import { isAppLockConfigured } from '../appLock/password.ts'
import { logDiagnosticsEvent } from '../log/log.ts'
import { currentSchemaVersion, getDb } from '../storage/database.ts'
import { listLibraries } from '../storage/libraries.ts'
import { countLibraries } from './libraryCounts.ts'

/** One line that sums the library up once it is open. Nothing depends on it. */
export function logLibraryOpened() {
  try {
    logDiagnosticsEvent('info', 'app', `Library opened: ${librarySummary()}`)
  } catch {
    // The report tells of a library that can't be counted.
  }
}

function librarySummary(): string {
  const counts = [...countLibraries(getDb()).values()]
  const sum = (kind: 'prompts' | 'blocks') => counts.reduce((total, each) => total + each[kind], 0)
  const shared = listLibraries().filter(({ kind }) => kind !== 'personal').length
  const lock = isAppLockConfigured() ? 'on' : 'off'
  return `version ${currentSchemaVersion()}, ${shared} shared libraries, ${sum('prompts')} prompts, ${sum('blocks')} blocks, App Lock ${lock}`
}
