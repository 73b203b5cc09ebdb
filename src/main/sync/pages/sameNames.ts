import { readingKey } from '../../../shared/text/readingKey.ts'
import { getDb } from '../../storage/database.ts'
import type { PassContext } from '../folder/passContext.ts'
import { clearIssuesExcept, raiseIssue } from '../store/issues.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'

/**
 * Nobody can give a variable the name of another one, but two computers may each make one. Only one of them
 * fills the prompts, so people have to decide.
 */
export function noteSameNames({ libraryId }: PassContext) {
  const names = getDb()
    .prepare('SELECT name FROM variables WHERE workspace_id = ? ORDER BY created_at, id')
    .all(libraryId)
    .map(({ name }) => String(name))
  const twice = new Map([...Map.groupBy(names, readingKey)].filter(([, alike]) => alike.length > 1))
  clearIssuesExcept(libraryId, 'same-name', new Set(twice.keys()))
  for (const [key, [name]] of twice) {
    raiseIssue(libraryId, 'same-name', key, SYNC_MESSAGES.sameName({ name }))
  }
}
