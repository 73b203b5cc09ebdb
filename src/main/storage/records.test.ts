/*
 * Checks how stored rows turn into the objects that the rest of the program works with, and what
 * damaged, missing or older values become. Most tests open a library of their own, put a single
 * row into it with storedRow and pass the row they get back to a reading function. That way the
 * defaults of the real tables take part in the result. Where no table matters, a row or value
 * written out in the test goes straight to the function.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { SkillFields } from '../../shared/items.ts'
import { getDb } from './database.ts'
import { encryptString } from './encryption.ts'
import {
  normalizeMaxCharCount,
  normalizeRating,
  PROMPT_ITEM_COLUMNS,
  PROMPT_WITH_FILE_COUNT,
  promptFromRow,
  type Row,
  readSkill,
  rowToBlock,
  rowToExpectedOutput,
  rowToNote,
  rowToPrompt,
  rowToVariable,
  skillJson,
} from './records.ts'
import { parseBlockRefs } from './storedLists.ts'
import { openTestLibrary } from './testLibrary.ts'
import { rowToPromptVersion, versionSkill } from './versionRecords.ts'

/** Inserts a row with only the columns given beside the ones that must be, and reads it whole. */
function storedRow(table: string, columns: Row, select = '*'): Row {
  // Uses the library that is open, so openTestLibrary has to be called first.
  const db = getDb()
  // Columns that refuse null and have no default get an empty text, so a test names only what it
  // is about.
  const required = db
    .prepare('SELECT name FROM pragma_table_info(?) WHERE "notnull" AND dflt_value IS NULL')
    .all(table)
    .map(({ name }) => [name, ''])
  // The given columns come last and win over the blanks, and over the id "x" as well.
  const row: Row = { id: 'x', ...Object.fromEntries(required), ...columns }
  const names = Object.keys(row)
  db.prepare(
    `INSERT INTO ${table} (${names.join(', ')}) VALUES (${names.map((name) => `:${name}`).join(', ')})`,
  ).run(row)
  // There is no WHERE, so this is the inserted row only as long as the table was empty before.
  return db.prepare(`SELECT ${select} FROM ${table}`).get()!
}

test('a block is read with its text decrypted', (t) => {
  openTestLibrary(t)
  // A favorite of 2 still reads as true here, unlike the flags of a variable, which must be
  // exactly 1.
  const row = storedRow('blocks', {
    type: 'Role',
    name: 'Editor',
    content: encryptString('Edit it.'),
    tags: '["a"]',
    rating: 4,
    favorite: 2,
    created_at: 'then',
    updated_at: 'now',
  })
  assert.deepEqual(rowToBlock(row), {
    id: 'x',
    libraryId: 'local',
    type: 'Role',
    name: 'Editor',
    content: 'Edit it.',
    tags: ['a'],
    folderId: null,
    archivedAt: null,
    rating: 4,
    favorite: true,
    scopedToPromptId: null,
    createdAt: 'then',
    updatedAt: 'now',
  })
})

test('a prompt carries only the fields that it has', (t) => {
  openTestLibrary(t)
  // prompt_ids is filled although this is no prompt set, to show that promptSteps stays away in
  // that case.
  const row = storedRow(
    'prompts',
    { prompt_type: 'Skill', save_mode: 'static', static_text: 'Plain', prompt_ids: '["a"]' },
    PROMPT_WITH_FILE_COUNT,
  )
  const prompt = rowToPrompt(row)
  // Joining the keys checks their order as well as their names. skillFileCount is missing because
  // the prompt has no files yet.
  assert.equal(
    Object.keys(prompt).join(' '),
    'id libraryId name description promptType category kind tags saveMode format staticText folderId archivedAt maxCharCount rating favorite createdAt updatedAt',
  )
  assert.equal(prompt.staticText, 'Plain')
  assert.equal(prompt.kind, 'skill')
  assert.equal(prompt.category, '', 'a Skill without a category has none')

  const db = getDb()
  db.exec(`INSERT INTO prompt_files (id, workspace_id, prompt_id, path, kind, created_at, updated_at)
    VALUES ('f', 'local', 'x', 'a.md', 'text', '', '')`)
  const listed = db.prepare(`SELECT ${PROMPT_ITEM_COLUMNS} FROM prompts`).get()!
  // Here the text is handed in beside the row instead of being read from it. The result must match
  // the full reading, apart from the one file that was just added.
  assert.deepEqual(promptFromRow(listed, 'Plain'), { ...prompt, skillFileCount: 1 })
})

test('a prompt set always has its steps, however they are stored', () => {
  // These rows never touch a database, so only the fields that rowToPrompt can't do without are
  // given.
  const set = { tags: '[]', format: 'set', block_ids: '[]', skill: null, static_text: null }
  const stepsOf = (prompt_ids: string | null) => rowToPrompt({ ...set, prompt_ids }).promptSteps
  assert.deepEqual(stepsOf(null), [])
  assert.deepEqual(stepsOf('damaged'), [])
  // Old and new forms may stand in one list. A bare id becomes a step with promptId alone, and a
  // stored false is kept.
  assert.deepEqual(stepsOf('["a",{"promptId":"b","includeName":false}]'), [
    { promptId: 'a' },
    { promptId: 'b', includeName: false },
  ])
})

test('bare ids in an older block list show no header', () => {
  const reference = { blockId: 'b', includeName: true, includeType: true }
  // Each entry is judged by itself, so a bare id and a full reference can share a list.
  assert.deepEqual(parseBlockRefs(JSON.stringify(['a', reference])), [
    { blockId: 'a', includeName: false, includeType: false },
    reference,
  ])
  // No stored list stays null and does not become an empty list.
  assert.equal(parseBlockRefs(null), null)
})

test('Skill fields that can’t be read leave the prompt without them', (t) => {
  openTestLibrary(t)
  const fields: SkillFields = { name: 'x', extra: { a: 1 }, license: 'MIT' }
  const stored = skillJson(fields)
  // The order of the keys is fixed by skillJson: extra was given before license and is written
  // last.
  assert.equal(stored, '{"name":"x","license":"MIT","extra":{"a":1}}')
  assert.deepEqual(readSkill(encryptString(stored)), fields)
  // In turn: a text that looks encrypted but can't be decrypted, one that isn't JSON, JSON of the
  // wrong shape, and an object whose name is a number.
  for (const damaged of ['enc:v1:AAAA', 'text', '[]', '{"name":1}']) {
    assert.equal(readSkill(damaged), null, damaged)
  }
})

test('a prompt version reads with the prompt’s format and its own Skill', (t) => {
  openTestLibrary(t)
  // The version is stored without the prompt it belongs to, which the foreign key would refuse.
  getDb().exec('PRAGMA foreign_keys = OFF')
  const row = storedRow('prompt_versions', {
    prompt_type: 'Notes',
    prompt_ids: '["a"]',
    via: 'ai-app',
    ai_provider: 'p',
    skill: versionSkill('What it does', '{"name":"x"}'),
    files: encryptString('[]'),
  })
  // The format is added by hand because the reader expects it from the prompt and not from the
  // version's own row.
  const version = rowToPromptVersion({ ...row, format: 'standard' })
  assert.deepEqual(version.promptIds, ['a'])
  assert.deepEqual(version.skill, { description: 'What it does', fields: { name: 'x' } })
  // No category was stored, so the prompt type stands in for it.
  assert.equal(version.category, 'Notes')
  assert.equal(version.viaAiApp, true)
  assert.equal(version.aiAssist, null, 'a marker needs a model too')
  assert.equal(version.embeddedBlocks, null)
  // The keys themselves must be absent, even though files holds a value in the row; undefined
  // would not be enough.
  assert.ok(!('files' in version) && !('staticText' in version))

  // This decrypts and parses, but an id alone doesn't make a block. The version is then marked
  // unreadable, which tells it from the one above, where null means that nothing was stored.
  const embedded_blocks = encryptString('[{"id":"a"}]')
  const foreign = rowToPromptVersion({ ...row, format: 'standard', embedded_blocks })
  assert.deepEqual([foreign.unreadable, foreign.embeddedBlocks], [true, null])
})

test('flags of a variable are on only when they are 1', (t) => {
  openTestLibrary(t)
  // The single choice has no stored label, so it gets an empty one, and both lists keep the same
  // length.
  const row = storedRow('variables', {
    runtime: 2,
    has_default: 1,
    choices: encryptString('["a"]'),
  })
  const { runtime, hasDefault, choices, choiceLabels } = rowToVariable(row)
  assert.deepEqual([runtime, hasDefault, choices, choiceLabels], [false, true, ['a'], ['']])
})

test('an attachment counts only with its name, type and size', (t) => {
  openTestLibrary(t)
  // A size of 0 is a real size and counts, while an empty type or a null size means no attachment.
  const row = storedRow('expected_outputs', {
    attachment_filename: 'a.txt',
    attachment_mime: 'text/plain',
    attachment_size: 0,
  })
  const attachment = { filename: 'a.txt', mimeType: 'text/plain', size: 0 }
  assert.deepEqual(rowToExpectedOutput(row).attachment, attachment)
  assert.equal(rowToExpectedOutput({ ...row, attachment_mime: '' }).attachment, null)
  assert.equal(rowToExpectedOutput({ ...row, attachment_size: null }).attachment, null)
})

test('a comment names its library only when the whole row was read', (t) => {
  openTestLibrary(t)
  // Takes the two columns out, so `answer` is like the result of a query that didn't ask for them.
  // A column that was read as null gives null, and one that wasn't read gives no key at all.
  const { workspace_id, updated_by, ...answer } = storedRow('notes', { entity_type: 'block' })
  const note = rowToNote({ ...answer, workspace_id: workspace_id!, updated_by: updated_by! })
  assert.equal(note.libraryId, 'local')
  assert.equal(note.updatedBy, null)
  assert.ok(!('libraryId' in rowToNote(answer)) && !('updatedBy' in rowToNote(answer)))
})

test('ratings are 1 to 5, character limits whole numbers above 0', () => {
  // The range is tested before rounding: 0.5 would round to 1 and 5.4 to 5, yet both are refused.
  // Within the range halves go up, so 4.5 gives 5.
  assert.deepEqual([4.5, 1.5, 0.5, 5.4, NaN, null].map(normalizeRating), [
    5,
    2,
    null,
    null,
    null,
    null,
  ])
  // Limits are cut down and not rounded, so 12.9 gives 12, and 0.5 would leave 0, which is no
  // limit.
  assert.deepEqual([12.9, 0, 0.5, -1, Infinity, undefined].map(normalizeMaxCharCount), [
    12,
    null,
    null,
    null,
    null,
    null,
  ])
})
