/*
 * Puts the library's database through its opening, closing, takeover and first creation, with real
 * files in a test folder. `getDb` keeps one connection for the whole process, so a test closes it
 * before it changes files underneath, and the next `getDb` goes through the whole opening again.
 * `killWhileOpen` leaves commits in a journal, as a crash would, and `folderNames` then shows
 * which of them came through. `openFolder` lays out old JSON files before the first opening, the
 * only one that reads them.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import {
  chmodSync,
  copyFileSync,
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { type TestContext, test } from 'node:test'
import { isSafeId } from '../../shared/schemas/ids.ts'
import {
  closeDb,
  currentSchemaVersion,
  getDb,
  isDbOpen,
  openAside,
  openReadSnapshot,
} from './database.ts'
import { decryptString, forgetContentKey, initContentKey } from './encryption.ts'
import { attachmentsDir, dbFilePath, legacyDbFilePath } from './files.ts'
import { letLibraryBeginAnew } from './lostDatabase.ts'
import { LATEST_SCHEMA_VERSION, NewerLibraryError } from './migrations/runMigrations.ts'
import { openTestFolder, openTestLibrary, testKeystore } from './testLibrary.ts'

test('a new database is complete, journalled and checks references', (t) => {
  const folder = openFolder(t)
  assert.equal(currentSchemaVersion(), LATEST_SCHEMA_VERSION)
  const pragmas = (db: DatabaseSync, names: readonly string[]) =>
    names.map((name) => Object.values(db.prepare(`PRAGMA ${name}`).get()!)[0])
  const names = ['journal_mode', 'journal_size_limit', 'foreign_keys']
  // 67108864 is 64 * 1024 * 1024, the journal limit in bytes that `applyPragmas` sets.
  assert.deepEqual(pragmas(getDb(), names), ['wal', 67108864, 1])
  const aside = openAside()
  const [FULL, ON] = [2, 1]
  // These two settings belong to a connection and not to the file, so each connection that writes
  // has to make them itself.
  for (const db of [getDb(), aside]) {
    assert.deepEqual(pragmas(db, ['synchronous', 'fullfsync']), [FULL, ON])
  }
  // `closeDb` knows nothing of this connection. Left open, it would keep the journal files in the
  // folder, and the list below would be longer.
  aside.close()
  closeDb()
  assert.deepEqual(readdirSync(folder).sort(), ['brindlewick.db', 'content-key.enc'])
})

test('a library saved by a newer version is left as it was, its journal included', (t) => {
  const folder = openTestLibrary(t)
  closeDb()
  // The raised version stands in the journal only, so it is found only by a reader that takes the
  // journal into account.
  killWhileOpen(dbFilePath(), `PRAGMA user_version = ${LATEST_SCHEMA_VERSION + 1}`)
  // The index of the journal ("-shm") is no data: every reader marks its place in it.
  const bytes = () =>
    ['brindlewick.db', 'brindlewick.db-wal'].map((name) => readFileSync(join(folder, name)))
  const before = bytes()
  // With an empty journal, the comparison below would prove nothing about it.
  assert.ok(before[1]!.length > 0)
  assert.throws(getDb, NewerLibraryError)
  // `shared` is set only when `openDatabase` returns, so an opening that throws leaves nothing
  // behind as open.
  assert.equal(isDbOpen(), false)
  assert.deepEqual(bytes(), before)
})

test('a database that was read-only for a while can be written to again', (t) => {
  openTestLibrary(t)
  closeDb()
  // A connection that closes in the usual way removes both companions. Only a killed process
  // leaves them here to be made read-only.
  killWhileOpen(dbFilePath(), 'CREATE TABLE left (a)')
  const companions = ['-wal', '-shm'].map((ending) => dbFilePath() + ending)
  for (const file of companions) chmodSync(file, 0o444)
  getDb()
  // 0o200 is the owner's right to write: 0o444 & 0o200 gives 0, while 0o644 & 0o200 gives 0o200.
  // The file's name is the message if it fails.
  for (const file of companions) assert.equal(statSync(file).mode & 0o200, 0o200, file)
})

test('the database of the former name is taken over with its last commits', (t) => {
  openTestLibrary(t)
  closeDb()
  // From here there are two databases with the same tables, and each gets a journal of its own
  // with a different folder in it.
  copyFileSync(dbFilePath(), legacyDbFilePath())
  // What another database left behind must not be played into this one.
  killWhileOpen(dbFilePath(), addFolder('Left behind'))
  // Only the database goes. Its journal stays under the name that the old file is about to take.
  rmSync(dbFilePath())
  killWhileOpen(legacyDbFilePath(), addFolder('Last words'))
  // One name proves two steps: the old file's journal was written into it before the move, and the
  // stale journal was removed.
  assert.deepEqual(folderNames(), ['Last words'])
  assert.equal(existsSync(legacyDbFilePath()), false)
})

test('the database of the former name stays where it is while a program has it open', (t) => {
  openTestLibrary(t)
  closeDb()
  renameSync(dbFilePath(), legacyDbFilePath())
  const other = new DatabaseSync(legacyDbFilePath())
  // While this connection is open, the one in `takeOverLegacyFile` isn't the last to close, so the
  // journal stays and gives the other program away.
  other.exec(addFolder('Open elsewhere'))
  assert.throws(getDb, /Another program has .*marrow-gate\.db open/)
  assert.equal(existsSync(dbFilePath()), false)
  other.close()
  assert.deepEqual(folderNames(), ['Open elsewhere'])
})

// The paths are asked for inside the functions, since each test chooses its folder only when it
// runs.
for (const [what, spoil] of [
  ['missing', () => renameSync(dbFilePath(), `${dbFilePath()}.away`)],
  ['empty', () => writeFileSync(dbFilePath(), '')],
] as const) {
  test(`a library whose database is ${what} doesn’t begin anew`, (t) => {
    const folder = openTestLibrary(t)
    closeDb()
    // Copied before the next write, so these bytes lack "Last words", which then stands in the
    // journal alone.
    const database = readFileSync(dbFilePath())
    killWhileOpen(dbFilePath(), addFolder('Last words'))
    spoil()
    rmSync(join(folder, 'content-key.enc'))
    // The key goes from the disk and from memory, so that `initContentKey` would have to make a
    // new one, and must refuse to beside the remains of a library.
    forgetContentKey()
    const problem = new RegExp(`brindlewick\\.db is ${what}\\..* first move .*brindlewick\\.db-wal`)
    assert.throws(() => initContentKey(testKeystore), problem)
    assert.throws(getDb, problem)
    // The journal was left in place all the while. Beside the returned database it is read again,
    // and the folder is back.
    writeFileSync(dbFilePath(), database)
    assert.deepEqual(folderNames(), ['Last words'])

    closeDb()
    spoil()
    // This time `closeDb` has removed the journal, so an attachment is what still speaks of a lost
    // library.
    writeFileSync(join(attachmentsDir(), 'a.enc'), 'attached')
    assert.throws(getDb, /first move .*attachments$/)
    rmSync(join(attachmentsDir(), 'a.enc'))
    // An empty attachments folder needs no moving, but the start still waits until
    // `letLibraryBeginAnew` is called.
    assert.throws(getDb, /you can begin a new library here/)
    rmSync(attachmentsDir(), { recursive: true })
    writeFileSync(join(folder, 'person-keys.enc'), 'keys')
    assert.throws(getDb, /you can begin a new library here/)
    letLibraryBeginAnew()
    assert.deepEqual(folderNames(), [])
  })
}

const block = { id: 'b1', type: 'Role', name: 'Editor', content: 'You edit.', ...times() }
const prompt = {
  id: 'p1',
  name: 'Edit',
  description: '',
  promptType: 'Task',
  saveMode: 'dynamic',
  blockIds: ['b1'],
  ...times(),
}

test('the oldest JSON files go into a new database', (t) => {
  openFolder(t, {
    'blocks.json': [block],
    'prompts.json': [prompt],
    'config.json': { blockTypes: ['Role'], promptTypes: ['Task'] },
  })
  // Rows come without a prototype, which the strict `deepEqual` tells from a plain object; the
  // copy has the usual one.
  const read = (sql: string) => ({ ...getDb().prepare(sql).get() })
  const { content } = read('SELECT content FROM blocks')
  assert.equal(decryptString(String(content)), 'You edit.')
  // The old prompt has none of the first three fields, so these are the values that the import
  // fills in.
  assert.deepEqual(read('SELECT workspace_id, tags, static_text, block_ids FROM prompts'), {
    workspace_id: 'local',
    tags: '[]',
    static_text: null,
    block_ids: '["b1"]',
  })
  assert.deepEqual(read("SELECT value FROM settings WHERE key = 'promptTypes'"), {
    value: '["Task"]',
  })
})

test('old items whose id is none get one, and prompts still name their blocks', (t) => {
  openFolder(t, {
    'blocks.json': [block, { ...block, id: 'b/2' }],
    'prompts.json': [{ ...prompt, id: 'p?', blockIds: ['b/2', 'b1', 'b/2'] }],
  })
  const ids = (sql: string) =>
    getDb()
      .prepare(sql)
      .all()
      .map((row) => String(row.id))
  const [kept, made] = ids('SELECT id FROM blocks ORDER BY rowid')
  assert.equal(kept, 'b1')
  assert.ok(isSafeId(made) && isSafeId(ids('SELECT id FROM prompts')[0]))
  // `json_each` gives the list in its order. "b/2" stood in it twice and must become the same new
  // id both times.
  assert.deepEqual(ids('SELECT value AS id FROM prompts, json_each(block_ids)'), [made, 'b1', made])
})

test('an old config.json may hold one of its lists only', (t) => {
  openFolder(t, { 'config.json': { blockTypes: ['Mine'] } })
  const rows = getDb().prepare("SELECT * FROM settings WHERE key NOT LIKE 'internal:%'").all()
  assert.deepEqual(rows.map(Object.values), [['blockTypes', '["Mine"]']])
})

// The files replace or join the good `blocks.json` of the test. `JSON.stringify` leaves out a name
// that is undefined, and entries are counted from 1.
for (const [what, files, problem] of [
  ['no JSON', { 'blocks.json': '[{' }, /blocks\.json/],
  [
    'an entry without a name',
    { 'prompts.json': [prompt, { ...prompt, name: undefined }] },
    /prompts\.json: entry 2 .*name/,
  ],
  ['an id used twice', { 'blocks.json': [block, block] }, /blocks\.json: entry 2 .*UNIQUE/],
] as const) {
  test(`a JSON file with ${what} stops the start until it is mended`, (t) => {
    const folder = openFolder(t, { 'blocks.json': [block], ...files }, { open: false })
    assert.throws(getDb, problem)
    // A second try must fail alike: a half-filled database left by the first would pass for a
    // complete one.
    assert.throws(getDb, problem)
    // The filter also catches the draft, whose name ends in ".db.new".
    assert.deepEqual(
      readdirSync(folder).filter((name) => name.includes('.db')),
      [],
    )

    writeFileSync(join(folder, 'blocks.json'), JSON.stringify([block]))
    writeFileSync(join(folder, 'prompts.json'), JSON.stringify([prompt]))
    assert.equal(getDb().prepare('SELECT count(*) AS n FROM blocks').get()?.n, 1)
  })
}

test('a snapshot keeps its view while the library changes', (t) => {
  openTestLibrary(t)
  const snapshot = openReadSnapshot()!
  // Never closed by the test, so that `closeDb` has to do it.
  const open = openReadSnapshot()!
  getDb().exec(addFolder('Later'))
  const count = (db: DatabaseSync) => db.prepare('SELECT count(*) AS n FROM folders').get()?.n
  assert.deepEqual([count(snapshot.db), count(getDb())], [0, 1])
  snapshot.close()
  // Closing twice is allowed: the snapshot has left the set by then, and its connection isn't
  // touched again.
  snapshot.close()
  closeDb()
  assert.equal(open.db.isOpen, false)
  assert.deepEqual(folderNames(), ['Later'])
})

/**
 * The order matters: the JSON files must lie there before `getDb` creates the database, and the
 * key must be loaded because the import encrypts. A string is written as it is, which lets a test
 * store broken JSON.
 */
function openFolder(t: TestContext, files: Record<string, unknown> = {}, { open = true } = {}) {
  const folder = openTestFolder(t)
  for (const [name, content] of Object.entries(files)) {
    const text = typeof content === 'string' ? content : JSON.stringify(content)
    writeFileSync(join(folder, name), text)
  }
  initContentKey(testKeystore)
  if (open) getDb()
  return folder
}

/** Runs a statement in a process that then dies, and so leaves its commits in the journal. */
function killWhileOpen(path: string, sql: string) {
  // After `-e` there is no script path, so `process.argv[1]` is already the first argument of its
  // own. SIGKILL leaves no time to close the database, which would empty the journal.
  const program = `
    const db = new (require('node:sqlite').DatabaseSync)(process.argv[1])
    db.exec(process.argv[2])
    process.kill(process.pid, 'SIGKILL')`
  const { signal, stderr } = spawnSync(process.execPath, ['-e', program, path, sql])
  // If the SQL fails, the process ends by itself without a signal, and its error output becomes
  // the message.
  assert.equal(signal, 'SIGKILL', String(stderr))
  assert.ok(existsSync(`${path}-wal`))
}

/**
 * The name is also the id, so it can be used once per database, and it must hold no single quote.
 */
function addFolder(name: string): string {
  return `INSERT INTO folders (id, name, created_at, updated_at) VALUES ('${name}', '${name}', '', '')`
}

/**
 * Opens the database again if it was closed. The rows come in no promised order, so compare more
 * than one name only after sorting.
 */
function folderNames() {
  return getDb()
    .prepare('SELECT name FROM folders')
    .all()
    .map((row) => row.name)
}

function times() {
  return { createdAt: '2024-01-01T00:00:00.000Z', updatedAt: '2024-01-02T00:00:00.000Z' }
}
