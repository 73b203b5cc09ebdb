/**
 * The pages that the person opened in web tabs. They belong to the personal library
 * and stay on this computer; addresses and titles are stored encrypted.
 */

import { randomUUID } from 'node:crypto'
import { PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import {
  cleanHistoryTitle,
  isNewVisit,
  matchesWebHistoryQuery,
  WEB_HISTORY_MAX_PAGE_SIZE,
  WEB_HISTORY_PAGE_SIZE,
  type WebHistoryEntry,
  type WebHistoryPage,
  webHistoryCutoff,
} from '../../shared/web/webTabs.ts'
import { logDiagnosticsEvent } from '../log/log.ts'
import { getDb } from '../storage/database.ts'
import { encryptString, readText, UNREADABLE } from '../storage/encryption.ts'
import { onSettingsStored } from '../storage/settings.ts'

type WebHistoryQuery = { q?: string; limit?: number; before?: string }

const SCOPE = `workspace_id = '${PERSONAL_LIBRARY_ID}'`
const NEWEST_FIRST = 'ORDER BY visited_at DESC, rowid DESC'
/** Later than any time that is stored as text. */
const END_OF_TIME = '9999'
const DAY_MS = 24 * 60 * 60 * 1000

onSettingsStored(({ webHistoryDays }, keys) => {
  if (keys.has('webHistoryDays')) purgeWebHistory(webHistoryDays)
})

/**
 * One page, newest first. The texts are encrypted, so a search has to walk the rows:
 * it reads no more of them than the page needs.
 */
export function listWebHistory({ q = '', limit, before }: WebHistoryQuery): WebHistoryPage {
  const size = Math.min(limit ?? WEB_HISTORY_PAGE_SIZE, WEB_HISTORY_MAX_PAGE_SIZE)
  const rows = getDb()
    .prepare(`SELECT * FROM web_history WHERE ${SCOPE} AND visited_at < ? ${NEWEST_FIRST}`)
    .iterate(before ?? END_OF_TIME)
  const entries: WebHistoryEntry[] = []
  for (const row of rows) {
    const entry = toEntry(row)
    if (!entry || !matchesWebHistoryQuery(entry, q)) continue
    if (entries.length === size) return { entries, hasMore: true }
    entries.push(entry)
  }
  return { entries, hasMore: false }
}

/** Gives the id of the entry that stands for the visit; null for a page that isn't on the web. */
export function recordWebVisit(url: string, title: string, now = new Date()): string | null {
  const newest = newestEntry()
  if (!isNewVisit(newest, url, now)) {
    if (newest?.url !== url) return null
    setWebHistoryTitle(newest.id, title)
    return newest.id
  }

  const id = randomUUID()
  getDb()
    .prepare(
      'INSERT INTO web_history (id, workspace_id, url, title, visited_at) VALUES (?, ?, ?, ?, ?)',
    )
    .run(
      id,
      PERSONAL_LIBRARY_ID,
      encryptString(url),
      encryptString(cleanHistoryTitle(title, url)),
      now.toISOString(),
    )
  return id
}

/** A title that says nothing never takes the place of one that does. */
export function setWebHistoryTitle(id: string, title: string) {
  const db = getDb()
  const row = db.prepare(`SELECT url FROM web_history WHERE id = ? AND ${SCOPE}`).get(id)
  if (!row) return
  const url = readText(String(row.url))
  const cleaned = url === UNREADABLE ? '' : cleanHistoryTitle(title, url)
  if (cleaned === '') return
  db.prepare('UPDATE web_history SET title = ? WHERE id = ?').run(encryptString(cleaned), id)
}

export function deleteWebHistoryEntry(id: string): boolean {
  const result = getDb().prepare(`DELETE FROM web_history WHERE id = ? AND ${SCOPE}`).run(id)
  return result.changes > 0
}

/** Gives the number of entries deleted. */
export function deleteAllWebHistory(): number {
  return Number(getDb().prepare(`DELETE FROM web_history WHERE ${SCOPE}`).run().changes)
}

/** Deletes what is older than the kept days, or everything when none are kept. */
export function purgeWebHistory(days: number, now = new Date()): number {
  const cutoff = webHistoryCutoff(days, now)
  if (cutoff === null) return deleteAllWebHistory()
  const purge = getDb().prepare(`DELETE FROM web_history WHERE ${SCOPE} AND visited_at < ?`)
  return Number(purge.run(cutoff).changes)
}

let housekeeping: NodeJS.Timeout | undefined

/** Purges at once and then every day. */
export function startWebHistoryHousekeeping(readDays: () => number) {
  clearInterval(housekeeping)
  const run = () => {
    try {
      purgeWebHistory(readDays())
    } catch {
      logDiagnosticsEvent('warn', 'app', 'Old web history was not removed; trying again tomorrow')
    }
  }
  run()
  housekeeping = setInterval(run, DAY_MS).unref()
}

function newestEntry(): WebHistoryEntry | null {
  const row = getDb()
    .prepare(`SELECT * FROM web_history WHERE ${SCOPE} ${NEWEST_FIRST} LIMIT 1`)
    .get()
  return row ? toEntry(row) : null
}

/** Null for a damaged one, which takes none of the others with it. */
function toEntry(row: Record<string, unknown>): WebHistoryEntry | null {
  const url = readText(String(row.url))
  const title = readText(String(row.title))
  if (url === UNREADABLE || title === UNREADABLE) return null
  return { id: String(row.id), url, title, visitedAt: String(row.visited_at) }
}
