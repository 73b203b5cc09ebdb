import { isAppLockConfigured } from '../appLock/password.ts'
import { logDiagnosticsEvent } from '../log/log.ts'
import { currentSchemaVersion, getDb } from '../storage/database.ts'
import { listLibraries } from '../storage/libraries.ts'

/** One line that sums the library up once it is open. Nothing depends on it. */
export function logLibraryOpened() {
  try {
    logDiagnosticsEvent('info', 'app', `Library opened: ${librarySummary()}`)
  } catch {
    // The report tells of a library that can't be counted.
  }
}

function librarySummary(): string {
  const shared = listLibraries().filter(({ kind }) => kind !== 'personal').length
  const prompts = countLive('prompts')
  const blocks = countLive('blocks', 'AND scoped_to_prompt_id IS NULL')
  const lock = isAppLockConfigured() ? 'on' : 'off'
  return `version ${currentSchemaVersion()}, ${shared} shared libraries, ${prompts} prompts, ${blocks} blocks, App Lock ${lock}`
}

/** Active and archived ones apart: an index can count each, where both together read every row. */
function countLive(table: 'blocks' | 'prompts', condition = ''): number {
  const counts = ['archived_at IS NULL', 'archived_at IS NOT NULL'].map((state) => {
    const where = `${state} AND deleted_at IS NULL ${condition}`
    return Number(
      getDb().prepare(`SELECT count(*) AS count FROM ${table} WHERE ${where}`).get()?.count,
    )
  })
  return counts[0]! + counts[1]!
}
