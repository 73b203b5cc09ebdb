/*
 * Runs SQL against a small prepared library and compares what the capture triggers leave in
 * `sync_outbox` with what is expected. Most situations are rows of `CASES`, which one loop
 * executes; two more tests cover changes made with capture switched off and the form of the noted
 * time. The order is the same throughout: open the library, whose setup ends with an empty outbox,
 * change something, then read the outbox.
 */
import assert from 'node:assert/strict'
import type { DatabaseSync } from 'node:sqlite'
import { type TestContext, test } from 'node:test'
import { getDb } from '../database.ts'
import { openTestLibrary } from '../testLibrary.ts'
import { withoutSyncCapture } from '../transactions.ts'

/** Three libraries: two with a shared folder, `quiet` without; an item of each kind in `local`. */
function openSyncedLibrary(t: TestContext): DatabaseSync {
  openTestLibrary(t)
  const db = getDb()
  // The final DELETE matters: the inserts above it fire the triggers too, and their rows would
  // otherwise show up in the cases. The versions go in as v2, v1, v3 with times 2, 1, 3, so a move
  // that noted them in order of insertion rather than of `created_at` would be caught.
  db.exec(`
    UPDATE libraries SET location = 'folder' WHERE id = 'local';
    INSERT INTO libraries (id, name, kind, location, role, ai_app_access, attachment_max_bytes, created_at, updated_at)
      VALUES ('team', '', 'team', 'folder', 'owner', 'off', 1, '', ''), ('quiet', '', 'team', NULL, 'owner', 'off', 1, '', '');
    INSERT INTO blocks (id, type, name, content, created_at, updated_at) VALUES ('b', '', '', '', '', '');
    INSERT INTO prompts (id, name, prompt_type, save_mode, created_at, updated_at) VALUES ('p', '', '', '', '', '');
    INSERT INTO prompt_versions (id, prompt_id, name, prompt_type, save_mode, created_at)
      VALUES ('v2', 'p', '', '', '', '2'), ('v1', 'p', '', '', '', '1'), ('v3', 'p', '', '', '', '3');
    INSERT INTO folders (id, name, created_at, updated_at) VALUES ('f', '', '', '');
    INSERT INTO prompt_files (id, workspace_id, prompt_id, path, kind, created_at, updated_at)
      VALUES ('file', 'local', 'p', 'a.md', 'text', '', '');
    INSERT INTO settings VALUES ('theme', '"dark"');
    DELETE FROM sync_outbox;
  `)
  return db
}

/**
 * Each expected line reads library, kind, item, op. Where a case empties the outbox halfway, only
 * the statement after that is judged. The move to `team` also changes name and rating, yet gives
 * just two lines, because the update and rating triggers require the library to stay the same. The
 * move to `quiet` gives only the delete, since a library whose location is NULL gets no rows. A
 * purge of blocks gives nothing: their delete is noted when `deleted_at` is set.
 */
const CASES: [what: string, sql: string, noted: string[]][] = [
  ['an edit', "UPDATE blocks SET name = 'x'", ['local block b upsert']],
  ['the same value again', "UPDATE blocks SET name = '', content = ''", []],
  ['a null that becomes a value', "UPDATE blocks SET folder_id = 'f'", ['local block b upsert']],
  ['a change stamp alone', "UPDATE blocks SET updated_by = 'x'", []],
  ['a rating', 'UPDATE prompts SET rating = 4', ['local rating p upsert']],
  ['a favourite mark', 'UPDATE prompts SET favorite = 1', ['local favorite p upsert']],
  [
    'a new favourite',
    "INSERT INTO blocks (id, type, name, content, created_at, updated_at, favorite) VALUES ('n', '', '', '', '', '', 1)",
    ['local block n upsert', 'local favorite n upsert'],
  ],
  ['a soft delete', "UPDATE prompts SET deleted_at = 'now'", ['local prompt p delete']],
  [
    'a soft delete taken back',
    "UPDATE prompts SET deleted_at = 'now'; DELETE FROM sync_outbox; UPDATE prompts SET deleted_at = NULL",
    ['local prompt p restore'],
  ],
  ['a purge', 'DELETE FROM blocks', []],
  ['a deleted folder', 'DELETE FROM folders', ['local folder f delete']],
  [
    'a move between synced libraries',
    "UPDATE blocks SET workspace_id = 'team', name = 'x', rating = 1",
    ['local block b delete', 'team block b upsert'],
  ],
  [
    'a move to a library without a folder',
    "UPDATE prompt_files SET workspace_id = 'quiet'",
    ['local skillFile file delete'],
  ],
  [
    'a move into the personal library, which brings the versions',
    "UPDATE prompts SET workspace_id = 'team'; DELETE FROM sync_outbox; UPDATE prompts SET workspace_id = 'local'",
    [
      'local prompt p upsert',
      'team prompt p delete',
      'local version v1 upsert',
      'local version v2 upsert',
      'local version v3 upsert',
    ],
  ],
  [
    'a new version, but for one that arrived from another computer',
    `INSERT INTO prompt_versions (id, prompt_id, name, prompt_type, save_mode, created_at, copied)
      VALUES ('mine', 'p', '', '', '', '', 0), ('theirs', 'p', '', '', '', '', 1)`,
    ['local version mine upsert'],
  ],
  [
    'a version in a team library',
    `UPDATE prompts SET workspace_id = 'quiet'; DELETE FROM sync_outbox;
     INSERT INTO prompt_versions (id, prompt_id, name, prompt_type, save_mode, created_at) VALUES ('v', 'p', '', '', '', '')`,
    [],
  ],
  ['a shared setting', `UPDATE settings SET value = '"light"'`, ['local preference theme upsert']],
  ['the same setting again', `UPDATE settings SET value = '"dark"'`, []],
  ['a setting of this computer', "INSERT INTO settings VALUES ('internal:x', '1')", []],
]

test('changes in libraries with a shared folder are noted for sync', async (t) => {
  for (const [what, sql, noted] of CASES) {
    // Awaited, so that one case is done before the next opens its library; the inner `t` ties that
    // library to its own case.
    await t.test(what, (t) => {
      const db = openSyncedLibrary(t)
      db.exec(sql)
      assert.deepEqual(outbox(db), noted)
    })
  }
})

test('changes that come from another computer are not noted', (t) => {
  const db = openSyncedLibrary(t)
  // With capture on, this SQL would note three rows: an upsert of block b, its favourite, and the
  // delete of folder f.
  withoutSyncCapture(db, () =>
    db.exec("UPDATE blocks SET name = 'x', favorite = 1; DELETE FROM folders"),
  )
  assert.deepEqual(outbox(db), [])
})

test('the time of a change has the form of every other time', (t) => {
  const db = openSyncedLibrary(t)
  db.exec("UPDATE blocks SET name = 'x'")
  const time = String(db.prepare('SELECT created_at FROM sync_outbox').get()?.created_at)
  // A time in another form, such as one with a space for the `T` or without milliseconds, comes
  // back changed and fails. With no row at all the text is "undefined", and `toISOString` throws.
  assert.equal(new Date(time).toISOString(), time)
})

/** In the order of noting, but for the item itself: SQLite runs triggers of one event in any order. */
function outbox(db: DatabaseSync): string[] {
  // `id` comes last, so it orders only rows of the same kind and library, such as v1, v2, v3 of a
  // moved prompt.
  const rows = db
    .prepare(`SELECT library_id, kind, item_id, op FROM sync_outbox ORDER BY kind, library_id, id`)
    .all()
  // The values follow the order of the SELECT, so changing its columns changes the lines that
  // `CASES` expects.
  return rows.map((row) => Object.values(row).join(' '))
}
