/*
 * Tries the rules for folder names and own folders on real temporary folders, which are removed
 * after each test. The steps within a test build on each other: what one call leaves on the disk
 * is what the next one meets.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { cleanFolderName } from '../shared/folderNames.ts'
import {
  isHousekeepingFile,
  makeOwnFolder,
  newFolderIn,
  removeOwnFolderIfEmpty,
} from './ownFolders.ts'

function testFolder(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-'))
  t.after(() => rmSync(folder, { recursive: true }))
  return folder
}

test('a folder’s name holds nothing that a system refuses', () => {
  // 59 letters and an emoji, which takes two code units, lose the whole emoji and not half of it.
  for (const [name, clean] of [
    ['  Q3: Plans /  Drafts?..  ', 'Q3 Plans Drafts'],
    ['???', ''],
    [`${'x'.repeat(59)}. more`, 'x'.repeat(59)],
    [`${'x'.repeat(59)}😀`, 'x'.repeat(59)],
  ]) {
    assert.equal(cleanFolderName(name), clean)
  }
})

test('a new folder gets a free name, and backups go on where they are', async (t) => {
  const parent = testFolder(t)
  for (const name of ['Team', 'Team (2)', 'Brindlewick backups']) mkdirSync(join(parent, name))
  // The name is cleaned to “Team” first; that and “Team (2)” are taken, so the count goes on to 3.
  assert.equal(await newFolderIn(parent, 'Te:am'), join(parent, 'Team (3)'))
  // Nothing is left of this name after cleaning, so the application's own stands in.
  assert.equal(await newFolderIn(parent, '/'), join(parent, 'Brindlewick'))
  assert.equal(
    await newFolderIn(parent, 'Brindlewick backups'),
    join(parent, 'Brindlewick backups'),
  )
})

test('an own folder is taken when it is new or empty, and removed only as long as it is', async (t) => {
  const path = join(testFolder(t), 'own')
  await makeOwnFolder(path)
  writeFileSync(join(path, 'Desktop.ini'), '')
  // The folder exists now, but a system's file, in whatever case, still counts as empty.
  await makeOwnFolder(path)
  // Any folder inside makes it taken, even an empty one.
  mkdirSync(join(path, '.tmp'))
  await assert.rejects(makeOwnFolder(path), { status: 409, code: 'FOLDER_TAKEN' })
  // The folder “a” is missing too, and only the last part of a path is ever made.
  await assert.rejects(makeOwnFolder(join(path, 'a', 'b')), {
    status: 409,
    code: 'CANT_MAKE_FOLDER',
  })

  writeFileSync(join(path, 'letter.txt'), '')
  // Takes the empty .tmp away but stops at the letter.
  await removeOwnFolderIfEmpty(path)
  assert.ok(existsSync(join(path, 'letter.txt')))
  rmSync(join(path, 'letter.txt'))
  await removeOwnFolderIfEmpty(path)
  assert.ok(!existsSync(path))

  // What a link leads to is somebody else's.
  const others = testFolder(t)
  // The path is free again by now. The link itself is looked at, not its target, so it doesn't
  // count as a folder.
  symlinkSync(others, path)
  await removeOwnFolderIfEmpty(path)
  assert.ok(existsSync(others))
})

test('files of systems and cloud programs are told by their names', () => {
  const names = ['Thumbs.db', 'DESKTOP.INI', 'Icon\r', 'thumbs.db.bak']
  assert.deepEqual(names.map(isHousekeepingFile), [true, true, true, false])
})
