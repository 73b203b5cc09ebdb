/*
 * Checks how visits are stored, merged, searched and purged, each time in a library of its own.
 * Most visits get a fixed time, given in seconds from a common start, so that order and cutoffs
 * are exact. The results are mostly read back through listWebHistory, which decrypts them; two
 * cases go to the table itself, to see the stored text or to damage it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { getDb } from '../storage/database.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import {
  deleteWebHistoryEntry,
  listWebHistory,
  purgeWebHistory,
  recordWebVisit,
  setWebHistoryTitle,
  startWebHistoryHousekeeping,
} from './webHistory.ts'

const A = 'https://a.example/'
const B = 'https://b.example/'
const start = Date.parse('2026-03-02T10:00:00.000Z')
const at = (seconds: number) => new Date(start + seconds * 1000)
const titles = (query = {}) => listWebHistory(query).entries.map((entry) => entry.title)

test('a page holds the newest matches and says whether there are more', (t) => {
  openTestLibrary(t)
  for (let n = 1; n <= 4; n++) recordWebVisit(`${A}${n}`, `Plan ${n}`, at(n))
  recordWebVisit(B, 'Other', at(5))

  // Exactly four match, so the page is full and yet there are no more. The words are matched
  // without regard to case, in the title and the address together.
  assert.equal(listWebHistory({ q: ' plan A.EXAMPLE ', limit: 4 }).hasMore, false)
  // With a limit of 3, the fourth match is read but not returned; it only proves that there are
  // more.
  const page = listWebHistory({ q: 'plan', limit: 3 })
  assert.deepEqual(
    [page.entries.map((entry) => entry.title), page.hasMore],
    [['Plan 4', 'Plan 3', 'Plan 2'], true],
  )
  // The bound is exclusive: the last entry of the page, from second 2, isn't repeated.
  assert.deepEqual(titles({ before: page.entries[2].visitedAt }), ['Plan 1'])
  // Stopping half-way through the rows leaves nothing open that would hold up a write.
  recordWebVisit(A, 'After', at(5))
  // Both were visited at second 5, so the row added later comes first.
  assert.deepEqual(titles({ limit: 2 }), ['After', 'Other'])
})

test('a reload soon after only brings the newer title', (t) => {
  openTestLibrary(t)
  const first = recordWebVisit(A, '', at(0))
  // After 30 seconds it is still the same visit: the id and the first time stay, and only the
  // title changes.
  assert.equal(recordWebVisit(A, 'Loaded', at(30)), first)
  assert.deepEqual(listWebHistory({}).entries, [
    { id: first, url: A, title: 'Loaded', visitedAt: at(0).toISOString() },
  ])
  // At 61 seconds it is a new visit, even without a title. The visit at second 63 also counts,
  // though this one is only two seconds older, because B came between and only the newest entry is
  // compared.
  recordWebVisit(A, '', at(61))
  recordWebVisit(B, 'B', at(62))
  recordWebVisit(A, 'A', at(63))
  assert.deepEqual(titles(), ['A', 'B', '', 'Loaded'])
  assert.equal(recordWebVisit('about:blank', 'Blank', at(64)), null)
})

test('an address or nothing never replaces a title', (t) => {
  openTestLibrary(t)
  const id = recordWebVisit(A, 'Notes', at(0))!
  // An address as title is cleaned to nothing, just like blanks, and nothing is stored then.
  setWebHistoryTitle(id, A)
  setWebHistoryTitle(id, ' \n')
  assert.deepEqual(titles(), ['Notes'])
})

test('addresses and titles are stored encrypted', (t) => {
  openTestLibrary(t)
  recordWebVisit(A, 'Notes')
  const row = getDb().prepare('SELECT url, title FROM web_history').get()
  assert.match(`${row?.url} ${row?.title}`, /^enc:v1:\S+ enc:v1:\S+$/)
})

test('a damaged visit takes no other with it', (t) => {
  openTestLibrary(t)
  recordWebVisit(A, 'A', at(0))
  const damaged = recordWebVisit(B, 'B', at(1))!
  // The row stays in the table, but its address can't be decrypted any more. Lists skip it, and a
  // new title for it is ignored.
  getDb().prepare(`UPDATE web_history SET url = 'enc:v1:x' WHERE id = ?`).run(damaged)
  setWebHistoryTitle(damaged, 'New')
  assert.deepEqual(titles(), ['A'])
  // The newest row is the damaged one, which counts as no earlier visit, so this gets an entry of
  // its own.
  recordWebVisit(B, 'Again', at(2))
  assert.deepEqual(titles(), ['Again', 'A'])
})

test('a purge keeps what was visited exactly at its cutoff', (t) => {
  openTestLibrary(t)
  const day = 24 * 60 * 60
  recordWebVisit(A, 'old', at(-1))
  recordWebVisit(B, 'edge', at(0))
  // Thirty days before this time is second 0. The visit one second earlier goes, and the one at
  // second 0 stays.
  assert.equal(purgeWebHistory(30, at(30 * day)), 1)
  assert.deepEqual(titles(), ['edge'])
  // Zero days means that nothing is kept, so even the remaining entry goes.
  assert.equal(purgeWebHistory(0), 1)
  assert.equal(deleteWebHistoryEntry('none'), false)
})

test('old visits go every day, also after a day on which that failed', (t) => {
  openTestLibrary(t)
  // The timer has to be replaced before housekeeping starts, or a real interval would be set that
  // the ticks don't reach.
  t.mock.timers.enable({ apis: ['setInterval'] })
  // One answer for each run: 30 at the start, a failure after one day, and 0 after two, which
  // empties the history.
  const answers = [30, null, 0]
  startWebHistoryHousekeeping(() => {
    const days = answers.shift() ?? null
    if (days === null) throw new Error('unreadable')
    return days
  })
  recordWebVisit(A, 'A')
  t.mock.timers.tick(24 * 60 * 60 * 1000)
  assert.deepEqual(titles(), ['A'])
  t.mock.timers.tick(24 * 60 * 60 * 1000)
  assert.deepEqual(titles(), [])
})
