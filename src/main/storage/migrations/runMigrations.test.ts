// Needs a process of its own: it keeps one data folder and one key.

import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { after, before, test } from 'node:test'
import { setDataFolder } from '../../dataFolder.ts'
import { decryptString, initContentKey } from '../encryption.ts'
import { ACTIVITY_INDEXES, ACTIVITY_TABLES } from '../schema/activityTables.ts'
import { LIBRARY_INDEXES, LIBRARY_TABLES } from '../schema/libraryTables.ts'
import { SYNC_INDEXES, SYNC_TABLES } from '../schema/syncTables.ts'
import { testKeystore } from '../testLibrary.ts'
import { MIGRATIONS } from './migrations.ts'
import {
  getSchemaVersion,
  LATEST_SCHEMA_VERSION,
  NewerLibraryError,
  runMigrations,
} from './runMigrations.ts'

/**
 * Made while the module loads, so the path is there for `before` and for the test that needs a
 * database on disk.
 */
const folder = mkdtempSync(join(tmpdir(), 'migrations-'))
// The key has to be there before a test runs the steps, because they encrypt content and the tests
// decrypt it again.
before(() => {
  setDataFolder(folder)
  initContentKey(testKeystore)
})
after(() => rmSync(folder, { recursive: true }))

/** What a file of the newest version holds. Other computers' copies hold the same. */
const NEWEST_SCHEMA = readFileSync(new URL('newest-schema.txt', import.meta.url), 'utf8')

// The expected values come in the order of the table's columns, so a column that is added or moved
// in libraries changes this list too.
test('a new file reaches the newest schema, with the rows that every file has', () => {
  // Version 0 means an empty list of steps, so this database is still blank.
  const db = databaseAt(0)
  runMigrations(db)

  assert.equal(getSchemaVersion(db), LATEST_SCHEMA_VERSION)
  assert.equal(describeSchema(db), NEWEST_SCHEMA)
  const library = db.prepare('SELECT * FROM libraries').get()
  const device = db.prepare('SELECT * FROM this_device').get()
  assert.match(String(device?.device_id), /^[0-9a-f]{32}$/)
  // created_by is the id of this device, and both times equal the device's own, since one
  // timestamp serves both rows. 26214400 is 25 MiB in bytes.
  assert.deepEqual(Object.values(library ?? {}), [
    'local',
    'Personal',
    'personal',
    null,
    'owner',
    device?.device_id,
    1,
    'full',
    26214400,
    null,
    device?.created_at,
    device?.created_at,
  ])
  assert.deepEqual(db.prepare('SELECT applying FROM sync_guard').all().map(Object.values), [[0]])
  // Exactly these two rows: renaming the legacy keys adds none for keys that a new file never had.
  // The inner quotes belong to the stored JSON.
  assert.deepEqual(db.prepare('SELECT * FROM settings ORDER BY key').all().map(Object.values), [
    ['internal:contentEncryptionMigrated', '"v1"'],
    ['internal:orphansCleanupCompleted', '"v1"'],
  ])
})

test('what stands in the schema under a version has a step that brings it', () => {
  const tables = [...LIBRARY_TABLES, ...SYNC_TABLES, ...ACTIVITY_TABLES]
  const indexes = [...LIBRARY_INDEXES, ...SYNC_INDEXES, ...ACTIVITY_INDEXES]
  // Columns are grouped under the version that adds them, and object keys are texts, so they are
  // made numbers before the highest is taken. With 42 steps, an entry under 43 would make the two
  // sides differ.
  const versions = [
    ...tables.flatMap(({ columns }) => Object.keys(columns).map(Number)),
    ...indexes.map(({ since }) => since),
  ]
  assert.equal(Math.max(...versions), LATEST_SCHEMA_VERSION)
})

test('a library of any earlier version keeps its rows and reaches the same schema', () => {
  // Starts at 1 and stops one short of the newest version, so at least one step is always left to
  // run.
  for (let version = 1; version < MIGRATIONS.length; version++) {
    const db = databaseAt(version)
    fillTables(db)
    const rows = readTables(db)
    runMigrations(db)

    assert.equal(describeSchema(db), NEWEST_SCHEMA, `from version ${version}`)
    const kept = readTables(db)
    for (const [table, columns] of Object.entries(rows)) {
      // Lays the old columns over the new row. The result equals the new row only if each old
      // value is still there, while columns that were added since may hold anything.
      assert.deepEqual({ ...kept[table], ...columns }, kept[table], `${table} of ${version}`)
    }
  }
})

test('a file from before the numbered versions may hold later tables and columns already', () => {
  // The version stays 0 while the table below already has tags, favorite and scoped_to_prompt_id,
  // so all steps run over columns that exist in part.
  const db = databaseAt(0)
  db.exec(`
    CREATE TABLE blocks (
      id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL DEFAULT 'local', type TEXT NOT NULL,
      name TEXT NOT NULL, content TEXT NOT NULL, author TEXT, icon TEXT, icon_image BLOB,
      created_at TEXT NOT NULL, updated_at TEXT NOT NULL, tags TEXT NOT NULL DEFAULT '[]',
      favorite INTEGER NOT NULL DEFAULT 0, scoped_to_prompt_id TEXT);
    INSERT INTO blocks (id, type, name, content, created_at, updated_at, tags, favorite)
    VALUES ('b', 'Role', 'Editor', 'Edit.', 'then', 'then', '["x"]', 1);
  `)
  runMigrations(db)

  // Columns that are added to an existing table go to its end, so their order differs from a new
  // file's. Sorting compares what is there and not where it stands.
  const sortedLines = (schema: string) => schema.split('\n').sort()
  assert.deepEqual(sortedLines(describeSchema(db)), sortedLines(NEWEST_SCHEMA))
  const block = db.prepare('SELECT content, tags, favorite, folder_id FROM blocks').get()
  // The text went in plain and has been encrypted on the way, so it is checked by itself and
  // blanked in the comparison below.
  assert.equal(decryptString(String(block?.content)), 'Edit.')
  assert.deepEqual(
    { ...block, content: '' },
    { content: '', tags: '["x"]', favorite: 1, folder_id: null },
  )
})

test('a newer library is refused and stays as it was', () => {
  const path = join(folder, 'newer.db')
  // On disk and not in memory, so that the bytes before and after can be compared.
  const db = new DatabaseSync(path)
  db.exec(`PRAGMA user_version = ${LATEST_SCHEMA_VERSION + 1}`)
  const bytes = readFileSync(path)

  // With an error object as the expected value, assert compares the name, the message and the two
  // version numbers.
  assert.throws(
    () => runMigrations(db),
    new NewerLibraryError(LATEST_SCHEMA_VERSION + 1, LATEST_SCHEMA_VERSION),
  )
  // Closed before the file is read again, so nothing is left waiting in the connection.
  db.close()
  assert.deepEqual(readFileSync(path), bytes)
})

test('a step that fails is undone, and the next run goes on with it', () => {
  const db = databaseAt(0)
  // Read each time step two runs, so the same list of steps fails first and succeeds later.
  let disk = 'full'
  const steps = [
    { version: 1, name: 'one', up: () => db.exec('CREATE TABLE one (id)') },
    {
      version: 2,
      name: 'two',
      // Throws only after its table was made, which shows that the rollback takes back work
      // already done.
      up: () => {
        db.exec('CREATE TABLE two (id)')
        if (disk === 'full') throw new Error('disk full')
      },
    },
  ]
  assert.throws(() => runMigrations(db, steps), { message: 'Migration 2 (two) failed: disk full' })
  assert.equal(getSchemaVersion(db), 1)
  // The column has no type, hence the space after its name. Table two is absent, while step one
  // was committed on its own and stays.
  assert.equal(describeSchema(db), 'one\n  id \n')

  disk = 'free'
  // Step one has no IF NOT EXISTS and would throw if it ran again, so this also shows that the run
  // starts at step two.
  runMigrations(db, steps)
  assert.equal(getSchemaVersion(db), 2)
})

/**
 * The runner takes the last version in the shortened list as the latest, so the steps are told the
 * same as in an app of that age.
 */
function databaseAt(version: number): DatabaseSync {
  const db = new DatabaseSync(':memory:')
  runMigrations(db, MIGRATIONS.slice(0, version))
  return db
}

/** Tables with their columns in order, then indexes and triggers: one thing a line. */
function describeSchema(db: DatabaseSync): string {
  // The left join keeps columns that have no foreign key; an inner join would drop them from the
  // description.
  const columns = db
    .prepare(`
      SELECT t.name AS tableName, c.name, c.type, c.pk, c."notnull" AS required, c.dflt_value AS value,
        f."table" AS parent, f.on_delete AS onDelete
      FROM sqlite_schema AS t JOIN pragma_table_info(t.name) AS c
      LEFT JOIN pragma_foreign_key_list(t.name) AS f ON f."from" = c.name
      WHERE t.type = 'table' AND t.name NOT LIKE 'sqlite_%' ORDER BY t.name, c.cid`)
    .all()
  const tables = Map.groupBy(columns, ({ tableName }) => tableName)
  const lines = [...tables].flatMap(([name, tableColumns]) => [
    name,
    ...tableColumns.map(
      (column) =>
        `  ${column.name} ${column.type}` +
        (column.pk ? ` key ${column.pk}` : '') +
        (column.required ? ' not null' : '') +
        (column.value === null ? '' : ` default ${column.value}`) +
        (column.parent ? ` of ${column.parent}` : '') +
        (column.onDelete === 'CASCADE' ? ' cascade' : ''),
    ),
  ])
  // Indexes that SQLite makes itself for keys and unique columns have no SQL text and are left
  // out.
  const indexes = db
    .prepare("SELECT sql FROM sqlite_schema WHERE type = 'index' AND sql NOT NULL ORDER BY name")
    .all()
  const triggers = db
    .prepare("SELECT name FROM sqlite_schema WHERE type = 'trigger' ORDER BY name")
    .all()
  // The empty last entry ends the text with a line break.
  return [
    ...lines,
    ...indexes.map(({ sql }) => String(sql).replace('CREATE ', '')),
    ...triggers.map(({ name }) => `TRIGGER ${name}`),
    '',
  ].join('\n')
}

/** Puts one row into every table, with a value in every column. */
function fillTables(db: DatabaseSync) {
  // What the checks of the tables ask for, and what a step would rightly rewrite.
  const values: Record<string, string | number | null> = {
    block_id: 'blocks',
    prompt_id: 'prompts',
    conversation_id: 'chat_conversations',
    parent_id: null,
    folder_id: null,
    block_ids: '[{"blockId":"blocks","includeName":true,"includeType":false}]',
    entity_type: 'block',
    entity_id: 'blocks',
    kind: 'team',
    role: 'owner',
    ai_app_access: 'off',
  }
  // Tables are filled in order of name, so block_versions gets its row before the block that the
  // row points to.
  db.exec('PRAGMA foreign_keys = OFF')
  for (const { name: table } of tablesOf(db)) {
    const columns = db.prepare('SELECT name, type FROM pragma_table_info(?)').all(table)
    // A text column without a value of its own gets the table's name. The id in blocks is
    // therefore "blocks", which is what block_id and entity_id point to.
    const row = columns.map(({ name, type }) => {
      const column = String(name)
      if (column === 'kind' && table === 'prompt_files') return 'text'
      // Asks whether the column is listed, not whether its value is set, because parent_id and
      // folder_id are listed as null on purpose.
      if (column in values) return values[column] ?? null
      return type === 'INTEGER' ? 1 : table
    })
    const marks = row.map(() => '?').join(', ')
    // Tables that the steps have filled already, such as sync_guard with its single row, may
    // refuse another; OR IGNORE then keeps the row that is there.
    db.prepare(`INSERT OR IGNORE INTO ${table} VALUES (${marks})`).run(...row)
  }
  db.exec('PRAGMA foreign_keys = ON')
}

/** The first row of every table, with its texts readable. */
function readTables(db: DatabaseSync): Record<string, Record<string, unknown>> {
  return Object.fromEntries(
    tablesOf(db).map(({ name }) => {
      const row = db.prepare(`SELECT * FROM ${name} WHERE rowid = 1`).get() ?? {}
      // Each text goes through decryptString, plain or not. A text that a later step encrypts thus
      // still equals what was read before.
      const texts = Object.entries(row).map(([column, value]) => [
        column,
        typeof value === 'string' ? decryptString(value) : value,
      ])
      return [name, Object.fromEntries(texts)]
    }),
  )
}

function tablesOf(db: DatabaseSync) {
  return db
    .prepare(
      "SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%' ORDER BY name",
    )
    .all()
    .map(({ name }) => ({ name: String(name) }))
}
