/*
 * Takes the files of a Skill through saving, linking, restoring, copying, moving and purging, on a
 * test library with real tables. Saves go the same way as in use: `planFiles` compares the list
 * with the stored files, and `applyFilesPlan` writes what the plan says. The tests then look at
 * the plan, at the files as read back, and at the number of stored versions, which shows whether a
 * text was written anew. State that a save can't bring about, such as an archived document or a
 * lost version, is set by SQL.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import type { SkillFileInput } from '../../../shared/schemas/skills.ts'
import { getDb } from '../../storage/database.ts'
import { encryptString } from '../../storage/encryption.ts'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import { planFiles, planRestoreFiles, SkillFileError } from './skillFilePlans.ts'
import {
  applyFilesPlan,
  copyFiles,
  deleteFilesForPrompt,
  filePathsByPrompt,
  linkedDocuments,
  linkingSkills,
  listFiles,
  moveFiles,
  readFile,
  readFilesWithText,
  skillFileChecks,
  snapshotFiles,
} from './skillFileStore.ts'

/** A library with a Skill, and a document that files can link to. */
function openSkillLibrary(t: TestContext) {
  openTestLibrary(t)
  const insert = getDb().prepare(`
    INSERT INTO prompts (id, workspace_id, name, prompt_type, save_mode, format, static_text, created_at, updated_at)
    VALUES (?, ?, ?, 'Skill', 'static', ?, ?, '', '')`)
  insert.run('skill', 'local', 'My Skill', 'standard', null)
  insert.run('copy', 'local', 'Copy', 'standard', null)
  insert.run('document', 'local', 'Prices', 'markdown', encryptString('All prices'))
  // In another library than the Skill, to be refused as the target of a link.
  insert.run('elsewhere', 'team', 'Other', 'markdown', null)
}

/**
 * Shared by all tests and never reset; it only has to move on, by a second for each write.
 */
let clock = 0

/**
 * A refused list throws while it is planned, so `applyFilesPlan` isn't reached.
 */
function save(files: SkillFileInput[], format: 'standard' | 'markdown' = 'standard') {
  const plan = planFiles(getDb(), 'skill', 'local', format, files)
  applyFilesPlan(getDb(), 'skill', 'local', plan, nextTime())
  return plan
}

function nextTime(): string {
  clock += 1000
  return new Date(clock).toISOString()
}

/**
 * For a link the text is that of its document, or empty if the document can't be used.
 */
function files() {
  return readFilesWithText(getDb(), 'skill').map(({ path, text }) => [path, text])
}

/**
 * Counts the versions of all prompts, so those of copies are included.
 */
function versionCount(): number {
  return Number(getDb().prepare('SELECT count(*) AS n FROM prompt_file_versions').get()?.n)
}

test('a save changes only what differs from the stored files', (t) => {
  openSkillLibrary(t)
  save([
    { path: 'refs/b.md', text: 'Bé' },
    { path: 'Refs-a.md', documentId: 'document' },
  ])
  // The link comes first although it was saved second: the list doesn't follow the order of
  // saving. The text has 3 bytes, since `é` takes two in UTF-8.
  const [link, text] = listFiles(getDb(), 'skill')
  assert.deepEqual(
    { ...text, id: '', updatedAt: '' },
    {
      id: '',
      path: 'refs/b.md',
      kind: 'text',
      bytes: 3,
      linkedPromptId: null,
      linkedName: null,
      updatedAt: '',
    },
  )
  assert.equal(link?.linkedName, 'Prices')

  // The link is found by its id and the text by its path, and neither differs from what is stored.
  const same = save([
    { id: link!.id, path: 'Refs-a.md', documentId: 'document' },
    { path: 'refs/b.md', text: 'Bé' },
  ])
  assert.equal(same.changed, false)

  // The link isn't listed and so is removed. The text is found in spite of the capital letter and
  // keeps its id.
  const renamed = save([{ path: 'refs/B.md', text: 'Bé' }])
  assert.deepEqual(renamed.removes, [link!.id])
  assert.deepEqual(
    renamed.updates.map((file) => [file.id, file.textChanged]),
    [[text!.id, false]],
  )
  assert.equal(versionCount(), 1, 'a new path is no new text')

  // Only the id ties this to the stored file, as both path and text are new.
  save([{ id: text!.id, path: 'c.md', text: 'Bè' }])
  assert.deepEqual(files(), [['c.md', 'Bè']])
  assert.equal(versionCount(), 2)

  save([])
  assert.deepEqual(files(), [])
  assert.equal(versionCount(), 2, 'the versions can bring the files back')
})

test('a text file can become a link and a text again', (t) => {
  openSkillLibrary(t)
  save([{ path: 'a.md', text: 'Mine' }])
  const id = listFiles(getDb(), 'skill')[0]!.id
  save([{ path: 'a.md', documentId: 'document' }])
  // The file keeps its id as a link, and is now read from the document. Its own size drops to 0,
  // and no version is added.
  assert.deepEqual(readFile(getDb(), 'skill', id)?.text, 'All prices')
  assert.equal(readFile(getDb(), 'skill', id)?.bytes, 0)
  assert.equal(versionCount(), 1)
  save([{ path: 'a.md', text: 'Mine' }])
  assert.deepEqual(files(), [['a.md', 'Mine']])
  // The same words as before, yet a second version, because a link has no text that they could
  // equal.
  assert.equal(versionCount(), 2)
  assert.equal(readFile(getDb(), 'copy', id), null, 'another prompt’s file')
})

test('a save that breaks a rule is refused before anything is written', (t) => {
  openSkillLibrary(t)
  const text = 'x'
  // Lists that must be refused, with the exact message for each. The id `1` belongs to no stored
  // file; giving it twice is already enough.
  const refusals: [SkillFileInput[], string][] = [
    [[{ path: '/a', text }], "‘/a’ can't be used as a file path: it must not start with /."],
    [
      [
        { path: 'a.md', text },
        { path: 'A.md', text },
      ],
      '‘A.md’ is used more than once.',
    ],
    [
      [
        { id: '1', path: 'a.md', text },
        { id: '1', path: 'b.md', text },
      ],
      'A file is listed twice.',
    ],
    [[{ path: 'a', documentId: '-' }], "‘a’ links to a document that isn't in your library."],
    [[{ path: 'a', documentId: 'skill' }], '‘a’ can only link to a Markdown document.'],
    [
      [{ path: 'a', documentId: 'elsewhere' }],
      '‘a’ links to a document in another library. A Skill can only link to documents in its own library.',
    ],
  ]
  for (const [list, message] of refusals) {
    // Given an error object, `assert.throws` compares its message and name too, so another error
    // wouldn't pass.
    assert.throws(() => save(list), new SkillFileError(message))
  }
  assert.throws(
    () => save([{ path: 'a.md', text }], 'markdown'),
    new SkillFileError("A Markdown document can't have files."),
  )
  // An empty list is fine for a Markdown document, so its saves can go the same way.
  assert.equal(save([], 'markdown').changed, false)
})

test('a link follows the state of its document', (t) => {
  openSkillLibrary(t)
  save([{ path: 'a.md', documentId: 'document' }])
  const db = getDb()
  const codes = () => {
    const { problems, warnings } = skillFileChecks(listFiles(db, 'skill'))
    return [...problems, ...warnings].map((message) => message.code)
  }
  db.exec("UPDATE prompts SET archived_at = 'now' WHERE id = 'document'")
  // Archiving is reported, but the text can still be read.
  assert.deepEqual([codes(), files()], [['file-link-archived'], [['a.md', 'All prices']]])
  for (const change of ["deleted_at = 'now'", "workspace_id = 'team'", "format = 'standard'"]) {
    // The savepoint undoes each change before the next one, so that the cases don't add up.
    // `ROLLBACK TO` leaves the savepoint open, hence the `RELEASE`.
    db.exec(`SAVEPOINT s; UPDATE prompts SET ${change} WHERE id = 'document'`)
    assert.deepEqual([codes(), files()], [['file-link-missing'], [['a.md', '']]], change)
    db.exec('ROLLBACK TO s; RELEASE s')
  }
})

test('an older list of files is restored, but for what is gone', (t) => {
  openSkillLibrary(t)
  const db = getDb()
  save([
    { path: 'kept.md', text: 'Old' },
    { path: 'removed.md', text: 'Removed' },
    { path: 'lost.md', text: 'Lost' },
    { path: 'link.md', documentId: 'document' },
  ])
  // Taken before the changes below, it holds the ids of the files and of the versions that were
  // current then.
  const snapshot = snapshotFiles(db, 'skill')!
  const [kept, link, lost, removed] = ['kept', 'link', 'lost', 'removed'].map(
    (name) => snapshot.find((file) => file.path === `${name}.md`)!,
  )
  // Changes one file, renames and changes another, adds one, and removes the two that it doesn't
  // list.
  save([
    { path: 'kept.md', text: 'New' },
    { id: lost!.id, path: 'lost-now.md', text: 'Lost, changed' },
    { path: 'later.md', text: 'Later' },
  ])
  // Without this version the old text of `lost.md` is gone for good, and with its document deleted
  // `link.md` has no target either.
  db.prepare('DELETE FROM prompt_file_versions WHERE id = ?').run(lost!.versionId!)
  db.exec("UPDATE prompts SET deleted_at = 'now' WHERE id = 'document'")

  const { plan, skipped } = planRestoreFiles(db, 'skill', 'local', snapshot)
  applyFilesPlan(db, 'skill', 'local', plan, nextTime())
  assert.deepEqual(skipped.map((file) => file.path).sort(), ['link.md', 'lost.md'])
  // `lost-now.md` was skipped and so keeps its new path and text, while `later.md` goes because
  // the snapshot doesn't know it.
  assert.deepEqual(files(), [
    ['kept.md', 'Old'],
    ['lost-now.md', 'Lost, changed'],
    ['removed.md', 'Removed'],
  ])
  const ids = listFiles(db, 'skill').map((file) => file.id)
  // `removed.md` is back under its old id, as no other file has taken that id.
  assert.deepEqual(ids, [kept!.id, lost!.id, removed!.id])
  assert.equal(link?.linkedPromptId, 'document')
  assert.equal(snapshotFiles(db, 'document'), null)
})

test('copies, moves and purges take the files along', (t) => {
  openSkillLibrary(t)
  const db = getDb()
  save([
    { path: 'a.md', text: 'A' },
    { path: 'b.md', documentId: 'document' },
  ])
  copyFiles(db, 'skill', 'copy', 'local', nextTime())
  assert.deepEqual(
    readFilesWithText(db, 'copy').map((file) => file.text),
    ['A', 'All prices'],
  )
  // The copied text has a version of its own; links have none.
  assert.equal(versionCount(), 2)
  assert.deepEqual(
    linkedDocuments(db, 'copy').map(({ name }) => name),
    ['Prices'],
  )
  // The copied link points to the same document, so both Skills are found from there.
  assert.deepEqual(
    linkingSkills(db, 'document').map(({ name }) => name),
    ['Copy', 'My Skill'],
  )

  moveFiles(db, 'copy', 'team')
  assert.deepEqual([...filePathsByPrompt(db, ['team'])], [['copy', ['a.md', 'b.md']]])
  assert.deepEqual([...filePathsByPrompt(db, [])], [])

  // Unlike a save of an empty list, a purge takes the versions along: of the two, only that of the
  // copy is left.
  deleteFilesForPrompt(db, 'skill')
  assert.deepEqual(listFiles(db, 'skill'), [])
  assert.equal(versionCount(), 1)
})
