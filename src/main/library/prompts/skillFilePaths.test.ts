/*
 * Checks how files of one Skill that want the same path are told apart. Rows go straight into the
 * tables, with a clock row standing for a change that was sent, and `settledPaths` then settles
 * them and reads back the outcome. Since settling also records the intended paths, a second call
 * in a test starts from what the first one left.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { getDb } from '../../storage/database.ts'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import { settleFilePaths, withSuffix } from './skillFilePaths.ts'

test('withSuffix puts the number before the extension', () => {
  // A dot that opens the name or sits in a folder starts no extension. The last case counts
  // characters, not code units: 197 emoji and `.md` make 200, and `-10.md` needs 6 of these, which
  // leaves 194.
  for (const [path, number, expected] of [
    ['notes.md', 2, 'notes-2.md'],
    ['docs/a.b.txt', 3, 'docs/a.b-3.txt'],
    ['.env', 2, '.env-2'],
    ['v1.2/notes', 2, 'v1.2/notes-2'],
    [`${'😀'.repeat(197)}.md`, 10, `${'😀'.repeat(194)}-10.md`],
  ] as const) {
    assert.equal(withSuffix(path, number), expected)
  }
})

/** Files of one Skill in a synced library; a time says when another computer changed them last. */
function openWithFiles(t: TestContext, files: [id: string, path: string, time?: string][]) {
  openTestLibrary(t)
  const db = getDb()
  db.exec("UPDATE libraries SET location = 'folder'")
  for (const [id, path, time] of files) {
    db.prepare(`
      INSERT INTO prompt_files (id, workspace_id, prompt_id, path, kind, created_at, updated_at)
      VALUES (?, 'local', 'skill', ?, 'text', '', '')`).run(id, path)
    if (time) {
      db.prepare(`
        INSERT INTO sync_item_clock (library_id, kind, item_id, ts, device_id)
        VALUES ('local', 'skillFile', ?, ?, 'device')`).run(id, time)
    }
  }
  // Empties the outbox after the setup, so that a row found later can only come from settling.
  db.exec('DELETE FROM sync_outbox')
}

function settledPaths(): Record<string, unknown> {
  settleFilePaths(getDb(), 'local', 'skill')
  const rows = getDb().prepare('SELECT id, path FROM prompt_files ORDER BY id').all()
  return Object.fromEntries(rows.map(({ id, path }) => [id, path]))
}

test('the newest of several files keeps the path, and none of it is sent', (t) => {
  openWithFiles(t, [
    ['old', 'guide.md', '1'],
    ['new', 'Guide.md', '3'],
    ['mid', 'guide.md', '2'],
    ['own', 'guide-2.md', '0'],
  ])
  // `guide-2.md` is the intended path of `own`, so the numbers for the others start at 3, and
  // `mid` gets its number before the older `old`.
  const settled = { mid: 'guide-3.md', new: 'Guide.md', old: 'guide-4.md', own: 'guide-2.md' }
  assert.deepEqual(settledPaths(), settled)
  assert.deepEqual(settledPaths(), settled, 'settling again changes nothing')
  assert.deepEqual(getDb().prepare('SELECT * FROM sync_outbox').all(), [])
})

test('a file made here and not sent yet is the newest', (t) => {
  openWithFiles(t, [
    ['sent', 'a.md', '2026'],
    ['here', 'a.md'],
  ])
  // `here` has no clock row, which counts as later than any time.
  assert.deepEqual(settledPaths(), { here: 'a.md', sent: 'a-2.md' })
})

test('a file takes its path back once it is free, unless a person renamed it', (t) => {
  openWithFiles(t, [
    ['a', 'a.md', '2'],
    ['b', 'a.md', '1'],
    ['c', 'a.md', '0'],
  ])
  assert.deepEqual(settledPaths(), { a: 'a.md', b: 'a-2.md', c: 'a-3.md' })
  getDb().exec(
    "DELETE FROM prompt_files WHERE id = 'a'; UPDATE prompt_files SET path = 'c.md' WHERE id = 'c'",
  )
  // `b` still has the path it was given, so it returns to `a.md`. The path of `c` is no longer the
  // one it was given, so `c.md` counts as its wish.
  assert.deepEqual(settledPaths(), { b: 'a.md', c: 'c.md' })
})
