/** The problems that a library's people should see, one row each, while they last. */

import type { DatabaseSync } from 'node:sqlite'
import { getDb } from '../../storage/database.ts'
import { readText } from '../../storage/encryption.ts'
import { COUNTLESS_ISSUES, type IssueCode, PASSING_ISSUES } from '../texts/issues.ts'

const PASSING_ISSUE_DAYS = 14
const MOST_OF_COUNTLESS = 20
const DAY_MS = 24 * 60 * 60 * 1000

type StoredIssue = {
  code: string
  key: string
  message: string
  detail: string | null
  first_seen: string
  last_seen: string
}

/**
 * Raised anew on every pass that still sees the problem: its age stays, unless the clock was ahead. Within a
 * day that writes nothing, as a write makes a long one of somebody else begin anew.
 */
export function raiseIssue(
  libraryId: string,
  code: IssueCode,
  key: string,
  message: string,
  detail: string | null = null,
) {
  const now = new Date().toISOString()
  const known = findIssue(libraryId, code, key)
  const isAsKnown =
    known?.message === message &&
    known.detail === detail &&
    known.first_seen <= now &&
    known.last_seen.slice(0, 10) === now.slice(0, 10)
  if (isAsKnown) return
  const most = COUNTLESS_ISSUES.has(code) ? MOST_OF_COUNTLESS : Number.MAX_SAFE_INTEGER
  getDb()
    .prepare(`
    INSERT INTO sync_issues (library_id, code, key, message, detail, first_seen, last_seen)
    SELECT :libraryId, :code, :key, :message, :detail, :now, :now
    WHERE :most > (
      SELECT count(*) FROM sync_issues WHERE library_id = :libraryId AND code = :code AND key <> :key)
    ON CONFLICT DO UPDATE SET first_seen = min(first_seen, excluded.first_seen),
      message = excluded.message, detail = excluded.detail, last_seen = excluded.last_seen`)
    .run({ libraryId, code, key, message, detail, now, most })
}

/** Without a key, every issue of the code. */
export function clearIssue(libraryId: string, code: IssueCode, key?: string, db = getDb()) {
  if (key === undefined) {
    clearIssuesExcept(libraryId, code, new Set(), db)
    return
  }
  // Most passes have nothing to clear.
  if (!findIssue(libraryId, code, key, db)) return
  db.prepare('DELETE FROM sync_issues WHERE library_id = ? AND code = ? AND key = ?').run(
    libraryId,
    code,
    key,
  )
}

export function clearIssuesExcept(
  libraryId: string,
  code: IssueCode,
  keep: ReadonlySet<string>,
  db = getDb(),
) {
  clearIssuesWhere(libraryId, code, (key) => !keep.has(key), db)
}

export function clearIssuesWithPrefix(
  libraryId: string,
  code: IssueCode,
  prefixes: readonly string[],
) {
  const begins = (key: string) => prefixes.some((prefix) => key.startsWith(prefix))
  clearIssuesWhere(libraryId, code, begins, getDb())
}

function findIssue(libraryId: string, code: IssueCode, key: string, db = getDb()) {
  const issue = db.prepare(
    'SELECT * FROM sync_issues WHERE library_id = ? AND code = ? AND key = ?',
  )
  return issue.get(libraryId, code, key) as StoredIssue | undefined
}

/** Whether any library has such a one. */
export function isOpenAnywhere(code: IssueCode): boolean {
  return getDb().prepare('SELECT 1 FROM sync_issues WHERE code = ?').get(code) !== undefined
}

/** The oldest first. */
export function listIssues(libraryId: string, db = getDb()): StoredIssue[] {
  const issues = db
    .prepare(`
      SELECT code, key, message, detail, first_seen, last_seen FROM sync_issues
      WHERE library_id = ? ORDER BY first_seen, code, key`)
    .all(libraryId) as StoredIssue[]
  // Those that hold people's own words are encrypted.
  return issues.map((issue) => ({ ...issue, message: String(readText(issue.message)) }))
}

/** Those that people should see. */
export function openIssues(libraryId: string): StoredIssue[] {
  const since = beginOfPassing(new Date())
  const told = new Set<string>()
  return listIssues(libraryId).filter(({ code, message, first_seen }) => {
    if (PASSING_ISSUES.has(code) && first_seen < since) return false
    const isTold = told.has(`${code} ${message}`)
    told.add(`${code} ${message}`)
    return !isTold || !(COUNTLESS_ISSUES.has(code) || code === 'waiting-for-cloud')
  })
}

/** What happens again after a long time is news again. */
export function clearPassedIssues(libraryId: string) {
  const since = beginOfPassing(new Date())
  for (const { code, key, last_seen } of listIssues(libraryId)) {
    if (PASSING_ISSUES.has(code) && last_seen < since) clearIssue(libraryId, code as IssueCode, key)
  }
}

function beginOfPassing(now: Date): string {
  return new Date(now.getTime() - PASSING_ISSUE_DAYS * DAY_MS).toISOString()
}

function clearIssuesWhere(
  libraryId: string,
  code: IssueCode,
  isCleared: (key: string) => boolean,
  db: DatabaseSync,
) {
  for (const issue of listIssues(libraryId, db)) {
    if (issue.code === code && isCleared(issue.key)) clearIssue(libraryId, code, issue.key, db)
  }
}
