/*
 * Runs plain SQL against a real test library and checks what the triggers of the change feed leave
 * behind. Each test starts from the same few rows with an emptied feed, so whatever stands in
 * `list_changes` afterwards comes from the statement under test. A table of cases covers which
 * things get recorded and whether the generation rises; two further tests cover the growing
 * numbers and a repeated installation. The generation is compared before and after, as emptying
 * the feed doesn't reset it.
 */
import assert from 'node:assert/strict'
import type { DatabaseSync } from 'node:sqlite'
import { type TestContext, test } from 'node:test'
import { getDb } from '../database.ts'
import { openTestLibrary } from '../testLibrary.ts'
import { installListChanges } from './listChanges.ts'

function openFilledLibrary(t: TestContext): DatabaseSync {
  openTestLibrary(t)
  const db = getDb()
  // The prompt's list mixes a bare id, an object named twice and a number: it counts as using
  // blocks a and b, since 7 is neither a text nor an object. Blocks come before the version that
  // refers to one of them. The DELETE has to stand last, because the inserts above it fire the
  // triggers too.
  db.exec(`
    INSERT INTO blocks (id, type, name, content, created_at, updated_at)
      VALUES ('a', '', '', '', '', ''), ('b', '', '', '', '', '');
    INSERT INTO prompts (id, name, prompt_type, save_mode, created_at, updated_at, block_ids)
      VALUES ('p', '', '', 'dynamic', '', '', '["a",{"blockId":"b"},{"blockId":"b"},7]');
    INSERT INTO block_versions (id, block_id, name, type, content, created_at) VALUES ('v', 'a', '', '', '', '');
    DELETE FROM list_changes;
  `)
  return db
}

/**
 * `changed` holds "kind id" pairs in the order of the sorted query, so a new case must list them
 * sorted. In the case of the new block list, the old one gives a and b and the new one c and b,
 * which makes a, b and c, once each. A damaged list counts as empty, which leaves the old a and b.
 * The ids 7 and "7" become the same text and give one row, and null gives none. Triggers fire for
 * each row, so the single bump for a hidden library relies on the test library holding exactly
 * one.
 */
const CASES: [what: string, sql: string, changed: string[], bumps: number][] = [
  ['a block’s new name', "UPDATE blocks SET name = 'x' WHERE id = 'a'", ['block a', 'vars *'], 0],
  ['a block’s tags', "UPDATE blocks SET tags = '[1]' WHERE id = 'a'", ['block a'], 0],
  [
    'a block’s own rating',
    "UPDATE blocks SET rating = 3 WHERE id = 'a'",
    ['block a', 'block-rating a'],
    0,
  ],
  [
    'another member’s rating',
    "INSERT INTO item_ratings VALUES ('local', 'block', 'a', 'm', 3, ''), ('local', 'prompt', 'p', 'm', 3, '')",
    ['block a', 'block-rating a', 'prompt p'],
    0,
  ],
  ['a version', "UPDATE block_versions SET block_id = 'b'", ['block a', 'block b'], 0],
  [
    'a purged block',
    "DELETE FROM blocks WHERE id = 'b'",
    ['block b', 'block-rating b', 'vars *'],
    1,
  ],
  [
    'a prompt’s new block list: the blocks of both',
    `UPDATE prompts SET block_ids = '[{"blockId":"c"},{"blockId":"b"}]'`,
    ['block-usage a', 'block-usage b', 'block-usage c', 'prompt p', 'vars *'],
    0,
  ],
  [
    'a damaged block list',
    "UPDATE prompts SET block_ids = 'x'",
    ['block-usage a', 'block-usage b', 'prompt p', 'vars *'],
    0,
  ],
  [
    'block ids that are no texts',
    `UPDATE prompts SET block_ids = '[{"blockId":7},"7",{"blockId":null}]'`,
    ['block-usage 7', 'block-usage a', 'block-usage b', 'prompt p', 'vars *'],
    0,
  ],
  ['a Skill’s fields', "UPDATE prompts SET skill = 'x'", ['prompt p', 'vars *'], 0],
  [
    'a move to another library',
    "UPDATE blocks SET workspace_id = 'x' WHERE id = 'a'",
    ['block a', 'vars *'],
    1,
  ],
  [
    'a Skill file',
    `INSERT INTO prompt_files (id, workspace_id, prompt_id, path, kind, created_at, updated_at)
      VALUES ('f', 'local', 'p', 'a.md', 'text', '', '')`,
    ['prompt p'],
    0,
  ],
  ['a library hidden from AI apps', "UPDATE libraries SET ai_app_access = 'off'", [], 1],
  ['a renamed library', "UPDATE libraries SET name = 'x'", [], 0],
]

test('the feed records what changed, once, and when a list must be read whole', async (t) => {
  for (const [what, sql, changed, bumps] of CASES) {
    // Every case opens a library of its own, so neither rows nor generation carry over from the
    // case before; the inner `t` hides the outer one and ties the library to this case.
    await t.test(what, (t) => {
      const db = openFilledLibrary(t)
      // Has to be read before the statement runs, since just the difference is compared.
      const { generation } = feedState(db)
      db.exec(sql)
      // Sorted by kind and id, not by `seq`: SQLite doesn't promise the order in which several
      // triggers on one event fire, so the numbers within one statement may fall either way.
      const rows = db.prepare('SELECT kind, entity_id FROM list_changes ORDER BY kind, entity_id')
      // Comparing the whole list also catches rows too many: a tag change that recorded `vars *`
      // would fail here.
      assert.deepEqual(
        rows.all().map((row) => Object.values(row).join(' ')),
        changed,
      )
      assert.equal(Number(feedState(db).generation) - Number(generation), bumps)
    })
  }
})

test('a second change moves a thing to a new, higher number', (t) => {
  const db = openFilledLibrary(t)
  // The feed keeps one row for each thing, and just block a is changed here, so the first row
  // found is the right one. Were there none, the result would be NaN, and the comparison at the
  // end would fail.
  const numberOf = () =>
    Number(db.prepare("SELECT seq FROM list_changes WHERE kind = 'block'").get()?.seq)
  db.exec("UPDATE blocks SET name = 'x' WHERE id = 'a'")
  const first = numberOf()
  db.exec("UPDATE blocks SET name = 'y' WHERE id = 'a'")
  // Equal numbers would not do: a reader that asks for what is newer than `first` would never see
  // the second name.
  assert.ok(numberOf() > first)
})

// Migrations may install the feed more than once. A new `db_id` or a generation set back to 1
// would make the state differ from what readers have noted.
test('installing the feed again keeps its state', (t) => {
  const db = openFilledLibrary(t)
  const state = feedState(db)
  // Eight random bytes written as hex give 16 digits.
  assert.match(String(state.db_id), /^[0-9a-f]{16}$/)
  // Draws another random id, but INSERT OR IGNORE drops it because the row with `singleton` 1 is
  // there; the triggers are replaced all the same.
  installListChanges(db)
  assert.deepEqual(feedState(db), state)
})

/**
 * Fails unless the table holds exactly one row, so each test that reads the state checks this too;
 * the assertion also tells TypeScript that `state` is defined.
 */
function feedState(db: DatabaseSync) {
  const [state, ...others] = db.prepare('SELECT * FROM list_change_state').all()
  assert.ok(state && others.length === 0)
  return state
}
