import assert from 'node:assert/strict'
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { type TestContext, test } from 'node:test'
import { decryptString, initContentKey } from '../encryption.ts'
import { attachmentsDir } from '../files.ts'
import { openTestFolder, testKeystore } from '../testLibrary.ts'
import { MIGRATIONS } from './migrations.ts'
import { runMigrations } from './runMigrations.ts'

test('internal settings move under their prefix, where a value may stand already', (t) => {
  const db = databaseAt(t, 1)
  db.exec(`INSERT INTO settings VALUES
    ('appLockHash', '"h"'), ('appLockSalt', '"old"'), ('internal:appLockSalt', '"new"'), ('theme', '"dark"')`)
  migrateTo(db, 2)
  assert.deepEqual(read(db, 'SELECT * FROM settings ORDER BY key'), [
    ['internal:appLockHash', '"h"'],
    ['internal:appLockSalt', '"new"'],
    ['theme', '"dark"'],
  ])
})

test('what belongs to items that are gone is removed, with its files', (t) => {
  const db = databaseAt(t, 3)
  for (const file of ['kept.enc', 'gone.enc']) writeFileSync(join(attachmentsDir(), file), 'x')
  addPrompt(db, { id: 'p', created_at: '2020-01-01T00:00:00.000Z' })
  db.exec(`
    PRAGMA foreign_keys = OFF;
    INSERT INTO prompt_versions (id, prompt_id, name, prompt_type, save_mode, created_at)
      VALUES ('v', 'gone', '', '', 'static', '');
    INSERT INTO notes (id, entity_type, entity_id, content, created_at, updated_at)
      VALUES ('n1', 'prompt', 'p', '', '', ''), ('n2', 'block', 'p', '', '', ''), ('n3', 'other', '-', '', '', '');
    INSERT INTO expected_outputs (id, entity_type, entity_id, attachment_path, created_at)
      VALUES ('o1', 'prompt', 'p', 'kept.enc', ''), ('o2', 'prompt', 'gone', 'gone.enc', '');
  `)
  migrateTo(db, 4)

  assert.deepEqual(read(db, 'SELECT id FROM notes'), [['n1'], ['n3']])
  assert.deepEqual(read(db, 'SELECT id FROM expected_outputs'), [['o1']])
  assert.ok(existsSync(join(attachmentsDir(), 'kept.enc')))
  assert.ok(!existsSync(join(attachmentsDir(), 'gone.enc')))
  const versions = db.prepare('SELECT * FROM prompt_versions').all()
  assert.equal(versions.length, 1, 'the prompt without history got its first version')
  assert.equal(versions[0]?.prompt_id, 'p')
  assert.equal(versions[0]?.created_at, '2020-01-01T00:00:00.000Z')
  assert.equal(decryptString(String(versions[0]?.static_text)), 'Text of p')
})

test('lists of block ids become references that carry the blocks’ header flags', (t) => {
  const db = databaseAt(t, 5)
  db.exec(`INSERT INTO blocks (id, type, name, content, created_at, updated_at, include_name)
    VALUES ('shown', '', '', '', '', '', 1)`)
  const lists = ['["shown","gone"]', '[]', '[{"blockId":"shown"}]', 'damaged', null]
  lists.forEach((block_ids, index) => {
    addPrompt(db, { id: `p${index}`, block_ids })
  })
  migrateTo(db, 6)

  const [converted, ...others] = read(db, 'SELECT block_ids FROM prompts ORDER BY id').flat()
  assert.deepEqual(JSON.parse(String(converted)), [
    { blockId: 'shown', includeName: true, includeType: false },
    { blockId: 'gone', includeName: false, includeType: false },
  ])
  assert.deepEqual(others, lists.slice(1))
})

test('a prompt’s category is its old Type word, unless that names a kind of item', (t) => {
  const db = databaseAt(t, 41)
  const cases = [
    ['standard', ' Skill ', ''],
    ['standard', 'Prompt Set', 'Prompt Set'],
    ['standard', ' Notes', ' Notes'],
    ['set', 'prompt set', ''],
    ['set', 'Document', 'Document'],
    ['markdown', 'DOCUMENT', ''],
    ['markdown', 'skill', ''],
  ] as const
  cases.forEach(([format, prompt_type], index) => {
    addPrompt(db, { id: `p${index}`, format, prompt_type })
  })
  migrateTo(db, 42)
  assert.deepEqual(read(db, 'SELECT format, prompt_type, category FROM prompts ORDER BY id'), cases)
})

function databaseAt(t: TestContext, version: number): DatabaseSync {
  openTestFolder(t)
  initContentKey(testKeystore)
  const db = new DatabaseSync(':memory:')
  migrateTo(db, version)
  return db
}

function migrateTo(db: DatabaseSync, version: number) {
  runMigrations(db, MIGRATIONS.slice(0, version))
}

function addPrompt(db: DatabaseSync, fields: Record<string, string | null>) {
  const row = {
    name: '',
    prompt_type: '',
    save_mode: 'static',
    static_text: `Text of ${fields.id}`,
    created_at: '',
    updated_at: '',
    ...fields,
  }
  const columns = Object.keys(row)
  db.prepare(
    `INSERT INTO prompts (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`,
  ).run(...Object.values(row))
}

function read(db: DatabaseSync, sql: string): unknown[][] {
  return db.prepare(sql).all().map(Object.values)
}
